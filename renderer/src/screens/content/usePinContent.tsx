import type { PinContent, PinContentHost } from "./PinContent.js";

/** Copying, pasting, inserting, resizing and removing what a pin holds; for both editors of pins. */
export declare function usePinContent(host: PinContentHost): PinContent;
