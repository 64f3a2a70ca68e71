import type { LiveDocument } from "../document/types.js";
import type { NuvrelNote } from "../note/types.js";

/** The document with that saved pin as live note and the live note in the pin's place; else the document itself. */
export function exchangeLiveNote(document: LiveDocument, pinId: string): LiveDocument {
  const pin = document.pins.find((candidate) => candidate.id === pinId);
  if (!pin) return document;
  return {
    ...document,
    live: pin,
    pins: document.pins.map((candidate) => (candidate === pin ? document.live : candidate)),
  };
}

/** The merged form of the note that stays open: the candidate's, unless both sides were in their live note. */
export function chooseActiveNote(
  current: LiveDocument,
  incoming: LiveDocument,
  candidate: NuvrelNote,
  merged: { live: NuvrelNote; pins: readonly NuvrelNote[] },
): NuvrelNote {
  const bothInLive = current.active.id === current.live.id && incoming.active.id === incoming.live.id;
  if (bothInLive || candidate.id === merged.live.id) return merged.live;
  return merged.pins.find((pin) => pin.id === candidate.id) ?? candidate;
}
