/*
 * Checks with random values, and with one worked case, that the difference between two values
 * rebuilds the second from the first and stays small.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { applyDifference, findDifference } from "../../src/state/difference.js";

/**
 * Goes through JSON as the difference does in the log, so anything that JSON can't carry would
 * show up.
 */
const copy = (value: unknown) => JSON.parse(JSON.stringify(value));
/** Few names and values, so that much is the same. */
const { value: anyValue } = fc.letrec((tie) => ({
  value: fc.oneof(
    { maxDepth: 3 },
    fc.constantFrom(null, 0, "a", "b"),
    fc.array(tie("value"), { maxLength: 3 }),
    fc.dictionary(fc.constantFrom("a", "b", "c"), tie("value")),
  ),
}));

test("a difference, sent as JSON, leads from one value to the other", () => {
  fc.assert(
    fc.property(anyValue, anyValue, (known, value) => {
      const difference = findDifference(known, value);
      // No difference means that both values are equal, so the known one must already be the
      // wanted one.
      expect(difference === undefined ? known : applyDifference(known, copy(difference))).toEqual(value);
    }),
  );
});

test("it holds nothing of what is the same", () => {
  const note = { text: "Milk", color: null, createdByClientId: "one" };
  const known = { live: note, pins: [note, note], version: 2 };
  const value = copy({
    live: { text: "Milk", color: null },
    pins: [note, { ...note, text: "Eggs" }],
    version: 1,
  });
  // A bare null marks a name that is gone, and a list of one holds a new value, so the two can't
  // be confused. Only index 1 of the pins is named, as the first pin is the same.
  expect(findDifference(known, value)).toEqual({
    live: { createdByClientId: null },
    pins: { 1: { text: ["Eggs"] } },
    version: [1],
  });
});
