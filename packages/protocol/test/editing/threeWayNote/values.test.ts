/*
 * Checks the three-way merges of note text, of lists by id and of single values. A case starts
 * from a base, a target made from it by one side and the current value of the other side, and
 * expects the step from base to target to be carried over to current. Text goes through mergeText
 * and lists through items, so that both can be written as short strings; random texts test what
 * has to hold for any input.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { mergeListByIdThreeWay, mergeNoteThreeWay, mergeValueThreeWay } from "../../../src/index.js";
import { note } from "../../note/samples.js";

/**
 * Takes target, base, current, as the merge does, whereas the table below lists the base first.
 */
const mergeText = (...texts: [target: string, base: string, current: string]) => {
  const [target, base, current] = texts.map((text) => note({ text }));
  return mergeNoteThreeWay(target!, base!, current!).text;
};

// Where both insert at one place, both stay, the current text's first: "aXb" and "aYb" give
// "aYXb". A letter put inside a stretch that the target replaces survives ("aXZd"), but where both
// replace overlapping letters, the current text wins: "abYd" stays.
test.each([
  // base, target, current, merged
  ["abc", "aXc", "abcd", "aXcd"],
  ["abc", "abX", "Yabc", "YabX"],
  ["ab", "aXb", "aYb", "aYXb"],
  ["abcd", "aXd", "abZcd", "aXZd"],
  ["abcd", "aXd", "abYd", "abYd"],
  ["ab", "ab", "any", "any"],
  ["ab", "any", "ab", "any"],
  ["😀", "", "😁😀", "😁"],
  ["😀", "😁", "x😀", "x😁"],
  ["own a", "a", "other own a", "other a"],
  ["a", "", "aba", "ba"],
])("from %j to %j on %j gives %j", (base, target, current, merged) => {
  expect(mergeText(target!, base!, current!)).toBe(merged);
});

test("a long text that has lost its first 900 words is still known as the same one", () => {
  const words = Array.from({ length: 30_000 }, (_, index) => `word${index}`);
  const target = [...words.slice(900), "end"].join(" ").replace("word29999", "last");
  const write = (text: string) => text.replace("word15000", "word15000 mine");
  // Either side's text taken whole would fail here: the current one lacks "last" and "end", the
  // target lacks "mine".
  expect(mergeText(target, words.join(" "), write(words.join(" ")))).toBe(write(target));
});

test("who replaces the middle of two words by a very long text leaves their ends to others", () => {
  const long = "\n".repeat(100_000);
  // Both dashes stand exactly at the edges of the replaced stretch, after "fi" and before "nd",
  // and must survive there.
  expect(mergeText(`fi${long}nd`, "first and second", "fi-rst and seco-nd")).toBe(`fi-${long}-nd`);
  const [base, current] = ["one of first and second of three", "one of fi-rst and seco-nd of three"];
  expect(mergeText(`two of fi${long}nd of four`, base, current)).toBe(`two of fi-${long}-nd of four`);
});

test("merged text never holds half a character", () => {
  // The two faces share their first UTF-16 unit, so a comparison by units could keep that half and
  // replace the other.
  const text = fc
    .array(fc.constantFrom("😀", "😁", "🀀", "a", "\n"), { maxLength: 5 })
    .map((characters) => characters.join(""));
  fc.assert(
    fc.property(text, text, text, (target, base, current) => {
      expect(mergeText(target, base, current)).not.toMatch(/\p{Surrogate}/u);
    }),
    { numRuns: 2000 },
  );
});

/**
 * The first character is the id and the rest the value: "a1 b" is a with "1" and b with nothing.
 */
const items = (text: string) =>
  text
    .split(" ")
    .filter(Boolean)
    .map((item) => ({ id: item[0]!, value: item.slice(1) }));

test.each([
  ["the target's change, removal and addition", "a1 b d", "a b c", "a b c e", "a1 b d e"],
  ["items that the current list changed itself", "a1 c", "a b c", "a2 b2 c", "a2 b2 c"],
  ["what the current list removed as removed", "a1 b", "a b", "b", "b"],
  ["an addition at its place, or at the end", "a b c d e z", "a b c d e", "a b c", "a b c z"],
  ["the target's order while the current list is the base", "b a", "a b", "a b", "b a"],
])("a merged list keeps %s", (_, target, base, current, merged) => {
  expect(mergeListByIdThreeWay(items(target), items(base), items(current))).toEqual(items(merged));
});

// While current equals base, the target counts, undefined included; otherwise current stays, even
// if the target differs too.
test.each([
  [2, 1, 1, 2],
  [2, 1, 3, 3],
  [1, 1, 3, 3],
  [undefined, 1, 1, undefined],
])("a value from target %s, base %s, current %s is %s", (target, base, current, merged) => {
  expect(mergeValueThreeWay(target, base, current)).toBe(merged);
});
