import {
  type Attachment,
  type DrawingPath,
  type LiveDocument,
  mergeListByIdThreeWay,
  type NoteColor,
  type NuvrelNote,
  type RichText,
} from "@vantorel/protocol";

// What the tools of both editors do to a note.

export type NoteChange = (note: NuvrelNote) => NuvrelNote;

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
