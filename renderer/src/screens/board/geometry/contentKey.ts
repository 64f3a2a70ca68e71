import {
  compactRichText,
  type NuvrelNote,
  remapRichTextAfterEdit,
  trimTrailingBlankLines,
} from "@vantorel/protocol";

/** Notes are never changed in place, so what was worked out for one holds as long as it lives. */
export function rememberByNote<Result>(compute: (note: NuvrelNote) => Result): (note: NuvrelNote) => Result {
  const known = new WeakMap<NuvrelNote, { result: Result }>();
  return (note) => {
    let entry = known.get(note);
    if (!entry) {
      entry = { result: compute(note) };
      known.set(note, entry);
    }
    return entry.result;
  };
}

/** The note as cards show it, without the blank lines at its end; the same note when there are none. */
export const trimPinForDisplay = rememberByNote((note) => {
  const text = trimTrailingBlankLines(note.text);
  if (text === note.text) return note;
  const { richText: before, ...rest } = note;
  const richText = compactRichText(text, remapRichTextAfterEdit(note.text, text, before));
  return { ...rest, text, ...(richText && { richText }) };
});

/** A short text that tells one content from another: its length, and 32 bits of FNV-1a over UTF-16 units. */
export const computePinContentKey = rememberByNote(
  ({ text, richText = null, attachments, drawings = [] }): string => {
    const content = JSON.stringify({ text, richText, attachments, drawings });
    let hash = 2_166_136_261;
    for (let index = 0; index < content.length; index++)
      hash = Math.imul(hash ^ content.charCodeAt(index), 16_777_619);
    return `${content.length}:${hash >>> 0}`;
  },
);
