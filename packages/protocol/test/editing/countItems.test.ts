/*
 * Checks by random lists that numbered items are counted anew after a cut and after a paste. A
 * list is cut, the expected numbers are worked out independently, and the taken items are then put
 * back elsewhere with their old numbers.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { caretAt, countItems, normalizeRichText } from "../../src/index.js";

const write = (lines: readonly string[]) => {
  const text = lines.join("\n");
  return { text, richText: normalizeRichText(text), attachments: [] };
};
/**
 * Strips a number that is already there before writing the new one, so it serves for bare letters
 * and for numbered lines alike.
 */
const number = (items: readonly string[], first: number) =>
  items.map((item, index) => `${first + index}. ${item.replace(/^\d+\. /, "")}`);
const lists = fc.uniqueArray(fc.constantFrom(..."abcdefghijklmnop"), { minLength: 2 });

test("whatever items go and come back elsewhere, a list counts from its first number, and others stay", () => {
  // The second list runs 3, 7. It must keep those numbers, which shows that counting stops at the
  // list that was edited.
  const around = (list: readonly string[]) => write(["Title", ...list, "", "3. verse", "7. verse"]);
  const count = (before: readonly string[], after: readonly string[]) =>
    countItems(around(before), around(after), caretAt(0)).note.text;
  fc.assert(
    fc.property(lists, fc.nat(9), fc.nat(9), fc.nat(9), fc.nat(9), (letters, at, length, to, first) => {
      const list = number(letters, first);
      const cut = [...list];
      // The position may lie past the end and the length may be 0, in which case nothing is taken.
      // From "3. a", "4. b", "5. c", cutting one at 0 leaves "4. b", "5. c", which must become "3.
      // b", "4. c".
      const taken = cut.splice(at, length);
      const rest = number(cut, first);
      expect(count(list, cut)).toBe(around(rest).text);
      // With the whole list gone there is no first number left to count from, so pasting is not
      // tested.
      if (rest.length === 0) return;
      // Pasting "3. a" at 1 gives "3. b", "3. a", "4. c", which must become 3, 4, 5 in the new
      // order.
      const pasted = [...rest.slice(0, to), ...taken, ...rest.slice(to)];
      expect(count(rest, pasted)).toBe(around(number(pasted, first)).text);
    }),
    { numRuns: 1000 },
  );
});
