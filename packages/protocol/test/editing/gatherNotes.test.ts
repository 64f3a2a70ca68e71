/*
 * Checks how several notes are put together into a limited number of notes, given as the second
 * argument. Texts are joined with a blank line between them and their offsets moved along,
 * drawings are placed below each other, and the result is null if the places don't suffice.
 */
import { expect, test } from "vitest";
import { gatherNotes } from "../../src/editing/gatherNotes.js";
import { isValidNuvrelNoteForSync } from "../../src/note/note.js";
import { asset, note, path } from "../note/samples.js";

test("notes that share a place keep their texts, formats and attachments; those with drawings lie below each other", () => {
  const richText = {
    version: 1,
    ranges: [{ start: 0, end: 4, marks: { bold: true } }],
    paragraphs: [{ start: 0, end: 4, alignment: "right" }],
  } as const;
  const written = ["Milk", "Eggs", "\uFFFC", "\uFFFC"].map((text, at) => note({ id: `note-${at}`, text }));
  written[1] = { ...written[1]!, richText: structuredClone(richText) as never };
  // Each picture stands at offset 0 of its own note. In the joined text "Milk" takes 0 to 4 and
  // "Eggs" 6 to 10, so the pictures move to 12 and 15.
  for (const at of [2, 3]) written[at] = { ...written[at]!, attachments: [asset({ textOffset: 0 })] };
  const drawn = note({ id: "drawn", drawings: [path()] });
  const copy = { ...drawn, id: "copy" };
  const [shared, drawings] = gatherNotes([...written, drawn, copy], 2)!;
  // The second drawing is moved down by 1, so the two don't cover each other.
  expect(drawings!.drawings.map(({ points }) => points[0]!.y)).toEqual([0, 1]);
  expect(shared).toMatchObject({
    text: "Milk\n\nEggs\n\n\uFFFC\n\n\uFFFC",
    richText: {
      ranges: [{ start: 6, end: 10, marks: { bold: true } }],
      paragraphs: [{ start: 6, end: 10, alignment: "right" }],
    },
    attachments: [{ textOffset: 12 }, { textOffset: 15 }],
  });
  expect([shared, drawings].every(isValidNuvrelNoteForSync)).toBe(true);
  expect(gatherNotes([...written, drawn], 1)).toBe(null);
});

test("a picture gets a name of its own, also beside one that was renamed before", () => {
  // Both notes have an "a", and "a:2" is taken as well, so a new name must be compared with the
  // names already there.
  const written = [["a", "a:2"], ["a"]].map((ids) =>
    note({
      text: "\uFFFC".repeat(ids.length),
      attachments: ids.map((id, textOffset) => asset({ id, textOffset })),
    }),
  );
  const ids = gatherNotes(written, 1)![0]!.attachments.map(({ id }) => id);
  expect(new Set(ids).size).toBe(3);
});
