/*
 * Checks when a room that the relay has restored lacks words that a window still knows. Each row
 * gives the room, the version the window had, and the last restart it heard of; the window itself
 * always knows the note "Milk!" and one pin.
 */
import type { AutoDeletedNote, NuvrelNote } from "@vantorel/protocol";
import { expect, test } from "vitest";
import { hasLostWords, type RestoredRoom } from "../../../src/sync/document/hasLostWords.js";
import { documentOf, note } from "../../support/notes.js";

/**
 * The room stands at version 7 and, unless a row says otherwise, came back at version 4 and again
 * at version 6.
 */
const roomOf = (text: string, pins: NuvrelNote[] = [], more: Partial<RestoredRoom> = {}): RestoredRoom => ({
  document: documentOf(note("live", text), pins, { version: 7 }),
  deletedPinIds: [],
  restarts: [
    { at: 1, version: 4 },
    { at: 2, version: 6 },
  ],
  ...more,
});
const pin = note("pin", "Rye");
const entryOf = (cleared: NuvrelNote): AutoDeletedNote => ({
  id: "entry",
  deletedAt: 1,
  autoClearSeconds: 15,
  note: cleared,
});

// A missing text is a loss in these rows where a restart after `restartedAt` has a version below
// the window's. At version 5 the restart at 4 is such a one; with `restartedAt` 1 only the one at
// 6 is left, so the text was deleted on purpose. At version 7 that same restart means a loss.
test.each<[string, room: RestoredRoom, version: number, restartedAt: number | undefined, expected: boolean]>([
  ["lacks a letter", roomOf("Milk", [pin]), 5, undefined, true],
  ["lacks a pin", roomOf("Milk!"), 5, undefined, true],
  ["has all of it, and more", roomOf("Milk! Eggs", [pin]), 5, undefined, false],
  ["lacks what others have deleted since", roomOf("", [pin]), 4, undefined, false],
  ["lacks what was deleted after the window heard of the restart", roomOf("", [pin]), 5, 1, false],
  [
    "lacks what was deleted after the window heard of a restart that the relay has forgotten",
    roomOf("", [pin], { restarts: [1, 3].map((at) => ({ at, version: at + 3 })) }),
    5,
    2,
    false,
  ],
  ["lacks a letter since a later restart", roomOf("Milk", [pin]), 7, 1, true],
  ["has a pin deleted for good", roomOf("Milk!", [], { deletedPinIds: ["pin"] }), 5, undefined, false],
  [
    "has cleared the note without its last letter",
    roomOf("", [pin], { deletedPinIds: ["live"], autoDeletedNotes: [entryOf(note("live", "Milk"))] }),
    5,
    undefined,
    true,
  ],
  ["is an earlier version that tells no restarts", roomOf("", [], { restarts: undefined! }), 5, 1, false],
])("a room that %s", (_, room, version, restartedAt, expected) => {
  // The version is the row's own, so the same words can be older or newer than a restart.
  const known = documentOf(note("live", "Milk!"), [pin], { version });
  expect(hasLostWords(room, known, restartedAt)).toBe(expected);
});
