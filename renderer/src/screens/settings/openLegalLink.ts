import { LEGAL_ADDRESSES } from "../../buildSettings.js";

/** Opens a page of the product's website; the desktop decides where. */
export const openLegalLink = (kind: keyof typeof LEGAL_ADDRESSES): void =>
  void window.open(LEGAL_ADDRESSES[kind], "_blank", "noopener,noreferrer");
