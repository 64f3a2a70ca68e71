/*
 * Checks when two states of a note count as the same content and how a journal of changes grows
 * from them. The fingerprint decides whether there is a change at all; appendEditHistoryEntry then
 * adds an entry, extends the last one or drops entries that were taken back.
 * collectEditHistoryEntries finds such changes by comparing two whole documents.
 */
import { describe, expect, test } from "vitest";
import {
  appendEditHistoryEntry,
  collectEditHistoryEntries,
  type EditHistoryEntry,
  type NuvrelNote,
  noteEditFingerprint,
} from "../../src/index.js";
import { liveDocument } from "../document/samples.js";
import { asset, note, path } from "../note/samples.js";

const drawnAt = (x: number) => note({ drawings: [path({ points: [{ x, y: 1 }] })] });
const image = (fields: object = {}) => note({ text: "\uFFFC", attachments: [asset(fields)] });

test.each<[string, NuvrelNote, NuvrelNote, boolean]>([
  [
    "times, layout and creator",
    note(),
    note({ updatedAt: 9, layout: { version: 1, width: 1, height: 1 }, createdByClientId: "me" }),
    true,
  ],
  ["the progress of an upload", image(), image({ uploadingDeviceId: "phone" }), true],
  ["the width of an image", image(), image({ displayWidth: 0.5 }), false],
  ["the colour", note(), note({ color: "pink" }), false],
  [
    "the order of fields",
    note({ drawings: [path({ filled: true })] }),
    note({ drawings: [{ filled: true, ...path() }] }),
    true,
  ],
  ["the sign of a zero", drawnAt(0), drawnAt(-0), true],
  ["one point", drawnAt(0), drawnAt(0.5), false],
  [
    "formatting that says nothing",
    note(),
    note({ richText: { version: 1, ranges: [], paragraphs: [] } }),
    true,
  ],
])("content that differs in %s", (_, left, right, isSame) => {
  // Both functions must agree: equal fingerprints leave the journal empty, different ones give
  // exactly one entry.
  expect(noteEditFingerprint(left) === noteEditFingerprint(right)).toBe(isSame);
  expect(appendEditHistoryEntry([], { before: left, localAfter: right })).toHaveLength(isSame ? 0 : 1);
});

/** The journal of a note that went through these states. */
const journalOf = (states: NuvrelNote[]) =>
  states
    .slice(1)
    .reduce<EditHistoryEntry[]>(
      (journal, localAfter, index) => appendEditHistoryEntry(journal, { before: states[index]!, localAfter }),
      [],
    );
/**
 * Shows each entry by the text it led to, which is enough to see which changes were kept.
 */
const texts = (journal: EditHistoryEntry[]) => journal.map((entry) => entry.localAfter.text);

describe("the journal", () => {
  // When "a b c" is shortened twice and then restored, both deletions and the restoring leave no
  // entry. Returning to an empty text after "b" was typed is different: something was added in
  // between, so all four changes stay.
  test.each([
    ["every change", ["", "a", "b", "c"], ["a", "b", "c"]],
    ["no deletion that was taken back", ["", "a b c", "a b", "a", "a b c"], ["a b c"]],
    ["what others deleted, whatever stood there before", ["", "a", "", "b", ""], ["a", "", "b", ""]],
    ["no change that changed nothing", ["", "a", "a", "b"], ["a", "b"]],
  ])("holds %s", (_, states, changes) => {
    expect(texts(journalOf(states.map((text) => note({ text }))))).toEqual(changes);
  });

  test("keeps the newest 80 changes", () => {
    // 82 states make 81 changes. The oldest, from "0" to "1", falls out, so the first entry left
    // starts at "1".
    const states = Array.from({ length: 82 }, (_, index) => note({ text: `${index}` }));
    const journal = journalOf(states);
    expect(journal).toHaveLength(80);
    expect(journal[0]!.before.text).toBe("1");
  });

  // The timestamp is the count, so a longer stroke also changes the times of its earlier points.
  // Pieces must therefore be recognized by position, not by time.
  const points = (count: number) =>
    Array.from({ length: count }, (_, index) => ({ x: index / 10, y: 0, timestamp: count }));
  const stroke = (count: number, fields: object = {}) => path({ id: "s", points: points(count), ...fields });
  const first = path({ id: "first" });
  // An unchanged drawing lies in front, so the growing stroke isn't the sole one in the note.
  const drawn = (...drawings: ReturnType<typeof path>[]) => note({ drawings: [first, ...drawings] });

  test("holds a stroke that arrived in pieces as one change", () => {
    const states = [
      drawn(),
      drawn(stroke(1)),
      drawn(stroke(2)),
      drawn(stroke(5)),
      drawn(stroke(5, { groupId: "g" })),
    ];
    const journal = journalOf(states);
    // The single entry reaches from the state before the first point to the last state, in which
    // the finished stroke has also received its group.
    expect(journal).toEqual([{ before: states[0], localAfter: states.at(-1) }]);
    // A new drawing with another id is a change of its own, even right after a merged one.
    const second = drawn(stroke(5, { groupId: "g" }), path({ id: "t" }));
    expect(appendEditHistoryEntry(journal, { before: states.at(-1)!, localAfter: second })).toHaveLength(2);
  });

  test.each<[string, NuvrelNote]>([
    ["also typed text", { ...drawn(stroke(2)), text: "a" }],
    ["another colour", drawn(stroke(2, { color: "#000" }))],
    [
      "other points",
      drawn(
        stroke(2, {
          points: [
            { x: 1, y: 1 },
            { x: 1, y: 1 },
          ],
        }),
      ),
    ],
    ["an erasure", drawn(stroke(2, { erasures: [{ id: "e", points: [{ x: 0, y: 0 }], radius: 1 }] }))],
  ])("begins a new change with a longer stroke and %s", (_, next) => {
    // The stroke grows from one point to two in each row, which alone would extend the entry.
    // Anything else that changes along with it, or points that don't continue the old ones, must
    // begin a second entry.
    expect(journalOf([drawn(), drawn(stroke(1)), next])).toHaveLength(2);
  });
});

test("changes are collected from the notes that both documents hold, the active one in its newest state", () => {
  const [live, pin, added] = [note({ id: "live" }), note({ id: "p" }), note({ id: "new", text: "new" })];
  const previous = liveDocument({ live, pins: [pin, note({ id: "gone" })] });
  const typed = { ...pin, text: "typed" };
  const next = liveDocument({ live: { ...live, updatedAt: 9 }, active: typed, pins: [added, pin] });
  // The live note differs only in its time, "gone" and "new" each exist in one document, and the
  // pin's typed text counts although the list of pins still holds its old state.
  expect(collectEditHistoryEntries(previous, next)).toEqual([{ before: pin, localAfter: typed }]);
  // As a letter's answer has it: the very same pins, one of which is open.
  const opened = { ...previous, active: pin };
  // Both documents share one array of pins here, so the change can be seen in the active note
  // alone.
  expect(collectEditHistoryEntries(opened, { ...opened, active: typed })).toEqual([
    { before: pin, localAfter: typed },
  ]);
});
