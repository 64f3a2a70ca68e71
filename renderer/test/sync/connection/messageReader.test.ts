import type { LiveDocument } from "@vantorel/protocol";
import { expect, test } from "vitest";
import { createMessageReader } from "../../../src/sync/connection/messageReader.js";
import { documentOf, note } from "../../support/notes.js";

const pins = Array.from({ length: 200 }, (_, at) => note(`pin-${at}`, "Milk 📌 "));
const shown = documentOf(note("live", "Eggs"), pins);
const copy = (value: unknown) => JSON.parse(JSON.stringify(value));

/** The message as the second one reads it that finds the window with the same pins. */
function read(message: object) {
  const reader = createMessageReader(() => pins);
  const text = JSON.stringify(message);
  reader.read(text);
  const value = reader.read(text) as { document: LiveDocument };
  expect(value).toEqual(copy(message));
  return { value, isKnown: reader.findValidPins(value).has(value.document.pins[0]!) };
}

test("a message that brings the pins which the window shows gets the window's own list", () => {
  const { value, isKnown } = read({ type: "document:updated", document: shown });
  expect([value.document.pins === pins, isKnown]).toEqual([true, true]);
});

test.each<[string, object]>([
  ["one pin is different", { document: { ...shown, pins: [...pins.slice(1), note("pin-0", "Oats")] } }],
  ["there is one more", { document: { ...shown, pins: [...pins, note("more")] } }],
  [
    "a note has the same list in a field of its own",
    { document: { live: { ...shown.live, pins }, pins: [] } },
  ],
])("where %s, the message is read as it is", (_, message) => {
  expect(read(message).isKnown).toBe(false);
});
