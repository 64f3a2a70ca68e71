/*
 * Runs deepEqual and deepEqualSameKeys over one table of pairs, then uses the second to check that
 * deepCopy yields an equal value whose nested parts can change without touching the source.
 */
import { expect, test } from "vitest";
import { deepCopy, deepEqual, deepEqualSameKeys } from "../../src/index.js";

/**
 * JSON.parse makes "__proto__" an own field; in an object literal the same words would set the
 * prototype.
 */
const odd = JSON.parse('{"__proto__": {"a": 1}}');

// The booleans are the answers of deepEqual and deepEqualSameKeys. Neither implies the other: a
// field holding undefined passes for a missing one only in the first, 0 and -0 are equal only in
// the second.
test.each<[string, unknown, unknown, boolean, boolean]>([
  ["the order of fields doesn't count", { a: 1, b: [2] }, { b: [2], a: 1 }, true, true],
  [
    "a field without a value equals a missing one only loosely",
    { a: 1, b: undefined },
    { a: 1 },
    true,
    false,
  ],
  ["the same number of fields under other names", { a: undefined }, { b: undefined }, true, false],
  ["null is a value", { a: null }, {}, false, false],
  ["a list is no record", [1], { 0: 1 }, false, false],
  ["lists of another length", [1], [1, undefined], false, false],
  ["NaN equals itself", Number.NaN, Number.NaN, true, true],
  ["the sign of a zero, which JSON loses, makes no document differ", { x: 0 }, { x: -0 }, false, true],
  ["inherited fields are none", {}, odd, false, false],
  ["inherited names are ordinary fields", { constructor: 1 }, {}, false, false],
])("%s", (_, left, right, loose, strict) => {
  // Both directions are tried, since a comparison that walks only the left side's fields would
  // miss extra ones on the right.
  for (const [a, b] of [
    [left, right],
    [right, left],
  ]) {
    expect(deepEqual(a, b)).toBe(loose);
    expect(deepEqualSameKeys(a, b)).toBe(strict);
  }
});

test("a copy shares nothing and keeps every field its own", () => {
  const source = { list: [{ a: 1 }], odd };
  const copy = deepCopy(source);
  expect(deepEqualSameKeys(copy, source)).toBe(true);
  copy.list[0]!.a = 2;
  // Had the copy set its prototype instead of an own field, Object.values would be empty and
  // Object.assign would throw on undefined.
  Object.assign(Object.values(copy.odd)[0]!, { a: 2 });
  expect(source.list[0]!.a).toBe(1);
  expect(JSON.stringify(source.odd)).toBe('{"__proto__":{"a":1}}');
});
