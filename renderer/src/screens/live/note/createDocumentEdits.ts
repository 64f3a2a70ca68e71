import { findNote, type LiveDocument, type NuvrelNote, replaceNote } from "@vantorel/protocol";
import type { DocumentChange, LateChange } from "../../content/noteChanges.js";
import { type NoteUpdate, updateActiveNote } from "./updateActiveNote.js";

/** Changes notes through the session, which refuses what it can't keep. */
export function createDocumentEdits(
  setDocument: (change: DocumentChange) => LiveDocument,
  onRefusal: () => void,
) {
  /** The document after the change; null when it was refused, or has no room. */
  const edit = (change: (...current: Parameters<DocumentChange>) => LiveDocument | null) => {
    let before: LiveDocument | undefined;
    let wanted: LiveDocument | null | undefined;
    const after = setDocument((document, renamed) => {
      before = document;
      wanted = change(document, renamed);
      return wanted ?? document;
    });
    if (after !== before || wanted === before) return after;
    onRefusal();
    return null;
  };
  return {
    /** The open note after the change; null when it was refused, or another one is open by now. */
    write(note: NuvrelNote, previous: NuvrelNote, update: NoteUpdate): NuvrelNote | null {
      let { id } = note;
      const after = edit((document, renamed) => {
        id = renamed.get(note.id) ?? note.id;
        if (id === note.id) return updateActiveNote(document, note, previous, update);
        return updateActiveNote(document, { ...note, id }, { ...previous, id }, update);
      });
      return after?.active.id === id ? after.active : null;
    },
    /** Changes a note that may not be open any more. False when that was refused, null when the document has no such note. */
    changeNote(noteId: string, change: LateChange): boolean | null {
      let isFound = false;
      const after = edit((document) => {
        const note = findNote(document, noteId);
        isFound = note !== undefined;
        if (!note) return document;
        const changed = change(note);
        return changed && replaceNote(document, { ...changed, updatedAt: Date.now() });
      });
      return isFound ? after !== null : null;
    },
  };
}
