/*
 * Checks how two changed versions of a note, current and incoming, are joined on the base that
 * both come from. Most cases go through joinNoteTexts, which compares whole texts. Others give
 * each letter of the base a name, write both sides' typed words onto these letters and build the
 * text from the resulting pieces, which allows for knowledge of who wrote what. Formatting, images
 * and strokes have their own cases. Where no join is possible the result is null, and random
 * versions check that any other result is valid.
 */
import fc from "fast-check";
import { describe, expect, test } from "vitest";
import { type FormattedText, joinRichText } from "../../../src/editing/threeWayNote/joinRichText.js";
import {
  findTypedWords,
  holdsRuns,
  isValidNuvrelNoteForSync,
  type JoinNoteOptions,
  joinDrawings,
  joinLetters,
  joinNoteTexts,
  joinPieces,
  type NuvrelNote,
  type RichText,
  readLetters,
  type Writers,
  type WrittenText,
  writeLetters,
} from "../../../src/index.js";
import { asset, note, path } from "../../note/samples.js";
import { threeVersions, withImages } from "./samples.js";

/**
 * Callers give base, current and incoming in this order, as just the fields that matter, and note
 * fills in the rest. Null means that the versions couldn't be joined.
 */
const join = (versions: readonly Partial<NuvrelNote>[], options?: JoinNoteOptions) => {
  const [base, current, incoming] = versions.map(note);
  return joinNoteTexts({ base: base!, current: current!, incoming: incoming! }, options)?.bundle ?? null;
};
const joinText = (texts: readonly string[], options?: JoinNoteOptions) =>
  join(
    texts.map((text) => ({ text })),
    options,
  )?.text ?? null;

/** The same where each letter has a name. `writers` tells of who has changed the incoming text. */
const joinByLetters = (texts: readonly string[], writers?: Writers, names = ["1:one room", "1:two room"]) => {
  // Only the incoming side can be told about its writers. For the current side the typed words are
  // found from the two texts alone.
  const [base, current, incoming] = texts.map((text) => note({ text })) as [
    NuvrelNote,
    NuvrelNote,
    NuvrelNote,
  ];
  // The base is read once and both sides write onto the same letters. That way a letter of the
  // base has one name on both sides, and a deletion here meets the same letter there.
  const letters = readLetters({ actor: "both", counter: 1, value: base }, "note");
  // The two names must differ, as they tell apart what each side has added.
  const ours = writeLetters(letters, findTypedWords(base, current), names[0]!);
  const theirs = writeLetters(letters, findTypedWords(base, incoming, writers), names[1]!);
  return joinPieces(
    { base, current, incoming },
    joinLetters({ current: current.text, incoming: incoming.text }, ours, theirs, letters),
  )?.bundle.text;
};

// Where both sides write at one place, the current words come first: "Eggs" before "Tea", "deux"
// before "zwei". The two emoji of the fifth case share their first code unit, so a join by code
// units must not cut them in half. The last two give no join: a text emptied on one side and
// continued on the other, and two additions that would make 1,000,001 characters together.
test.each<[string, string, string, string | null]>([
  // base, current, incoming, joined
  ["Milk and bread", "Milk, eggs and bread", "Milk and brown bread", "Milk, eggs and brown bread"],
  ["a b c d", "1a b c2 d", "a bX c d", "1a bX c2 d"],
  ["Milk\nBread", "Milk\nEggs\nBread", "Milk\nTea\nBread", "Milk\nEggs\nTea\nBread"],
  ["one two three", "three", "one three", "three"],
  ["😀", "😁", "x😀", "x😁"],
  ["one two three", "one three", "one twofold three", "one fold three"],
  // Of two who change the same word, each has his own.
  ["one two three", "one deux three", "one zwei three", "one deux zwei three"],
  ["1200 g\nin 1200 s", "1350 g\nin 1350 s", "1250 g\nin 1250 s", "1350 1250 g\nin 1350 1250 s"],
  ["Milk\nTea", "Malt\nTea", "Mint\nTea", "Malt Mint\nTea"],
  ["at 1200 1400", "at 1250 1450", "at 1230 1430", "at 1250 1230 1450 1430"],
  // Who goes on with a word has it in one piece, whoever began it.
  ["milk", "milk, tea", "milkshake", "milkshake, tea"],
  // An emoji beside a word is no part of it, though many end with a mark as letters do.
  ["❤\uFE0Fmilk❤\uFE0F", "❤\uFE0Fmalt❤\uFE0F", "❤\uFE0Fmint", "❤\uFE0Fmalt mint"],
  // Who deletes one of some lines that begin alike deletes that line.
  [
    "Call Ann\nCall Bob\nCall Cid",
    "Call Ann\nCall Cid",
    "Call Ann\nCall Bob\nWrite to Cid",
    "Call Ann\nWrite to Cid",
  ],
  // Who deletes a word takes a blank with it.
  ["one two", "uno two", "two", "uno two"],
  // These have no blanks between words: who corrects one leaves the rest of the sentence alone.
  ["一二ni三四ha五六", "一二你三四ha五六", "一二ni三四好五六", "一二你三四好五六"],
  // Neither has what somebody writes in the middle of the words that it replaces.
  ["milk and bread", "salad", "milk and white bread", "salad white "],
  // Somebody deletes the word that another one has written behind, and with the same letters.
  ["ab0ba milk1 tea", "ab0ba  tea", " milk1Xaab  milk tea", " Xaab  milk tea"],
  // Of several stretches that somebody deletes at once, all that was between them stays.
  ["1200 g", "1200 g", "2 ", "2 "],
  // Several edits at once: a word deleted and another begun in the next one, of the same letters.
  ["1 ba2ab b3b", "1 ba2Yab b3b", "1  b3Zaab b", "1 Y b3Zaab b"],
  ["gone", "", "gone again", null],
  ["a", `a${"b".repeat(500_000)}`, `${"c".repeat(500_000)}a`, null],
])("%.20j, as %.20j here and as %.20j there, becomes %.30j", (...texts) => {
  // joinText turns a failed join into null, so the same check covers the cases that expect one.
  expect(joinText(texts.slice(0, 3) as string[])).toBe(texts[3]);
});

// Without blanks the whole text is a single word of 601 * 450 = 270,450 letters with 450 of them
// replaced, which is the hard case for code that compares word by word.
test("letters replaced all over a text without blanks take hardly longer than in one with them", () => {
  const measure = (blank: string) => {
    const write = (letter: string) => `${"a".repeat(600)}${letter}${blank}`.repeat(450);
    const start = performance.now();
    // The result is checked within the measured time, so a quick but wrong join can't pass.
    expect(joinText([write("b"), write("c"), `${write("b")} d`])).toBe(`${write("c")} d`);
    return performance.now() - start;
  };
  // A busy machine may stop any one of them.
  const measureBest = (blank: string) => Math.min(...[1, 2, 3].map(() => measure(blank)));
  // Comparing with the same work on the same machine spares a limit in milliseconds that a slow
  // machine would break.
  expect(measureBest("")).toBeLessThan(4 * measureBest(" "));
});

// Every second letter is bold, so no two of the 25,000 ranges can be joined. Looking through all
// ranges for each of the 25,000 pieces would take 625 million steps, which the time limit is there
// to catch.
test("a text with formatting all over, joined of thousands of pieces, holds nobody up", () => {
  const text = "ab".repeat(25_000);
  const places = Array.from({ length: 25_000 }, (_, index) => 2 * index);
  const ranges = places.map((start) => ({ start, end: start + 1, marks: { bold: true as const } }));
  // Within this test the name note hides the imported helper.
  const note: FormattedText = { text, richText: { version: 1, ranges, paragraphs: [] } };
  // Each piece covers two letters that stand at the same offset in all three versions, so the
  // joined formatting must equal the given one.
  const pieces = places.map((at) => ({
    from: "base" as const,
    at,
    length: 2,
    base: at,
    current: at,
    incoming: at,
  }));
  const start = performance.now();
  expect(joinRichText({ base: note, current: note, incoming: note }, text, pieces)).toEqual(note.richText);
  expect(performance.now() - start).toBeLessThan(2500);
});

// One side has finished the upload and kept the width of 0.5, the other is still uploading and has
// set 0.2. Each field is compared with the base by itself. Taking the picture whole from either
// side would lose one of the changes.
test("the end of an upload and a new size of the same picture both hold", () => {
  const picture = (fields: object) => ({ text: "\uFFFC", attachments: [asset(fields)] });
  const uploading = { uploadingDeviceId: "phone" };
  const sides = [picture({ displayWidth: 0.5 }), picture({ ...uploading, displayWidth: 0.2 })];
  // Both orders are tried, so neither side may win merely by being the current one.
  for (const [current, incoming] of [sides, sides.toReversed()])
    expect(join([picture({ ...uploading, displayWidth: 0.5 }), current!, incoming!])).toEqual(
      picture({ displayWidth: 0.2 }),
    );
});

// With mayRepeat, equal text added on both sides counts as one addition seen twice. "ab" and "abc"
// become "abc", since one goes on from the other, but "abc" and "abd" part at the third letter and
// both stay, with a blank between them.
test.each([
  ["", "ab", "ab", "ab"],
  ["", "ab", "abc", "abc"],
  ["", "abc", "ab", "abc"],
  ["", "ab", "cd", "ab cd"],
  // Two people's words may begin with the same letters.
  ["", "abc", "abd", "abc abd"],
  // The same letter, seen beside another change and by itself.
  ["a\nb\nc", "a\nb\n\nc", "a\n\nb\n\nc", "a\n\nb\n\nc"],
  // Somebody corrects a word and writes on beside it.
  ["chocolate", "chokolate", "chokolates and tea", "chokolates and tea"],
  ["chocolate", "chokolate", "some tea and chokolate", "some tea and chokolate"],
])(
  "a client that may repeat itself: from %j, %j here and %j there is %j",
  (base, current, incoming, joined) => {
    expect(joinText([base!, current!, incoming!], { mayRepeat: true })).toBe(joined);
  },
);

test.each([
  ["milk tea", "mint tea", "2 milk tea", "2 mint tea"],
  ["a milk", "a 2 milk", "a mint", "a 2 mint"],
])(
  "what stands in front of a word stays there when somebody replaces it: %s",
  (base, current, incoming, joined) => {
    // The names are tried both ways round, so the place of the "2" may not depend on which of them
    // sorts first.
    for (const names of [
      ["1:one room", "1:two room"],
      ["1:two room", "1:one room"],
    ])
      expect(joinByLetters([base, current, incoming], {}, names)).toBe(joined);
  },
);

// The incoming side deletes the "Z" in front of "X" and writes "Zab" behind it, while the current
// side has added "a" to the "X". The join keeps "Xa" and "Zab" apart with a blank and doesn't mix
// their letters.
test("who deletes an own letter in front of others' words and writes on behind them leaves those whole", () => {
  const isOfOne = () => false;
  expect(joinByLetters(["ZX", "ZXa", "XZab"], { isOfOne })).toBe("Xa Zab");
  expect(joinByLetters(["ZX", "ZXa", "XZ"], { isOfOne })).toBe("Xa Z");
});

// The spans are offsets in the base, "and  tea", with the latest first: 0 to 3 is "and", 5 to 8 is
// "tea". A span with equal ends, 4 to 4, marks a place where something was deleted.
test.each<[string, WrittenText]>([
  [
    "between two own words belongs to the first, though the second was written last",
    [
      { start: 5, end: 8 },
      { start: 0, end: 3 },
    ],
  ],
  [
    "behind an own word belongs there, though another one was deleted beside it since",
    [
      { start: 4, end: 4 },
      { start: 0, end: 3 },
    ],
  ],
])("a blank %s", (_, written) => {
  // The incoming side adds one blank to two equal ones, so the texts can't show where it went. The
  // spans put it beside "and", and therefore in front of the "x" that the current side has typed.
  expect(joinByLetters(["and  tea", "and x tea", "and   tea"], { findWritten: () => written })).toBe(
    "and  x tea",
  );
});

// With two equal lines the shorter text doesn't tell which of them was deleted. The span of own
// text does: 0 to 4 is the first line with its break, 3 to 7 the second with the break before it.
// If both are own, the last one goes.
test.each([
  [
    "his line in front of an equal one",
    { start: 0, end: 4 },
    ["tea\ntea\n", "tea\nteas\n", "tea\n"],
    "teas\n",
  ],
  ["his line behind an equal one", { start: 3, end: 7 }, ["tea\ntea", "teas\ntea", "tea"], "teas"],
  ["the last of his two equal lines", { start: 0, end: 7 }, ["tea\ntea", "teas\ntea", "tea"], "teas"],
])("who deletes %s leaves the other one to whoever is changing it", (_, own, texts, joined) => {
  expect(joinByLetters(texts, { findWritten: () => [own] })).toBe(joined);
});

// The current side puts a bold "X" in front, makes the first line bold and centres the second. The
// incoming side makes "ab" italic and adds an italic "Y". In the join "ab" has both marks, " cd"
// only the new bold, and "Y" stays without bold, as its writer left it. The centred line moves
// from 7 to 8, because of the "Y" before it.
test("every mark and every line's setting is joined by itself", () => {
  const format = (ranges: RichText["ranges"], paragraphs: RichText["paragraphs"] = []): RichText => ({
    version: 1,
    ranges,
    paragraphs,
  });
  const [bold, italic] = [{ bold: true as const }, { italic: true as const }];
  const centred = { alignment: "center" as const };
  const joined = join([
    { text: "ab cd\nef", richText: format([{ start: 0, end: 2, marks: bold }]) },
    {
      text: "Xab cd\nef",
      richText: format([{ start: 0, end: 6, marks: bold }], [{ start: 7, end: 9, ...centred }]),
    },
    {
      text: "ab cdY\nef",
      richText: format([
        { start: 0, end: 2, marks: { ...bold, ...italic } },
        { start: 5, end: 6, marks: italic },
      ]),
    },
  ]);
  expect(joined).toEqual({
    text: "Xab cdY\nef",
    attachments: [],
    richText: format(
      [
        { start: 0, end: 1, marks: bold },
        { start: 1, end: 3, marks: { ...bold, ...italic } },
        { start: 3, end: 6, marks: bold },
        { start: 6, end: 7, marks: italic },
      ],
      [{ start: 8, end: 10, ...centred }],
    ),
  });
});

test("each image stays on its own placeholder", () => {
  // The digits stand for images with that id. One side adds 3 in front, the other deletes 1 and
  // adds 4 at the end, which leaves "3a24".
  const joined = join(["1a2", "31a2", "a24"].map((text) => withImages(text)))!;
  expect(joined).toEqual({ text: withImages("3a24").text, attachments: expect.any(Array) });
  // Sorted before comparing, as the order of the list isn't part of the rule. The offsets are: 3
  // at 0, 2 at 2 and 4 at 3.
  expect(joined.attachments.map(({ id, textOffset }) => [id, textOffset]).sort()).toEqual([
    ["2", 2],
    ["3", 0],
    ["4", 3],
  ]);
});

test("both strokes stay, also one that goes on meanwhile", () => {
  // All points are equal, so only their number tells how far a stroke has got.
  const points = (count: number) => Array.from({ length: count }, () => ({ x: 0, y: 0 }));
  const drawn = (...strokes: [string, number][]) =>
    note({ drawings: strokes.map(([id, count]) => path({ id, points: points(count) })) });
  const notes = {
    base: drawn(["a", 1], ["gone", 1]),
    current: drawn(["a", 3], ["gone", 1], ["ours", 1]),
    incoming: drawn(["a", 2], ["theirs", 1]),
  };
  // Of a stroke that both sides went on with, the longer version holds, 3 points against 2. "gone"
  // is unchanged here and deleted there, so the deletion stands.
  expect(joinDrawings(notes)).toEqual(drawn(["a", 3], ["ours", 1], ["theirs", 1]).drawings);
  const full = (id: string) =>
    drawn(...Array.from({ length: 1100 }, (_, index): [string, number] => [id + index, 1]));
  // Two times 1100 new strokes make 2200, and this gives null and not a list from which some are
  // missing.
  expect(joinDrawings({ base: note(), current: full("a"), incoming: full("b") })).toBeNull();
});

describe("any three versions of a note", () => {
  test("join into a valid one or none, which has what they say of both texts", () => {
    fc.assert(
      fc.property(threeVersions, fc.boolean(), ([base, current, incoming], mayRepeat) => {
        const joined = joinNoteTexts({ base, current, incoming }, { mayRepeat });
        // Random versions may be impossible to join, which is a proper answer. What follows is
        // asked only of a join that came about.
        if (!joined) return;
        // The old formatting has to go first: a bundle without formatting wouldn't overwrite it,
        // and it would then be checked against a text that it wasn't made for.
        const { richText: _, ...rest } = current;
        const { bundle, kept } = joined;
        expect(isValidNuvrelNoteForSync({ ...rest, ...bundle })).toBe(true);
        // The join also reports which stretches of each side it has kept, and these must really be
        // found in the joined text.
        expect(holdsRuns(kept.current, current.text, bundle.text)).toBe(true);
        expect(holdsRuns(kept.incoming, incoming.text, bundle.text)).toBe(true);
      }),
      { numRuns: 3000 },
    );
  });
});
