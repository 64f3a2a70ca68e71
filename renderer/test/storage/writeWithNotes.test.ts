/*
 * Holds writeWithNotes to the exact text that JSON.stringify gives for messages and journals with
 * documents inside.
 */
import { expect, test } from "vitest";
import { writeWithNotes } from "../../src/storage/writeWithNotes.js";
import { documentOf, note, stroke } from "../support/notes.js";

/**
 * A line break, quotes, a surrogate pair and a lone surrogate, which JSON writes as an escape. The
 * undefined fields elsewhere must be left out, as JSON does.
 */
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
])("journals are written as JSON writes them", (value) => {
  expect(writeWithNotes(value)).toBe(JSON.stringify(value));
});
