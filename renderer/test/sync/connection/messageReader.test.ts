import type { LiveDocument } from "@vantorel/protocol";
import { expect, test } from "vitest";
import { createMessageReader } from "../../../src/sync/connection/messageReader.js";
import { documentOf, note, stroke } from "../../support/notes.js";

const pins = Array.from({ length: 200 }, (_, at) => note(`pin-${at}`, "Milk 📌 "));
const drawings = ["first", "second", "third"].map((id) => stroke(id, Array(200).fill(0.5)));
const live = note("live", 'Eggs ,"live":', { drawings });
const shown = documentOf(live, pins);
const copy = (value: unknown) => JSON.parse(JSON.stringify(value));

/** The second of two such messages, as a window reads it that shows that document. */
function read(document: object) {
  const reader = createMessageReader(() => shown);
  const message = { type: "document:updated", document };
  const text = JSON.stringify(message);
  reader.read(text);
  const value = reader.read(text) as { document: LiveDocument };
  expect(value).toEqual(copy(message));
  return { document: value.document, isKnown: reader.validPins.has(value.document.pins) };
}
const withLive = (changed: object) => ({ ...shown, active: changed, live: changed });

test("a message gets the pins and strokes that the window shows, and the open note once", () => {
  const next = stroke("next", [0.5]);
  for (const strokes of [drawings, [...drawings, next], [drawings[0], next]]) {
    const { document, isKnown } = read(withLive({ ...live, drawings: strokes, updatedAt: 9 }));
    expect([document.pins === pins, isKnown, document.live === document.active]).toEqual([true, true, true]);
    expect(document.live.drawings[0]).toBe(drawings[0]);
  }
});

test("a document that isn't the message's own is no hindrance", () => {
  const message = { type: "presence:updated", extra: { document: withLive({ ...live, updatedAt: 9 }) } };
  expect(createMessageReader(() => shown).read(JSON.stringify(message))).toEqual(copy(message));
});

test.each<[string, object]>([
  ["one pin is different", { ...shown, pins: [...pins.slice(1), note("pin-0", "Oats")] }],
  ["there is one more", { ...shown, pins: [...pins, note("more")] }],
  ["a saved pin is open", { ...shown, active: pins[3], pins: [] }],
  ["a note has such lists in a field of its own", withLive({ extra: { drawings, live, pins }, ...live })],
  ["the strokes are gone", { ...withLive({ ...live, drawings: [] }), pins: [pins[0]] }],
])("where %s, the message is read as it is", (_, document) => {
  const { isKnown, document: value } = read(document);
  expect(isKnown).toBe(value.pins === pins);
});
