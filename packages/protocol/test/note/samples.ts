/*
 * Builds the notes, drawings and attachments that tests start from, both as fixed samples and as
 * random valid notes. The given fields are spread last in each sample and so win over the
 * defaults. The generators first draw the parts separately; anyNote then joins them and derives
 * what depends on other values: one attachment for each placeholder in the text, ids from
 * positions, and formatting that fits the lines.
 */
import fc from "fast-check";
import {
  type Attachment,
  type DrawingPath,
  MEDIA_PLACEHOLDER,
  type NuvrelNote,
  type RichTextParagraph,
  type RichTextRange,
} from "../../src/index.js";

/** A note with the given fields and nothing else in it. */
export const note = (fields: Partial<NuvrelNote> = {}): NuvrelNote => ({
  id: "n",
  text: "",
  color: null,
  attachments: [],
  drawings: [],
  createdAt: 1,
  updatedAt: 1,
  ...fields,
});

/**
 * Accepts any fields and casts the result, so that tests can also build drawings that the type
 * would forbid.
 */
export const path = (fields: object = {}): DrawingPath =>
  ({
    id: "d",
    kind: "pen",
    points: [{ x: 0, y: 0 }],
    color: "#fff",
    opacity: 1,
    width: 0.01,
    ...fields,
  }) as DrawingPath;

/**
 * The offset 0 fits a text that begins with a placeholder. In a note with other text, or with
 * several assets, offset and id have to be set to match.
 */
export const asset = (fields: object = {}): Attachment =>
  ({
    id: "a",
    name: "a.png",
    mimeType: "image/png",
    size: 1,
    kind: "image",
    textOffset: 0,
    assetId: "asset-1",
    ...fields,
  }) as Attachment;

/**
 * The emoji takes two code units, so twelve units of this alphabet make at most 24, well within
 * the 128 that an identifier may have.
 */
const identifier = fc.string({ minLength: 1, maxLength: 12, unit: fc.constantFrom(..."ab_é😀-") });
const coordinate = fc.double({ min: 0, max: 1, noNaN: true });
const point = fc.record({ x: coordinate, y: coordinate, pressure: coordinate }, { requiredKeys: ["x", "y"] });
const points = fc.array(point, { minLength: 1, maxLength: 4 });

/**
 * Optional fields are left out instead of being set to undefined, and shape and filled are added
 * for shapes alone, since a pen with a shape is invalid.
 */
const anyPath = fc
  .record({
    kind: fc.constantFrom("pen", "highlighter", "shape"),
    points,
    erasures: fc.option(fc.array(points, { maxLength: 2 }), { nil: undefined }),
    groupId: fc.option(identifier, { nil: undefined }),
  })
  .map(({ kind, points, erasures, groupId }) =>
    path({
      kind,
      points,
      ...(kind === "shape" && { shape: "arrow", filled: true }),
      ...(groupId && { groupId }),
      ...(erasures && {
        erasures: erasures.map((cut, index) => ({ id: `e${index}`, points: cut, radius: 1 })),
      }),
    }),
  );

/**
 * The lone surrogate and the emoji let cuts by code unit fall next to or inside a pair, which the
 * note code has to endure.
 */
const text = fc
  .array(fc.constantFrom("word", " ", "\n", "😀", MEDIA_PLACEHOLDER, "\ud800", "é"), { maxLength: 10 })
  .map((pieces) => pieces.join(""));

/** A valid formatting: the text cut at the given places, every second stretch bold, every line centred. */
function formatting(content: string, cuts: number[]) {
  // The set removes equal places, which would give empty and thus invalid ranges. For five
  // characters and a cut at 0.5 the places are 0, 2 and 5, giving [0, 2] and [2, 5]. An empty text
  // leaves only 0 and so no range.
  const places = [...new Set([0, content.length, ...cuts.map((cut) => Math.floor(cut * content.length))])];
  places.sort((a, b) => a - b);
  const ranges: RichTextRange[] = places.slice(1).map((end, index) => ({
    start: places[index]!,
    end,
    marks: index % 2 ? { bold: true } : { scale: 1.5 },
  }));
  // The next line starts one past the end, beyond the line feed: "ab\ncd" gives [0, 2] and [3, 5].
  let start = 0;
  const paragraphs: RichTextParagraph[] = content.split("\n").map((line) => {
    const paragraph = { start, end: start + line.length, alignment: "center" as const };
    start = paragraph.end + 1;
    return paragraph;
  });
  // Reversed because ranges are valid in any order, and the tests should meet them unsorted.
  return { version: 1 as const, ranges: ranges.reverse(), paragraphs };
}

/** Any valid note, with every kind of content and one field that nobody knows. */
export const anyNote: fc.Arbitrary<NuvrelNote> = fc
  .record({
    id: identifier,
    text,
    cuts: fc.option(fc.array(coordinate, { maxLength: 3 }), { nil: undefined }),
    drawings: fc.array(anyPath, { maxLength: 3 }),
    color: fc.constantFrom(null, "pink" as const),
    updatedAt: fc.nat(),
    future: fc.option(fc.jsonValue({ maxDepth: 2 }), { nil: undefined }),
  })
  .map(({ id, text: content, cuts, drawings, color, updatedAt, future }) => ({
    ...note({ id, text: content, color, updatedAt }),
    attachments: [...content.matchAll(new RegExp(MEDIA_PLACEHOLDER, "g"))].map(({ index }) =>
      asset({ id: `a${index}`, textOffset: index }),
    ),
    drawings: drawings.map((drawing, index) => ({ ...drawing, id: `d${index}` })),
    ...(cuts && { richText: formatting(content, cuts) }),
    ...(future !== undefined && { future }),
  }));
