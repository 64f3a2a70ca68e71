import {
  type Attachment,
  computeAutoClearDeadline,
  type DrawingPath,
  getAutoClearSeconds,
  type LiveDocument,
  mergeListByIdThreeWay,
  type NoteColor,
  normalizeAutoClearSeconds,
  type RichText,
} from "@vantorel/protocol";
import type { NoteChange } from "./NoteEditing.js";

// What the tools of the live note's window do to it. The first change of a note settles its colour.

export const setText =
  (text: string, richText: RichText | undefined, attachments: Attachment[]): NoteChange =>
  ({ richText: _, ...note }, { defaultColor }) => ({
    ...note,
    text,
    ...(richText && { richText }),
    attachments,
    color: note.color ?? defaultColor,
  });

/** `previous` is the list that was drawn on: what others have drawn since then stays. */
export const setDrawings =
  (drawings: DrawingPath[], previous: DrawingPath[]): NoteChange =>
  (note, { defaultColor }) => ({
    ...note,
    drawings:
      note.drawings === previous ? drawings : mergeListByIdThreeWay(drawings, previous, note.drawings),
    color: note.color ?? defaultColor,
  });

export const setShownPinColour =
  (color: NoteColor): NoteChange =>
  (note) =>
    note.color === color ? note : { ...note, color };

export const setImageWidth =
  (attachmentId: string, displayWidth: number): NoteChange =>
  (note) => ({
    ...note,
    attachments: note.attachments.map((attachment) =>
      attachment.id === attachmentId ? ({ ...attachment, displayWidth } as Attachment) : attachment,
    ),
  });

export const clearShownPin: NoteChange = ({ richText: _, ...note }) => ({
  ...note,
  text: "",
  attachments: [],
  drawings: [],
});

export const clearAllDrawings: NoteChange = (note) => ({ ...note, drawings: [] });

export const setAutoDeleteSeconds =
  (seconds: number) =>
  (document: LiveDocument): LiveDocument => ({
    ...document,
    autoClearSeconds: normalizeAutoClearSeconds(seconds),
    autoClearDeadline: computeAutoClearDeadline(seconds, document.active),
  });

/** The time stands still while someone draws, and begins anew after it. */
export const suspendAutoClear =
  (isSuspended: boolean) =>
  (document: LiveDocument): LiveDocument => ({
    ...document,
    autoClearDeadline: isSuspended
      ? null
      : computeAutoClearDeadline(getAutoClearSeconds(document), document.active),
  });

/** What is written next gets the colour that was chosen for this note. */
export const keepColor = (document: LiveDocument): LiveDocument => {
  const defaultColor = document.active.color ?? document.defaultColor;
  return defaultColor === document.defaultColor ? document : { ...document, defaultColor };
};
