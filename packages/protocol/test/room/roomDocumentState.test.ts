/*
 * Checks the limited memory that a room keeps beside its document: consumed history ids, archived
 * notes, past versions and protected restored pins. The remember functions and replaceRoomHistory
 * change the given state in place, while reconcileProtectedRestoredPins returns its result.
 * Insertion order in the sets and maps matters, because the oldest entry goes first once a limit
 * is reached.
 */
import { expect, test } from "vitest";
import {
  mergeAutoDeletedNotes,
  type RoomDocumentState,
  reconcileProtectedRestoredPins,
  rememberConsumedHistoryId,
  rememberDocumentVersion,
  replaceRoomHistory,
} from "../../src/index.js";
import { historyEntry, liveDocument } from "../document/samples.js";
import { note } from "../note/samples.js";

/**
 * Makes new sets and maps at each call, as the tests change them in place.
 */
const room = (fields: Partial<RoomDocumentState> = {}): RoomDocumentState => ({
  document: liveDocument(),
  documentHistory: new Map(),
  autoDeletedNotes: [],
  consumedHistoryIds: new Set(),
  deletedPinIds: new Set(),
  protectedRestoredPins: new Map(),
  ...fields,
});

test("a room remembers the 256 history ids that were consumed last", () => {
  const state = room();
  for (let index = 0; index < 256; index++) rememberConsumedHistoryId(state, `h${index}`);
  // Consuming h0 again moves it to the end without growing the set, so "new" pushes out h1, which
  // is now the oldest.
  rememberConsumedHistoryId(state, "h0");
  rememberConsumedHistoryId(state, "new");
  expect(state.consumedHistoryIds.size).toBe(256);
  expect([...state.consumedHistoryIds].slice(-2)).toEqual(["h0", "new"]);
  expect(state.consumedHistoryIds.has("h1")).toBe(false);
});

test("entries that leave the history and entries too old to enter it are consumed", () => {
  const full = Array.from({ length: 10 }, (_, index) => historyEntry(`h${index}`, 100 - index));
  const state = room({ autoDeletedNotes: full });
  // The full history holds ten entries from 100 down to 91, so an entry from 1 never gets in. The
  // last argument names it nonetheless, since comparing the old and new lists couldn't show that
  // it was consumed. The entry from 200 does get in and pushes out h9.
  replaceRoomHistory(state, mergeAutoDeletedNotes([historyEntry("old", 1)], full), ["old"]);
  expect(state.autoDeletedNotes).toEqual(full);
  replaceRoomHistory(state, mergeAutoDeletedNotes([historyEntry("new", 200)], full), ["new"]);
  expect([...state.consumedHistoryIds]).toEqual(["old", "h9"]);
});

test("a room keeps its 16 newest versions, one document each", () => {
  const state = room();
  // The versions 0 to 16 are one too many, so 0 goes. The second 5 replaces the first and moves to
  // the end.
  for (const version of [...Array(17).keys(), 5]) {
    state.document = liveDocument({ version });
    rememberDocumentVersion(state);
  }
  expect([...state.documentHistory.keys()]).toEqual([1, 2, 3, 4, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 5]);
  expect(state.documentHistory.get(5)).toBe(state.document);
});

test("a restored pin stays until a message names it as deleted", () => {
  const [restored, other] = [note({ id: "restored" }), note({ id: "other" })];
  const state = room({
    document: liveDocument({ pins: [other, restored] }),
    protectedRestoredPins: new Map([
      ["restored", 3],
      ["gone", 1],
    ]),
  });
  // This message lacks the restored pin but doesn't name it as deleted, so the pin is put back in
  // front. The protection of "gone" ends, as the room has no such pin.
  const stale = liveDocument({ pins: [other] });
  expect(reconcileProtectedRestoredPins(state, stale, new Set())).toEqual({
    pins: [restored, other],
    protectedRestoredPins: new Map([["restored", 3]]),
  });
  expect(reconcileProtectedRestoredPins(state, stale, new Set(["restored"]))).toEqual({
    pins: [other],
    protectedRestoredPins: new Map(),
  });
  // Once the restored note is live, putting it back among the pins would show it twice.
  const opened = liveDocument({ live: restored, pins: [other] });
  expect(reconcileProtectedRestoredPins(state, opened, new Set()).pins).toEqual([other]);
});
