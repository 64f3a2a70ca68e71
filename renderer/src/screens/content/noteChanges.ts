import {
  type Attachment,
  type DrawingPath,
  joinDrawings,
  joinNoteTexts,
  type LiveDocument,
  mergeListByIdThreeWay,
  type NoteColor,
  type NuvrelNote,
  type RichText,
  reconcileStaleNote,
} from "@vantorel/protocol";

// What the tools of both editors do to a note.

export type NoteChange = (note: NuvrelNote) => NuvrelNote;

/** What was begun while the note was open, and ends when it may be anywhere. Null where the note has no room for it. */
export type LateChange = (note: NuvrelNote) => NuvrelNote | null;

/**
 * The note with what was done here and what others did to the previous version meanwhile, joined by the room's rules. Null
 * when one note can't hold both.
 */
export function joinChange(
  changed: NuvrelNote,
  previous: NuvrelNote,
  current: NuvrelNote,
): NuvrelNote | null {
  let hasRoom = true;
  const check = <Joined>(joined: Joined | null): Joined | null => {
    hasRoom &&= joined !== null;
    return joined;
  };
  const joined = reconcileStaleNote(previous, current, changed, {
    joinTexts: (notes) => check(joinNoteTexts(notes, { isSure: true })?.bundle ?? null),
    joinDrawings: (notes) => check(joinDrawings(notes)),
  });
  return hasRoom ? joined : null;
}

/** Notes may have got other ids in the document that the screen hasn't heard of yet. */
export type DocumentChange = (
  document: LiveDocument,
  renamedNotes: ReadonlyMap<string, string>,
) => LiveDocument;

export const setText =
  (text: string, richText: RichText | undefined, attachments: Attachment[]): NoteChange =>
  ({ richText: _, ...note }) => ({ ...note, text, ...(richText && { richText }), attachments });

/** `previous` is the list that was drawn on: what others have drawn since then stays. */
export const setDrawings =
  (drawings: DrawingPath[], previous: DrawingPath[]): NoteChange =>
  (note) => ({
    ...note,
    drawings:
      note.drawings === previous ? drawings : mergeListByIdThreeWay(drawings, previous, note.drawings),
  });

export const clearDrawings: NoteChange = (note) => ({ ...note, drawings: [] });

export const setImageWidth =
  (attachmentId: string, displayWidth: number): NoteChange =>
  (note) => ({
    ...note,
    attachments: note.attachments.map((attachment) =>
      attachment.id === attachmentId ? ({ ...attachment, displayWidth } as Attachment) : attachment,
    ),
  });

export const setColor =
  (color: NoteColor): NoteChange =>
  (note) =>
    note.color === color ? note : { ...note, color };

export const clearNote: NoteChange = ({ richText: _, ...note }) => ({
  ...note,
  text: "",
  attachments: [],
  drawings: [],
});
