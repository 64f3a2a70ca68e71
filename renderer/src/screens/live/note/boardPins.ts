import {
  compactRichText,
  computeAutoClearDeadline,
  EMPTY_NOTE,
  getAutoClearSeconds,
  hasNuvrelNoteContent,
  type LiveDocument,
  type NoteLayout,
  type NuvrelNote,
  remapInlineAttachmentOffsets,
  remapRichTextAfterEdit,
  replaceNote,
  trimTrailingBlankLines,
} from "@vantorel/protocol";

/** The note as it lies on the board, without the blank lines at its end. */
export function preparePin(note: NuvrelNote, layout: NoteLayout, now = Date.now()): NuvrelNote {
  const text = trimTrailingBlankLines(note.text);
  const { richText: _, ...rest } = note;
  const richText = compactRichText(text, remapRichTextAfterEdit(note.text, text, note.richText));
  const { attachments } = remapInlineAttachmentOffsets(note.text, text, note.attachments);
  return {
    ...rest,
    text,
    ...(richText && { richText }),
    attachments,
    layout: note.layout ?? layout,
    updatedAt: now,
  };
}

/**
 * Puts the live note on the board and a new one in its place. The document stays as it is when another note is open by
 * now, when the note is on the board already, and when there is nothing in it.
 */
export function saveLivePin(
  document: LiveDocument,
  noteId: string,
  layout: NoteLayout,
  now = Date.now(),
): LiveDocument {
  const { active, pins, defaultColor } = document;
  const isSaved = pins.some(({ id }) => id === noteId);
  if (active.id !== noteId || isSaved || !hasNuvrelNoteContent(active)) return document;
  const color = active.color ?? defaultColor;
  const live = EMPTY_NOTE(now);
  return {
    ...document,
    active: live,
    live,
    defaultColor: color,
    autoClearDeadline: null,
    pins: [...pins, { ...preparePin(active, layout, now), color }],
  };
}

/** Opens the live note. A saved pin that was open stays as it lies on the board. */
export function returnToLivePin(document: LiveDocument, now = Date.now()): LiveDocument {
  const { active, live, pins } = document;
  const isPin = active.id !== live.id && pins.some(({ id }) => id === active.id);
  const isTrimmed = isPin && trimTrailingBlankLines(active.text) !== active.text;
  const settled =
    isTrimmed && active.layout ? replaceNote(document, preparePin(active, active.layout, now)) : document;
  return {
    ...settled,
    active: live,
    autoClearDeadline: computeAutoClearDeadline(getAutoClearSeconds(document), live, now),
  };
}

/** Takes the open saved pin off the board. */
export function deleteSavedPin(document: LiveDocument, noteId: string, now = Date.now()): LiveDocument {
  if (document.active.id !== noteId) return document;
  const pins = document.pins.filter(({ id }) => id !== noteId);
  return returnToLivePin({ ...document, active: document.live, pins }, now);
}
