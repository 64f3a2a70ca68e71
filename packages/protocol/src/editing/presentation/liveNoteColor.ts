import type { LiveDocument } from "../../document/types.js";

/** The document with the live note and the default colour back to normal; the same document where they are. */
export function resetLiveNoteColor(document: LiveDocument): LiveDocument {
  if (document.defaultColor === "default" && document.live.color === null) return document;
  const live = { ...document.live, color: null };
  const active = document.active.id === live.id ? live : document.active;
  return { ...document, defaultColor: "default", live, active };
}
