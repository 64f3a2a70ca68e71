import {
  computeAutoClearDeadline,
  getAutoClearSeconds,
  hasNuvrelNoteContent,
  type LiveDocument,
  type NuvrelNote,
  withCreator,
} from "@vantorel/protocol";

/** A document whose notes are others now; the note that is open is one of them. */
export const replaceNote = (document: LiveDocument, note: NuvrelNote): LiveDocument => ({
  ...document,
  active: document.active.id === note.id ? note : document.active,
  live: document.live.id === note.id ? note : document.live,
  pins: document.pins.some(({ id }) => id === note.id)
    ? document.pins.map((pin) => (pin.id === note.id ? note : pin))
    : document.pins,
});

export interface NoteUpdate {
  /** The note that is meant. Nothing happens when another one is open by now. */
  noteId: string;
  clientId: string;
  /** The time doesn't run while someone draws. */
  isSuspended: boolean;
  now?: number;
}

/** Changes the open note. Its time for being cleared begins anew. */
export function updateActiveNote(
  document: LiveDocument,
  { noteId, clientId, isSuspended, now = Date.now() }: NoteUpdate,
  change: (note: NuvrelNote, document: LiveDocument) => NuvrelNote,
): LiveDocument {
  const { active } = document;
  if (active.id !== noteId) return document;
  const changed = change(active, document);
  if (changed === active || changed.id !== noteId) return document;
  const note = reconcileCreatedByClientId(active, changed, clientId, noteId === document.live.id);
  return {
    ...replaceNote(document, note),
    autoClearDeadline: isSuspended
      ? null
      : computeAutoClearDeadline(getAutoClearSeconds(document), note, now),
  };
}

/** The changed note with its owner: whoever wrote first in the live note, until it is empty again. */
export function reconcileCreatedByClientId(
  previous: NuvrelNote,
  next: NuvrelNote,
  clientId: string,
  isLive = true,
): NuvrelNote {
  const { createdByClientId: owner } = previous;
  const isWritten = hasNuvrelNoteContent(next);
  if (!isWritten && isLive) return withCreator(next, undefined);
  if (!isWritten || hasNuvrelNoteContent(previous)) return withCreator(next, next.createdByClientId ?? owner);
  if (!isLive && owner) return withCreator(next, owner);
  const isClaimed = next.createdByClientId !== undefined && next.createdByClientId !== owner;
  return isClaimed ? next : withCreator(next, clientId);
}
