/*
 * Tests the checks that decide which documents, history entries and pairing groups are accepted,
 * plus the cleaning of device names and the choice of the open note when a document is adopted.
 * The tables start from a valid record, overwrite a field or two and state whether the result
 * still passes, so a failing row points at one rule. The last test turns this round: it generates
 * valid documents, spoils one random place and demands that whatever is still accepted can go
 * through JSON.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import {
  createPairingGroupState,
  deepEqualSameKeys,
  EMPTY_DOCUMENT,
  isValidAutoDeletedNoteForSync,
  isValidLiveDocument,
  isValidPairingGroupState,
  normalizeDeviceName,
  preserveLocalActiveNavigation,
} from "../../src/index.js";
import { note } from "../note/samples.js";
import { anyDocument, historyEntry, liveDocument } from "./samples.js";

const pins = (count: number) => Array.from({ length: count }, (_, index) => note({ id: `p${index}` }));

// The fields replace those of a valid sample whose live note has the id "live". An inherited name
// such as "toString" would be found by a plain lookup in an object of colours, so it must be
// refused explicitly. A deadline needs a running timer, but a running timer needs no deadline. An
// absent deadline has to be null, not undefined.
test.each<[string, object, boolean]>([
  ["an active note that is neither live nor saved", { active: note({ id: "gone" }) }, true],
  ["a pin under the live note's id", { pins: [note({ id: "live" })] }, false],
  ["two pins of one id", { pins: [note(), note()] }, false],
  ["2000 pins", { pins: pins(2000) }, true],
  ["2001 pins", { pins: pins(2001) }, false],
  ["an inherited name as colour", { defaultColor: "toString" }, false],
  ["a deadline while the timer is off", { autoClearDeadline: 1 }, false],
  ["the timer on with nothing due", { autoClearSeconds: 15 }, true],
  ["an interval that is no option", { autoClearSeconds: 45 }, false],
  ["an interval as text", { autoClearSeconds: "15" }, false],
  ["no deadline field", { autoClearDeadline: undefined }, false],
  ["a negative version", { version: -1 }, false],
  ["half a version", { version: 1.5 }, false],
])("document with %s", (_, fields, valid) => {
  expect(isValidLiveDocument({ ...liveDocument(), ...fields })).toBe(valid);
});

test("a new document is valid and opens its own live note", () => {
  const document = EMPTY_DOCUMENT();
  expect(isValidLiveDocument(document)).toBe(true);
  expect(document.active).toBe(document.live);
  // A new id for each call keeps two fresh documents from sharing a live note.
  expect(EMPTY_DOCUMENT().live.id).not.toBe(document.live.id);
});

// The sample has the reason "timer" and 30 seconds. A manual deletion goes with 0 seconds and a
// timed one with a real interval. An entry without a reason is judged like a timed one, so 30
// passes and 0 does not.
test.each<[object, boolean]>([
  [{}, true],
  [{ deletionReason: "manual" }, false],
  [{ deletionReason: "manual", autoClearSeconds: 0 }, true],
  [{ autoClearSeconds: 0 }, false],
  [{ deletionReason: undefined }, true],
  [{ deletionReason: undefined, autoClearSeconds: 0 }, false],
  [{ id: "" }, false],
])("history entry with %j: %s", (fields, valid) => {
  expect(isValidAutoDeletedNoteForSync({ ...historyEntry("h", 1), ...fields })).toBe(valid);
});

/**
 * The pairing time is negative and fractional on purpose. Groups with such members are accepted
 * below, so the check does not ask for a whole or positive time.
 */
const member = (deviceId: string, fields: object = {}) => ({
  deviceId,
  deviceKind: "mobile",
  deviceName: "Phone",
  pairedAt: -1.5,
  ...fields,
});

// Five members are the most, and their ids must differ. A revision has to be whole but may exceed
// the safe integers, as 2 ** 60 does.
test.each<[string, object, boolean]>([
  ["five members", { members: [..."abcde"].map((id) => member(id)) }, true],
  ["six members", { members: [..."abcdef"].map((id) => member(id)) }, false],
  ["a member twice", { members: [member("a"), member("a")] }, false],
  ["a long device id", { members: [member("a".repeat(200))] }, true],
  ["a nameless member", { members: [member("a", { deviceName: " " })] }, false],
  ["a huge revision", { revision: 2 ** 60 }, true],
  ["half a revision", { revision: 1.5 }, false],
])("group with %s", (_, fields, valid) => {
  expect(isValidPairingGroupState({ ...createPairingGroupState("g"), ...fields })).toBe(valid);
});

// Trimming comes before measuring. The second name has 42 characters with its spaces, one of them
// the wide U+3000, and fits once they are gone. A name that is too long is refused with null, not
// cut.
test.each([
  ["  Phone  ", "Phone"],
  [` ${"a".repeat(40)}\u3000`, "a".repeat(40)],
  ["a".repeat(41), null],
  ["   ", null],
  [7, null],
])("device name %j becomes %j", (value, name) => {
  expect(normalizeDeviceName(value)).toBe(name);
});

test("an adopted document keeps the locally open note open, if it still has it", () => {
  const [a, b] = [note({ id: "a" }), note({ id: "b" })];
  const incoming = liveDocument({ active: a, pins: [a, { ...b, text: "new" }] });
  const open = (active = a) =>
    preserveLocalActiveNavigation(liveDocument({ active, pins: [a, b] }), incoming).active;
  // The note is found by its id but taken from the incoming document, so the open note shows the
  // text "new".
  expect(open(b)).toBe(incoming.pins[1]);
  expect(open(note({ id: "gone" }))).toBe(incoming.live);
  // The local document has its live note open, so the incoming choice of "a" gives way to the
  // incoming live note.
  expect(preserveLocalActiveNavigation(liveDocument(), incoming)).toEqual({
    ...incoming,
    active: incoming.live,
  });
});

/** Every place in a JSON value: the record or list that holds it, and its key. */
function* places(value: unknown): Generator<[Record<string, unknown>, string]> {
  if (typeof value !== "object" || value === null) return;
  for (const key of Object.keys(value)) {
    yield [value as Record<string, unknown>, key];
    yield* places((value as Record<string, unknown>)[key]);
  }
}

/**
 * Values at the borders of what a check may let through. JSON writes NaN and Infinity as null, so
 * a check that accepted them would let in a document that reads back differently.
 */
const wrong = fc.constantFrom<unknown>(
  undefined,
  null,
  "",
  "\u0000",
  "\uFFFC",
  "__proto__",
  true,
  -1,
  0.5,
  2 ** 53,
  Number.NaN,
  Number.POSITIVE_INFINITY,
  [],
  {},
  [null],
);

test("what is accepted survives JSON, also after one place of it was spoilt", () => {
  // The copy read from JSON must still be valid, and another trip must leave it with the same keys
  // and values.
  const survives = (document: unknown) => {
    const read = JSON.parse(JSON.stringify(document));
    return isValidLiveDocument(read) && deepEqualSameKeys(JSON.parse(JSON.stringify(read)), read);
  };
  let refused = 0;
  fc.assert(
    fc.property(anyDocument, fc.nat(), wrong, (document, place, value) => {
      expect(isValidLiveDocument(document) && survives(document)).toBe(true);
      const spoilt = JSON.parse(JSON.stringify(document));
      const all = [...places(spoilt)];
      // The remainder maps any natural number to an existing place: with 40 places, 85 picks the
      // one at index 5.
      const [holder, key] = all[place % all.length]!;
      // Undefined stands for a missing value. A list element is spliced out, because deleting it
      // would leave a hole that JSON writes as null.
      if (Array.isArray(holder) && value === undefined) holder.splice(Number(key), 1);
      else if (value === undefined) delete holder[key];
      else holder[key] = value;
      if (isValidLiveDocument(spoilt)) expect(survives(spoilt)).toBe(true);
      else refused++;
    }),
    { numRuns: 1000 },
  );
  // Guards the test itself: if spoiling seldom led to a refusal, the 1000 runs would prove little
  // about the checks.
  expect(refused).toBeGreaterThan(500);
});
