import { EMPTY_NOTE, findNote, hasNuvrelNoteContent } from "@vantorel/protocol";
import type { DocumentState } from "./documentState.js";
import { editDocument } from "./editDocument.js";
import { findRenamedNotes } from "./renamedNotes.js";

/**
 * The room's group may have become part of another one while somebody wrote here without a connection. There is one live
 * note, so the relay would take these words for a part of the other group's. They become a pin, as if the user had saved
 * them just before; whoever is writing stays in it.
 */
export function keepApart(state: DocumentState, now: number): DocumentState {
  if (!isLeftBehind(state)) return state;
  const { document, isWriting } = state;
  const live = EMPTY_NOTE(now);
  const isOpen = document.active.id === document.live.id;
  const active = isOpen && !isWriting ? live : document.active;
  const pins = [...document.pins, document.live];
  return editDocument(state, { ...document, active, live, pins, autoClearDeadline: null }, now) ?? state;
}

/** Whether the room has that note, or has had it. */
export const isKnownInRoom = ({ server, deletedPinIds }: DocumentState, noteId: string): boolean =>
  deletedPinIds.includes(noteId) || (server !== null && findNote(server, noteId) !== undefined);

/** Whether the room never had what is in the live note, and has another group's live note now. */
function isLeftBehind(state: DocumentState): boolean {
  const { document, outbox, server, groupIds } = state;
  const base = outbox?.baseDocument;
  if (!base || !server || groupIds.length < 2) return false;
  const { id } = base.live;
  if (isKnownInRoom(state, id) || findRenamedNotes(base, server, groupIds).get(id) === server.live.id)
    return false;
  // What the room had of it is a pin by now, and the relay finds that.
  const goesOn = document.live.id === id && hasNuvrelNoteContent(base.live);
  return !goesOn && [document.live, server.live].every(hasNuvrelNoteContent);
}
