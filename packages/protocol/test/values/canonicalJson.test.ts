/*
 * Holds canonicalJson to literal texts, then to the text it gives for the same value after a round
 * trip through JSON.stringify and JSON.parse.
 */
import { expect, test } from "vitest";
import { canonicalJson } from "../../src/index.js";

test("a value has one text, whatever the order in which its fields were set", () => {
  const value = {
    b: [1e21, 0.1, -5, -0, null, true],
    a: '"/\\\u0001\n\ud800ü',
    "\uffff": {},
    "\u{1f600}": 1,
  };
  // Keys are ordered by UTF-16 code unit, not by code point: U+1F600 begins with the unit d83d, so
  // it comes before U+FFFF.
  expect(canonicalJson(value)).toBe(
    '{"a":"\\"/\\\\\\u0001\\n\\ud800ü","b":[1e+21,0.1,-5,0,null,true],"\u{1f600}":1,"\uffff":{}}',
  );
  // JavaScript lists integer-like keys by number, 2 before 10; as texts "10" comes first.
  expect(canonicalJson(JSON.parse('{"__proto__":{"2":1,"10":2}}'))).toBe('{"__proto__":{"10":2,"2":1}}');
});

test("what doesn't survive the way to another device makes no difference", () => {
  const value = {
    absent: undefined,
    list: [undefined, Number.POSITIVE_INFINITY],
    inner: { absent: undefined },
  };
  expect(canonicalJson(value)).toBe(canonicalJson(JSON.parse(JSON.stringify(value))));
});
