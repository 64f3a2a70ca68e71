import {
  joinDrawings,
  joinNoteTexts,
  type LiveDocument,
  type NoteJoins,
  type NuvrelNote,
} from "@vantorel/protocol";
import { findNote } from "./findNote.js";
import { findAnchor, type WritingPlace, type WrittenText } from "./writingPlaces.js";

/** What is known of the client that submits a document. */
export interface Submitter {
  /** What it submitted before. */
  lastSubmitted?: LiveDocument;
  writingPlace?: WritingPlace;
  /** What other windows of the same device submitted last. Windows also send what they read from each other. */
  otherWindows?: readonly LiveDocument[];
}

/**
 * Joins notes in which the submitter and others wrote since the base, and drew. `onWritten` hears of each text that
 * this changed.
 */
export function createNoteJoins(
  { lastSubmitted, writingPlace, otherWindows = [] }: Submitter,
  base: LiveDocument | undefined,
  submitted: LiveDocument,
  onWritten: (written: WrittenText) => void,
): NoteJoins {
  // A window that took in a newer document keeps its base: what it submitted since, and others, it submits again.
  const hasMovedOn = base !== undefined && base.version !== submitted.version;
  const isOtherWindowAhead = (note: NuvrelNote) =>
    otherWindows.some((document) => (findNote(document, note.id)?.updatedAt ?? 0) > note.updatedAt);
  return {
    joinDrawings,
    joinTexts(notes) {
      const noteId = notes.base.id;
      const isWriting = writingPlace?.noteId === noteId;
      const version = base === lastSubmitted ? undefined : base?.version;
      const joined = joinNoteTexts(notes, {
        anchor: isWriting ? findAnchor(writingPlace, notes.current.text, version) : undefined,
        mayRepeat: hasMovedOn || isOtherWindowAhead(notes.base),
      });
      if (joined?.change) onWritten({ noteId, change: joined.change, writtenTo: joined.writtenTo });
      return joined?.bundle ?? null;
    },
  };
}
