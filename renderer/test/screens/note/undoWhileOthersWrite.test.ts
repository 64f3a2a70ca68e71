/*
 * Tries random mixtures of own insertions and deletions with insertions by others. It counts the
 * own steps that altered the text, undoes that many and expects the starting text plus all that
 * others wrote, then redoes them and expects the text from before the undoing.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { openEditing, write } from "./openEditing.js";

it("whatever was done here in any order can be taken back; what others wrote meanwhile stays, letter by letter", () => {
  const steps = fc.array(
    fc.record({
      isOwn: fc.boolean(),
      place: fc.double({ min: 0, max: 1, noNaN: true }),
      deleted: fc.nat(2),
      length: fc.integer({ min: 1, max: 3 }),
    }),
    { minLength: 1, maxLength: 12 },
  );
  fc.assert(
    fc.property(steps, (changes) => {
      const start = "0123456789";
      const opened = openEditing({ text: start });
      let next = 0x4e00; // every letter is another one, so that each can be told where it stands
      let [own, others] = [0, ""];
      for (const { isOwn, place, deleted, length } of changes) {
        const written = String.fromCharCode(...Array.from({ length }, () => next++));
        // Leaves room for the letters to be deleted: with 10 letters and 2 to delete, a place of 1
        // gives offset 8.
        const offset = Math.floor(place * (opened.note.text.length - deleted));
        const before = opened.note.text;
        if (isOwn) {
          opened.change(deleted > 0 ? write(offset, "", deleted) : write(offset, written));
          // Deleting from a text that is already empty alters nothing, so it isn't counted as a
          // step to undo.
          if (opened.note.text !== before) own++;
        } else {
          opened.receive((note) => write(offset, written)(note));
          others += written;
        }
      }
      const end = opened.note.text;
      for (let step = 0; step < own; step++) opened.editing.undo();
      const { text } = opened.note;
      // Sorted, this shows that no letter is lost, doubled or left over, wherever it stands. The
      // next check adds that the digits are back in their first order.
      expect([...text].sort().join("")).toBe([...start, ...others].sort().join(""));
      expect([...text].filter((letter) => start.includes(letter)).join("")).toBe(start);
      for (let step = 0; step < own; step++) opened.editing.redo();
      expect(opened.note.text).toBe(end);
    }),
    { numRuns: 300 },
  );
});
