/*
 * Tests findDifference, which tells how one value becomes another, and applyDifference, which
 * carries that out on the known value. Random values show that the two fit together, also after a
 * trip through JSON, and that a difference used on the wrong value fails in one known way. Fixed
 * examples then pin down how small and in what form a difference is. The last ones look at object
 * identity, memory and an earlier stored form.
 */
import { setImmediate } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import fc from "fast-check";
import { expect, test } from "vitest";
import { applyDifference, findDifference, NO_DIFFERENCE } from "../../src/index.js";
import { note } from "../note/samples.js";

/**
 * Does what sending does: nothing is shared with the original, and members that are undefined
 * disappear.
 */
const copy = (value: unknown) => JSON.parse(JSON.stringify(value));
/** Few names and values, so that much is the same. */
const { value: anyValue } = fc.letrec((tie) => ({
  value: fc.oneof(
    { maxDepth: 4 },
    fc.constantFrom(null, 0, 1, 5, "", "a", "ab", "aba"),
    fc.array(tie("value"), { maxLength: 4 }),
    fc.dictionary(fc.constantFrom("id", "text", "richText", "ranges", "start", "__proto__"), tie("value")),
  ),
}));

test("a difference, sent as JSON, leads from one value to the other", () => {
  fc.assert(
    fc.property(anyValue, anyValue, (known, value) => {
      // Equal values give no difference, and NO_DIFFERENCE is sent in its place.
      const difference = findDifference(known, value);
      expect(applyDifference(known, copy(difference ?? NO_DIFFERENCE))).toEqual(value);
    }),
    { numRuns: 1000 },
  );
});

test("members of a sorted record stay sorted, so that its text is the same", () => {
  const anySorted = fc
    .dictionary(fc.constantFrom("1", "a", "b", "c", "d", "text"), fc.nat(1))
    .map((members) => Object.fromEntries(Object.entries(members).sort(([a], [b]) => (a < b ? -1 : 1))));
  fc.assert(
    fc.property(anySorted, anySorted, (known, value) => {
      const difference = copy(findDifference(known, value) ?? NO_DIFFERENCE);
      // Compared as text, since toEqual ignores the order of members. If b is added to a and c, it
      // has to land between them and not at the end.
      expect(JSON.stringify(applyDifference(known, difference))).toBe(JSON.stringify(value));
    }),
    { numRuns: 1000 },
  );
});

test("of something else it makes another value, or it fails: it never breaks", () => {
  fc.assert(
    fc.property(anyValue, anyValue, anyValue, (known, value, other) => {
      // The difference leads from known to value but is applied to other. Either outcome is fine,
      // a value that can be written as JSON or exactly this error; a TypeError, for instance,
      // would fail the test.
      const difference = findDifference(known, value) ?? NO_DIFFERENCE;
      try {
        JSON.stringify(applyDifference(other, difference));
      } catch (error) {
        expect(error).toEqual(new Error("This is the difference to something else."));
      }
    }),
  );
});

const range = (start: number, end: number) => ({ start, end, marks: { bold: true as const } });
const text = "All work and no play.";
/**
 * These cover "All", "and" and "play" in the text of 21 characters.
 */
const ranges = [range(0, 3), range(9, 12), range(16, 20)];
const pins = ["a", "b", "c"].map((id) =>
  note({ id, text, richText: { version: 1, ranges, paragraphs: [] } }),
);

test.each<[string, object, object]>([
  [
    "a letter before formatted words",
    pins.with(1, {
      ...pins[1]!,
      text: `All  ${text.slice(4)}`,
      richText: { version: 1, ranges: [range(0, 3), range(10, 13), range(17, 21)], paragraphs: [] },
    }),
    { 1: { text: [4, 4, " "] } },
  ],
  [
    "one pin gone and another written in",
    [pins[0], { ...pins[2], text: "" }],
    [1, 2, [], { 1: { text: [0, 21, ""] } }],
  ],
  ["a new pin", [note({ id: "new", richText: undefined }), ...pins], [0, 0, [note({ id: "new" })], {}]],
])("it tells nothing but the change: %s", (_, value, difference) => {
  // In a text, [4, 4, " "] puts a blank in at 4 and removes nothing. The later ranges move by one
  // with it, from 9–12 to 10–13, so they aren't told. In a list, [1, 2, [], {…}] takes out the
  // item at 1, and the changes that follow count places in the new list: 1 is then the former
  // third pin. Both sides are copied to drop undefined members.
  expect(copy(findDifference(pins, value))).toEqual(copy(difference));
});

test("of a text's next version it tells what is new in the text", () => {
  const write = (counter: number, text: string) => [{ actor: "pc", counter, value: { text } }];
  // A list with a single item, such as [2], replaces the old value whole.
  expect(findDifference(write(1, "Milk"), write(2, "Milk!"))).toEqual({
    0: { counter: [2], value: { text: [4, 4, "!"] } },
  });
});

test("of a stroke that was moved it tells the new points: to compare thousands of them one by one takes long", () => {
  const [points, moved] = [0, 5].map((by) => [1, 2, 3].map((x) => ({ x: x + by, y: by })));
  // All three points differ, so the places from 0 up to 3 are replaced at once, with no changes
  // within single points.
  expect(findDifference({ points }, { points: moved })).toEqual({ points: [0, 3, moved, {}] });
});

test("what is the same stays the very same object", () => {
  // Being a copy, this shares no object with pins. Whatever is identical below was therefore taken
  // from the known value by applyDifference.
  const value = copy(pins.with(1, { ...pins[1]!, text: `${text}!` }));
  const applied = applyDifference(pins, findDifference(pins, value)) as typeof pins;
  expect([
    applied[0] === pins[0],
    applied[2] === pins[2],
    applied[1]!.richText === pins[1]!.richText,
  ]).toEqual([true, true, true]);
});

test("of versions that were compared one after the other, none stays in memory", async () => {
  // The flag affects contexts made after it is set, which is why gc is fetched from a new one
  // below.
  setFlagsFromString("--expose_gc");
  let latest = copy(pins);
  const first = new WeakRef(latest);
  for (let version = 0; version < 3; version++) {
    const next = copy(pins);
    findDifference(latest, next);
    latest = next;
  }
  // What a reference has led to stays until the end of the turn.
  await setImmediate();
  runInNewContext("gc")();
  // The latest version is read here, so it stays alive through the collection, while the first
  // must be gone: comparing must not chain versions together.
  expect([first.deref(), latest]).toEqual([undefined, pins]);
});

test("differences of earlier versions, which told a changed text whole, still lead there", () => {
  const [first, second] = pins;
  // Here a text is a list of one item that replaces it whole, and null removes: the live note
  // loses its richText and the list its pin at 2.
  const stored = { live: { text: ["Milk"], richText: null }, pins: { 1: { text: ["Eggs"] }, 2: null } };
  const { richText: _, ...live } = { ...first!, text: "Milk" };
  expect(applyDifference({ live: first, pins }, stored)).toEqual({
    live,
    pins: [first, { ...second, text: "Eggs" }],
  });
});
