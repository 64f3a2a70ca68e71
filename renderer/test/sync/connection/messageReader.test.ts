/*
 * Checks that a message reader hands back the very objects the window shows where their content
 * hasn't changed, and that the result still equals what plain JSON parsing gives. Most cases pass
 * through `read`, which feeds one reader the same text twice and compares by value; the tests then
 * compare by identity. The notes and strokes at the top are shared by the cases, so nothing may
 * change them in place.
 */
import type { LiveDocument, NuvrelNote } from "@vantorel/protocol";
import { expect, test } from "vitest";
import { createMessageReader } from "../../../src/sync/connection/messageReader.js";
import { documentOf, note, stroke } from "../../support/notes.js";

/**
 * The texts are all alike, so a pin can be told from its neighbour by its id alone. The pushpin
 * takes two UTF-16 units, so offsets in the string aren't counts of characters.
 */
const pins = Array.from({ length: 200 }, (_, at) => note(`pin-${at}`, "Milk 📌 "));
const drawings = ["first", "second", "third"].map((id) => stroke(id, Array(200).fill(0.5)));
/**
 * The text looks like a field of the message. Stringifying escapes its quotes, and a reader that
 * searches the raw text has to tell it from the real `live` key.
 */
const live = note("live", 'Eggs ,"live":', { drawings });
const shown = documentOf(live, pins);
const copy = (value: unknown) => JSON.parse(JSON.stringify(value));

/** The second of two such messages, with a short one between them, as a window reads it that shows that document. */
function read(document: object) {
  const reader = createMessageReader(() => shown);
  const message = { type: "document:updated", document };
  const text = JSON.stringify(message);
  // This result is dropped: the text is read again below so that anything the reader carries over
  // from one message to the next shows in the second result.
  reader.read(text);
  reader.read('{"type":"presence:updated"}');
  const value = reader.read(text) as { document: LiveDocument };
  expect(value).toEqual(copy(message));
  return { document: value.document, isKnown: reader.validPins.has(value.document.pins) };
}
/**
 * Both fields hold one object, yet the JSON text spells it out twice. That they are one again
 * after reading is the reader's work.
 */
const withLive = (changed: object) => ({ ...shown, active: changed, live: changed });

test("a message gets the pins and strokes that the window shows, and the open note once", () => {
  const next = stroke("next", [0.5]);
  // The strokes are unchanged, then one longer, then changed from the second on. The first stroke
  // is the same in each list, so it can be checked for identity in all three rounds.
  for (const strokes of [drawings, [...drawings, next], [drawings[0], next]]) {
    const { document, isKnown } = read(withLive({ ...live, drawings: strokes, updatedAt: 9 }));
    expect([document.pins === pins, isKnown, document.live === document.active]).toEqual([true, true, true]);
    expect(document.live.drawings[0]).toBe(drawings[0]);
  }
});

// The number is how many of the 200 shown pins come back as the same objects. Writing in one
// leaves 199; a new pin in front costs one as well, while a new one behind them costs none.
test.each<[string, NuvrelNote[], number]>([
  ["one is written in", pins.with(90, note("pin-90", "Oats")), 199],
  ["the last one is written in", pins.with(199, note("pin-199", "Oats")), 199],
  ["one is gone", pins.toSpliced(90, 1), 199],
  ["there is a new one before them", [note("new"), ...pins], 199],
  ["there is a new one behind them", [...pins, note("new")], 200],
  ["one holds another", pins.with(90, { ...note("pin-90"), extra: [pins[199]] } as NuvrelNote), 199],
  ["all are gone", [], 0],
])("where %s, only the pins beside that are read", (_, changed, known) => {
  const { document } = read({ ...shown, pins: changed });
  // `includes` compares objects by identity, so a pin that was parsed anew doesn't count, even
  // with equal content.
  expect(document.pins.filter((pin) => pins.includes(pin))).toHaveLength(known);
});

test("a window without pins reads its first ones", () => {
  const message = { type: "document:updated", document: shown };
  const reader = createMessageReader(() => documentOf(live));
  expect(reader.read(JSON.stringify(message))).toEqual(copy(message));
});

test("a document that isn't the message's own is no hindrance", () => {
  const message = { type: "presence:updated", extra: { document: withLive({ ...live, updatedAt: 9 }) } };
  expect(createMessageReader(() => shown).read(JSON.stringify(message))).toEqual(copy(message));
});

// In the fourth row `extra` is spread in before the note's own fields, so lists with the same
// names come first in the text and must not be taken for the real ones.
test.each<[string, object]>([
  ["one pin is different", { ...shown, pins: [...pins.slice(1), note("pin-0", "Oats")] }],
  ["there is one more", { ...shown, pins: [...pins, note("more")] }],
  ["a saved pin is open", { ...shown, active: pins[3], pins: [] }],
  ["a note has such lists in a field of its own", withLive({ extra: { drawings, live, pins }, ...live })],
  ["the strokes are gone", { ...withLive({ ...live, drawings: [] }), pins: [pins[0]] }],
])("where %s, the message is read as it is", (_, document) => {
  const { isKnown, document: value } = read(document);
  // The list counts as valid exactly when it is the shown array itself; a list with any difference
  // must not be in `validPins`.
  expect(isKnown).toBe(value.pins === pins);
});
