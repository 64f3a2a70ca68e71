import { isValidNuvrelNoteForSync } from "../note/note.js";
import type { NuvrelNote } from "../note/types.js";

const BLANK_LINE = "\n\n";

/**
 * The notes in so many places at most: where there are more, several written ones become one, each below the other. Null
 * where that can't be: nobody knows how high a text is, so a drawing could come to lie on it.
 */
export function gatherNotes(notes: readonly NuvrelNote[], places: number): readonly NuvrelNote[] | null {
  if (notes.length <= places) return notes;
  const drawn = notes.filter(({ drawings }) => drawings.length > 0);
  const written = notes.filter(({ drawings }) => drawings.length === 0);
  const size = Math.ceil(written.length / (places - drawn.length));
  if (size <= 0 || size === Number.POSITIVE_INFINITY) return null;
  const gathered = [...drawn];
  for (let start = 0; start < written.length; start += size)
    gathered.push(writeBelowEachOther(written.slice(start, start + size)));
  return gathered.every(isValidNuvrelNoteForSync) ? gathered : null;
}

/** One note with all texts and attachments. */
function writeBelowEachOther(notes: readonly NuvrelNote[]): NuvrelNote {
  const [first, ...others] = notes as [NuvrelNote, ...NuvrelNote[]];
  if (others.length === 0) return first;
  let offset = 0;
  const moved = notes.map(({ text, attachments, richText }) => {
    const from = offset;
    offset += text.length + BLANK_LINE.length;
    const move = <Stretch extends { start: number; end: number }>(stretch: Stretch): Stretch => ({
      ...stretch,
      start: stretch.start + from,
      end: stretch.end + from,
    });
    return {
      attachments: attachments.map((attachment) =>
        attachment.textOffset === undefined
          ? attachment
          : { ...attachment, textOffset: attachment.textOffset + from },
      ),
      ranges: richText?.ranges.map(move) ?? [],
      paragraphs: richText?.paragraphs.map(move) ?? [],
    };
  });
  return {
    ...first,
    text: notes.map(({ text }) => text).join(BLANK_LINE),
    attachments: moved.flatMap(({ attachments }) => attachments),
    richText: {
      version: 1,
      ranges: moved.flatMap(({ ranges }) => ranges),
      paragraphs: moved.flatMap(({ paragraphs }) => paragraphs),
    },
    updatedAt: Math.max(...notes.map(({ updatedAt }) => updatedAt)),
  };
}
