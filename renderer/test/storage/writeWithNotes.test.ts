import { expect, test } from "vitest";
import { encodeWithNotes, LONG_TEXT, writeWithNotes } from "../../src/storage/writeWithNotes.js";
import { documentOf, note, stroke } from "../support/notes.js";

const before = documentOf(note("live", 'Two\n"lines" 📌 \ud800'), [note("pin")]);
const document = {
  ...documentOf(
    note("live", "Three", { drawings: [stroke("first", [0, 1]), stroke("next", [1], { shape: undefined })] }),
    before.pins,
  ),
  active: note("pin", "", { layout: undefined }),
};
test.each([
  { type: "ping", selection: undefined },
  { type: "document:update", document, baseDocument: before, deletedPinIds: [] },
  { type: "document:update", document: before, unknownBase: true, baseDocument: undefined },
  { schemaVersion: 1, outbox: { baseDocument: null, document }, acceptedDocument: before },
])("journals and messages are written as JSON writes them", (value) => {
  expect(writeWithNotes(value)).toBe(JSON.stringify(value));
});

test("a message with a long note or many pins is the same text in UTF-8", () => {
  const long = "📌 é\0 ".repeat(LONG_TEXT);
  const live = note("live", long);
  for (const known of [
    documentOf(live, before.pins),
    documentOf(before.live, [live]),
    documentOf(live, [live]),
  ]) {
    const message = { type: "document:update", document: known, baseDocument: before, deletedPinIds: [] };
    const bytes = encodeWithNotes(message) as Uint8Array;
    expect(new TextDecoder().decode(bytes)).toBe(JSON.stringify(message));
  }
  expect(encodeWithNotes({ document: before })).toBe(JSON.stringify({ document: before }));
});
