/*
 * Pins down which values the note validators accept and which they refuse, mostly in tables whose
 * rows lay one change over a valid sample. The samples come from note, path and asset, so a
 * refused row points at the detail that its title names. The checks go from whole notes down to
 * drawings, rich text, attachments and single values. The last tests turn to notes nested too
 * deeply to be written as JSON and, with generated notes, to clones that must share nothing with
 * their source.
 */
import fc from "fast-check";
import { describe, expect, test } from "vitest";
import {
  cloneNuvrelNote,
  deepEqualSameKeys,
  getLegacyDataUrlByteLength,
  hasNuvrelNoteContent,
  isValidAttachment,
  isValidDrawingPathForSync,
  isValidMediaMimeType,
  isValidNoteLayoutForSync,
  isValidNuvrelNoteForSync,
  isValidRichTextForSync,
  isValidRichTextMarksForSync,
  isValidStyleColor,
} from "../../src/index.js";
import { anyNote, asset, note, path } from "./samples.js";

/**
 * The object replacement character, one code unit long, which marks the place of a stored
 * attachment within a note's text.
 */
const OBJECT = "\uFFFC";

// Both sides of the upper limit are tried: 128 characters pass and 129 don't. An empty identifier
// is refused too, so the valid lengths start at 1.
test.each<[string, unknown, boolean]>([
  ["the longest name", "a".repeat(128), true],
  ["one code unit more", "a".repeat(129), false],
  ["a line feed at the end", "a\n", false],
  ["nothing", "", false],
])("identifier of a note: %s", (_, id, valid) => {
  expect(isValidNuvrelNoteForSync({ ...note(), id })).toBe(valid);
});

// The fields are spread over a valid note, so an undefined colour overwrites the default null and
// shows that the two aren't the same: null is a valid choice, undefined is a missing field.
// "constructor" would pass if colours were looked up in a plain object without asking for its own
// keys. Unknown fields have to pass.
test.each<[string, object, boolean]>([
  ["no colour of its own", { color: null }, true],
  ["an unknown colour", { color: "red" }, false],
  ["a colour named after an inherited field", { color: "constructor" }, false],
  ["no colour field", { color: undefined }, false],
  ["text of the greatest length", { text: "a".repeat(1e6) }, true],
  ["text one longer", { text: "a".repeat(1e6 + 1) }, false],
  ["a time between milliseconds", { createdAt: 1.5 }, true],
  ["a time above the safe integers", { createdAt: 2 ** 53 }, false],
  ["null for an optional field", { richText: null }, false],
  ["two drawings of one id", { drawings: [path(), path()] }, false],
  ["unknown fields", { future: { any: [1] } }, true],
])("note with %s", (_, fields, valid) => {
  expect(isValidNuvrelNoteForSync({ ...note(), ...fields })).toBe(valid);
});

// No single list is longer than 50,000 points, so it is the sum that decides. With nothing extra
// it is 3 × 50,000 + 49,999 + 50,000 + 1 = 250,000, which passes; one point more makes 250,001 and
// the note is refused. The ids all differ, so that no duplicate can be the cause.
test("points are counted over all drawings and erasures of a note", () => {
  const points = (length: number) => Array.from({ length }, () => ({ x: 0, y: 0 }));
  const drawings = (extra: number) => [
    ...["a", "b", "c"].map((id) => path({ id, points: points(50_000) })),
    path({
      id: "d",
      points: points(49_999 + extra),
      erasures: [
        { id: "e", points: points(50_000), radius: 1 },
        { id: "f", points: points(1), radius: 1 },
      ],
    }),
  ];
  expect(isValidNuvrelNoteForSync(note({ drawings: drawings(0) }))).toBe(true);
  expect(isValidNuvrelNoteForSync(note({ drawings: drawings(1) }))).toBe(false);
});

// The limits of a point aren't alike: x ends at 1, while y may go far below, here to 10,000.
// Pressure may be missing, as in the plain pen, but not null. The shape fields go with the kind
// "shape" alone, and that kind can't do without them.
test.each<[string, object, boolean]>([
  ["pen", {}, true],
  ["pen with a shape", { shape: "line" }, false],
  ["shape", { kind: "shape", shape: "line", filled: false }, true],
  ["shape without its kind", { kind: "shape" }, false],
  ["no points", { points: [] }, false],
  ["a point below the card", { points: [{ x: 1, y: 10_000, pressure: 0 }] }, true],
  ["a point beside the card", { points: [{ x: 1.01, y: 0 }] }, false],
  ["a point without a number", { points: [{ x: Number.NaN, y: 0 }] }, false],
  ["pressure null", { points: [{ x: 0, y: 0, pressure: null }] }, false],
  ["no width", { width: 0 }, false],
  ["blank colour", { color: " " }, false],
  [
    "two erasures of one id",
    { erasures: [1, 2].map(() => ({ id: "e", points: [{ x: 0, y: 0 }], radius: 1 })) },
    false,
  ],
])("drawing: %s", (_, fields, valid) => {
  expect(isValidDrawingPathForSync(path(fields))).toBe(valid);
});

describe("rich text", () => {
  // A switch such as bold is either true or absent, so false is refused, and so are marks that say
  // nothing at all. Unlike a note, marks may not carry unknown keys, not even one named like an
  // inherited field.
  test.each<[object, boolean]>([
    [{}, false],
    [{ bold: true }, true],
    [{ bold: false }, false],
    [{ bold: true, size: 1 }, false],
    [{ bold: true, constructor: 1 }, false],
    [{ scale: 0.75 }, true],
    [{ scale: 2.01 }, false],
    [{ color: null }, false],
  ])("marks %j: %s", (marks, valid) => {
    expect(isValidRichTextMarksForSync(marks)).toBe(valid);
  });

  // The text has five code units and ends are exclusive. So [0, 3] and [3, 5] merely touch, [2, 5]
  // and [0, 3] share the unit at 2, and [0, 6] runs past the end. The order in the list doesn't
  // matter, and an overlap must be found even when the later range comes first.
  test.each<[string, [number, number][], boolean]>([
    [
      "touching",
      [
        [0, 3],
        [3, 5],
      ],
      true,
    ],
    [
      "out of order",
      [
        [3, 5],
        [0, 3],
      ],
      true,
    ],
    [
      "overlapping",
      [
        [2, 5],
        [0, 3],
      ],
      false,
    ],
    ["empty", [[1, 1]], false],
    ["beyond the text", [[0, 6]], false],
    ["backwards", [[-1, 2]], false],
  ])("ranges %s", (_, spans, valid) => {
    const ranges = spans.map(([start, end]) => ({ start, end, marks: { bold: true } }));
    expect(isValidRichTextForSync({ version: 1, ranges, paragraphs: [] }, "ab\ncd")).toBe(valid);
  });

  // A paragraph runs from the start of a line to the end of one, without the line feed: [0, 2] and
  // [3, 5] in "ab\ncd". Position 2 ends a line but starts none, which rules out [2, 2]. Empty
  // spans are valid for empty lines, unlike empty ranges, so "\n" has [0, 0] and [1, 1]. The same
  // empty line given twice shares no character, so comparing an end with the next start isn't
  // enough to notice it.
  test.each<[string, string, [number, number][], boolean]>([
    [
      "whole lines",
      "ab\ncd",
      [
        [0, 2],
        [3, 5],
      ],
      true,
    ],
    ["from within a line", "ab\ncd", [[1, 2]], false],
    ["to within a line", "ab\ncd", [[0, 3]], false],
    [
      "twice the same line",
      "ab\ncd",
      [
        [0, 2],
        [0, 2],
      ],
      false,
    ],
    ["an empty stretch at a line's end", "ab\ncd", [[2, 2]], false],
    [
      "an empty line",
      "\n",
      [
        [0, 0],
        [1, 1],
      ],
      true,
    ],
    [
      "twice the same empty line",
      "",
      [
        [0, 0],
        [0, 0],
      ],
      false,
    ],
    [
      "a line within two lines",
      "ab\ncd",
      [
        [0, 5],
        [3, 5],
      ],
      false,
    ],
  ])("paragraphs: %s", (_, text, spans, valid) => {
    const paragraphs = spans.map(([start, end]) => ({ start, end, alignment: "left" }));
    expect(isValidRichTextForSync({ version: 1, ranges: [], paragraphs }, text)).toBe(valid);
  });
});

describe("attachments", () => {
  // An attachment that carries its bytes itself. "AA==" decodes to one byte, which agrees with the
  // size of 1, and the type within the data URL may differ from mimeType in case.
  const legacy = (fields: object = {}) => ({
    id: "a",
    name: "a.png",
    mimeType: "image/png",
    size: 1,
    dataUrl: "data:image/PNG;base64,AA==",
    ...fields,
  });

  // A stored asset needs both its place and its kind, and content is either stored or inline, not
  // both. Pixel and display measures belong to images alone. The mimeType field is strict about
  // case for an image, though the type within a data URL isn't.
  test.each<[string, object, boolean]>([
    ["stored asset", asset(), true],
    ["stored asset without a place", asset({ textOffset: undefined }), false],
    ["stored asset without a kind", asset({ kind: undefined }), false],
    ["content both stored and inline", asset({ dataUrl: "data:image/png;base64,AA==" }), false],
    ["a file with an image's measures", asset({ kind: "file", pixelWidth: 1 }), false],
    ["an image of another type", asset({ mimeType: "Image/png" }), false],
    ["inline content", legacy(), true],
    ["inline content of another size", legacy({ size: 2 }), false],
    ["inline file with an image's measures", legacy({ kind: "file", displayWidth: 1 }), false],
  ])("%s", (_, attachment, valid) => {
    expect(isValidAttachment(attachment)).toBe(valid);
  });

  // Stored attachments and placeholders must match one to one through textOffset, whatever the
  // order of the list: in the first row the offsets 2 and 1 meet the placeholders at 1 and 2. In
  // the fourth row the default offset 0 points at "a". Inline attachments take no placeholder.
  test.each<[string, string, object[], boolean]>([
    [
      "a placeholder each",
      `a${OBJECT}${OBJECT}`,
      [asset({ textOffset: 2 }), asset({ id: "b", textOffset: 1 })],
      true,
    ],
    ["a placeholder too many", OBJECT + OBJECT, [asset()], false],
    ["a placeholder for two", OBJECT, [asset(), asset({ id: "b" })], false],
    ["another character in the place", `a${OBJECT}`, [asset()], false],
    ["an old attachment beside the text", "a", [legacy()], true],
    ["one id for two", OBJECT + OBJECT, [asset(), asset({ textOffset: 1 })], false],
  ])("binding: %s", (_, text, attachments, valid) => {
    expect(isValidNuvrelNoteForSync({ ...note({ text }), attachments })).toBe(valid);
  });

  // Four base64 characters hold three bytes, less one for each "=", so "AAA=" holds 2 and
  // "AAAAAAAA" holds 6. Null means refused, which callers must tell from 0 for empty content.
  // Refused are a length that isn't a multiple of four, misplaced or excess padding, the URL-safe
  // alphabet, extra parameters and a type other than the expected one.
  test.each<[string, number | null]>([
    ["data:image/png;base64,", 0],
    ["data:image/png;base64,AAA=", 2],
    ["data:image/png;base64,AAAAAAAA", 6],
    ["data:image/png;base64,AA=", null],
    ["data:image/png;base64,A===", null],
    ["data:image/png;base64,AA=A", null],
    ["data:image/png;base64,AA-_", null],
    ["data:image/gif;base64,AAAA", null],
    ["data:image/png;charset=x;base64,AAAA", null],
    ["data:image/png,AAAA", null],
    ["data:;base64,AAAA", null],
  ])("%s holds %s bytes", (dataUrl, size) => {
    expect(getLegacyDataUrlByteLength(dataUrl, "image/png")).toBe(size);
  });

  test("the largest inline content is measured, anything longer refused", () => {
    const header = "data:image/png;base64,";
    // The header has 22 characters and the content needs a multiple of four, hence 24 are taken
    // off instead of 22. The whole string is then 12,582,910 characters long, and the next
    // possible length, 12,582,914, is already too much.
    const largest = header + "A".repeat(12_582_912 - 24);
    expect(getLegacyDataUrlByteLength(largest, "image/png")).toBe((12_582_888 / 4) * 3);
    expect(getLegacyDataUrlByteLength(`${largest}AAAA`, "image/png")).toBeNull();
  });
});

// Each row brings its own rule. "a/" with 126 letters makes 128 characters, which is too long for
// a media type. The colour with a leading blank has 33 characters; trimming it before measuring
// would leave 32.
test.each<[(value: unknown) => boolean, unknown, boolean]>([
  [isValidMediaMimeType, "image/svg+xml", true],
  [isValidMediaMimeType, "text/plain; charset=utf-8", false],
  [isValidMediaMimeType, `a/${"b".repeat(126)}`, false],
  [isValidStyleColor, "#FFE566", true],
  [isValidStyleColor, ` ${"a".repeat(32)}`, false],
  [isValidNoteLayoutForSync, { version: 1, width: 1, height: 1_000_000 }, true],
  [isValidNoteLayoutForSync, { version: 1, width: 0, height: 1 }, false],
])("%o of %j is %s", (rule, value, valid) => {
  expect(rule(value)).toBe(valid);
});

test.each([
  [note({ text: `${OBJECT} \n\u3000${OBJECT}` }), false],
  [note({ text: " a" }), true],
  [note({ drawings: [path()] }), true],
  [note({ attachments: [asset()] }), true],
])("content of note %#", (subject, expected) => {
  expect(hasNuvrelNoteContent(subject)).toBe(expected);
});

test("a note that could be read but never written again is refused", () => {
  // Parsing copes with 20,000 nested arrays, but JSON.stringify throws on them, as the next line
  // makes sure. The value is put into an unknown field of the note and then of a single point, so
  // the depth must be checked at both levels although unknown fields are allowed.
  const deep = JSON.parse(`${"[".repeat(20_000)}${"]".repeat(20_000)}`);
  expect(() => JSON.stringify(deep)).toThrow();
  for (const fields of [{ future: deep }, { drawings: [path({ points: [{ x: 0, y: 0, future: deep }] })] }])
    expect(isValidNuvrelNoteForSync({ ...note(), ...fields })).toBe(false);
});

test("every clone of a valid note is equal, valid and independent", () => {
  // Goes down before it overwrites: once a key holds the string, the objects beneath it could no
  // longer be reached.
  const overwrite = (value: unknown): void => {
    if (typeof value !== "object" || value === null) return;
    for (const field of Object.values(value)) overwrite(field);
    for (const key of Object.keys(value)) (value as Record<string, unknown>)[key] = "overwritten";
  };
  fc.assert(
    fc.property(anyNote, (source) => {
      // Taken before the clone is overwritten. If clone and source shared any nested object, the
      // text made afterwards would differ.
      const text = JSON.stringify(source);
      const clone = cloneNuvrelNote(source);
      expect(isValidNuvrelNoteForSync(clone) && deepEqualSameKeys(clone, source)).toBe(true);
      overwrite(clone);
      expect(JSON.stringify(source)).toBe(text);
    }),
  );
});
