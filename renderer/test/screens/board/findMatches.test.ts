/*
 * Checks that a search yields ranges of the original text which never cut a visible character in
 * two.
 */
import { expect, test } from "vitest";
import { findMatches, holdsMatch } from "../../../src/screens/board/preview/findMatches.js";

// The query is trimmed, and a blank one finds nothing. Matches don't overlap: "aaaa" holds "aa"
// twice. "İ" gets longer in lower case, so offsets in a lowered text would mark the wrong letters.
test.each([
  ["before 7, Ask FOR it", " for ", ["for", "FOR"]],
  ["aaaa", "aa", ["aa", "aa"]],
  ["İİ after longer letters", "after", ["after"]],
  ["ΟΔΟΣ οδός", "οδοσ", ["ΟΔΟΣ"]],
  ["a thumb 👍🏽 up", "👍", ["👍🏽"]],
  ["cafe\u0301", "e", ["e\u0301"]],
  ["nothing", "  ", []],
])("in %o the search for %o marks whole characters", (text, query, marked) => {
  expect(findMatches(text, query).map(([start, end]) => text.slice(start, end))).toEqual(marked);
  if (marked.length > 0) expect(holdsMatch({ text }, query)).toBe(true);
});
