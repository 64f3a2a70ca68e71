import { expect, test } from "vitest";
import { gatherNotes } from "../../src/editing/gatherNotes.js";
import { isValidNuvrelNoteForSync } from "../../src/note/note.js";
import { asset, note, path } from "../note/samples.js";

test("notes that share a place keep their texts, formats and attachments; drawings keep a place of their own", () => {
  const richText = {
    version: 1,
    ranges: [{ start: 0, end: 4, marks: { bold: true } }],
    paragraphs: [{ start: 0, end: 4, alignment: "right" }],
  } as const;
  const written = ["Milk", "Eggs", "\uFFFC"].map((text, at) => note({ id: `note-${at}`, text }));
  written[1] = { ...written[1]!, richText: structuredClone(richText) as never };
  written[2] = { ...written[2]!, attachments: [asset({ textOffset: 0 })] };
  const drawn = note({ id: "drawn", drawings: [path()] });
  const [first, shared] = gatherNotes([...written, drawn], 2)!;
  expect(first).toBe(drawn);
  expect(shared).toMatchObject({
    text: "Milk\n\nEggs\n\n\uFFFC",
    richText: {
      ranges: [{ start: 6, end: 10, marks: { bold: true } }],
      paragraphs: [{ start: 6, end: 10, alignment: "right" }],
    },
    attachments: [{ textOffset: 12 }],
  });
  expect(isValidNuvrelNoteForSync(shared)).toBe(true);
  expect(gatherNotes([...written, drawn], 1)).toBe(null);
});
