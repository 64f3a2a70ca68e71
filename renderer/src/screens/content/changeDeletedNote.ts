import { type AutoDeletedNote, createId, EMPTY_NOTE, type NuvrelNote } from "@vantorel/protocol";
import { findPushedOut } from "./findPushedOut.js";
import type { LateChange } from "./noteChanges.js";

/** The session's part for what was deleted. */
export interface DeletedNotes {
  readonly autoDeletedNotes: readonly AutoDeletedNote[];
  /** Null when they could not be kept. */
  archiveDeletedNotes(notes: readonly NuvrelNote[]): readonly AutoDeletedNote[] | null;
  /** Puts back what newer entries have pushed out, as far as there is room again. */
  returnToHistory(entries: readonly AutoDeletedNote[]): void;
  deleteAutoDeletedNote(historyId: string): void;
}

/**
 * Changes a note that was deleted or cleared a moment ago: the history gets it anew, in place of the entry that it has.
 * Where that is gone as well, or has no room, it gets what the change makes of an empty note. False when it takes neither.
 */
export function changeDeletedNote(deleted: DeletedNotes, noteId: string, change: LateChange): boolean {
  const history = deleted.autoDeletedNotes;
  const entry = history.find(({ note }) => note.id === noteId);
  const changed = entry && change(entry.note);
  const note = changed ?? change(EMPTY_NOTE());
  // Entries are told apart by their notes and times, and the note may have been deleted in this very moment.
  const entries = note && deleted.archiveDeletedNotes([{ ...note, id: createId("note") }]);
  if (changed && entries) {
    deleted.deleteAutoDeletedNote(entry.id);
    deleted.returnToHistory(findPushedOut(history, entries).filter((other) => other !== entry));
  }
  return Boolean(entries);
}
