import { isValidNuvrelNoteForSync } from "../note/note.js";
import type { Attachment, DrawingPath, DrawingPoint, NuvrelNote } from "../note/types.js";
import { createDerivedId } from "../values/identifiers.js";

/** Tells people where to find it. */
export const IS_IN_HISTORY = "The pin board is full. What found no place there is in its history.";

const BLANK_LINE = "\n\n";

/**
 * The notes in so many places at most: where there are more, several become one, each below the other. Those with drawings
 * share none with the others, whose texts would lie on them. Null where notes can't hold all that.
 */
export function gatherNotes(notes: readonly NuvrelNote[], places: number): readonly NuvrelNote[] | null {
  if (notes.length <= places) return notes;
  const written = notes.filter(({ drawings }) => drawings.length === 0);
  const drawn = notes.filter(({ drawings }) => drawings.length > 0);
  const kinds = [written, drawn].filter(({ length }) => length > 0);
  const share = Math.floor(places / kinds.length);
  if (share < 1) return null;
  const gathered = kinds.flatMap((kind) => {
    const size = Math.ceil(kind.length / share);
    return kind.flatMap((_, index) =>
      index % size === 0 ? stackNotes(kind.slice(index, index + size)) : [],
    );
  });
  return gathered.every(isValidNuvrelNoteForSync) ? gathered : null;
}

/** One note with everything that is in them. */
function stackNotes(notes: readonly NuvrelNote[]): NuvrelNote {
  const [first, ...others] = notes as [NuvrelNote, ...NuvrelNote[]];
  if (others.length === 0) return first;
  let offset = 0;
  let top = 0;
  const parts = notes.map(({ text, attachments, richText, drawings }, index) => {
    const from = offset;
    offset += text.length + BLANK_LINE.length;
    const move = <Stretch extends { start: number; end: number }>(stretch: Stretch): Stretch => ({
      ...stretch,
      start: stretch.start + from,
      end: stretch.end + from,
    });
    const lowered = drawings.map((drawing) => lowerDrawing(drawing, top, index));
    top = lowered
      .flatMap(({ points }) => points)
      .reduce((lowest, { y }) => Math.max(lowest, Math.ceil(y)), top + 1);
    return {
      attachments: attachments.map((attachment) =>
        attachment.textOffset === undefined
          ? attachment
          : { ...attachment, textOffset: attachment.textOffset + from },
      ),
      drawings: lowered,
      ranges: richText?.ranges.map(move) ?? [],
      paragraphs: richText?.paragraphs.map(move) ?? [],
    };
  });
  return {
    ...first,
    text: notes.map(({ text }) => text).join(BLANK_LINE),
    attachments: renameRepeated(parts.flatMap(({ attachments }) => attachments)),
    drawings: parts.flatMap(({ drawings }) => drawings),
    richText: {
      version: 1,
      ranges: parts.flatMap(({ ranges }) => ranges),
      paragraphs: parts.flatMap(({ paragraphs }) => paragraphs),
    },
    updatedAt: Math.max(...notes.map(({ updatedAt }) => updatedAt)),
  };
}

/** Copies of a pin have drawings with the same ids. */
function lowerDrawing(drawing: DrawingPath, top: number, index: number): DrawingPath {
  const lower = (points: DrawingPoint[]) => points.map((point) => ({ ...point, y: point.y + top }));
  const { id, points, erasures } = drawing;
  return {
    ...drawing,
    id: createDerivedId("", id, index),
    points: lower(points),
    ...(erasures && {
      erasures: erasures.map((erasure) => ({ ...erasure, points: lower(erasure.points) })),
    }),
  };
}

/** The same for attachments. The first one keeps its id: by that, others see that nothing is lost. */
function renameRepeated(attachments: readonly Attachment[]): Attachment[] {
  const ids = new Set<string>();
  return attachments.map((attachment) => {
    let { id } = attachment;
    while (ids.has(id)) id = createDerivedId("", id, ids.size);
    ids.add(id);
    return { ...attachment, id };
  });
}
