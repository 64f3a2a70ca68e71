import {
  compactRichText,
  type NuvrelNote,
  remapRichTextAfterEdit,
  rememberEach,
  trimTrailingBlankLines,
} from "@vantorel/protocol";

/** The note as cards show it, without the blank lines at its end; the same note when there are none. */
export const trimPinForDisplay = rememberEach((note: NuvrelNote): NuvrelNote => {
  const text = trimTrailingBlankLines(note.text);
  if (text === note.text) return note;
  const { richText: before, ...rest } = note;
  const richText = compactRichText(text, remapRichTextAfterEdit(note.text, text, before));
  return { ...rest, text, ...(richText && { richText }) };
});

/** A short text that tells one content from another: its length, and 32 bits of FNV-1a over UTF-16 units. */
export const computePinContentKey = rememberEach<NuvrelNote, string>(
  ({ text, richText = null, attachments, drawings = [] }) => {
    const content = JSON.stringify({ text, richText, attachments, drawings });
    let hash = 2_166_136_261;
    for (let index = 0; index < content.length; index++)
      hash = Math.imul(hash ^ content.charCodeAt(index), 16_777_619);
    return `${content.length}:${hash >>> 0}`;
  },
);
