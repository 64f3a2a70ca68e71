/*
 * Checks how the stored drafts of the main window and the pin board are made into one document,
 * one history and one list of pending deletions. `store` writes a window's journal, the queues are
 * set directly, and `consolidate` reads them from the same storage. Unreadable queues or a
 * senseless request give null instead of a partial result. The history tests also fix order,
 * length and what happens to words that find no place.
 */
import { type AutoDeletedNote, createManualDeleteHistoryEntry, type LiveDocument } from "@vantorel/protocol";
import { beforeEach, expect, test } from "vitest";
import { writeDocumentJournal } from "../../../src/storage/journalRecord.js";
import {
  documentJournalKey,
  historyArchiveOutboxKey,
  historyDeleteOutboxKey,
} from "../../../src/storage/storageKeys.js";
import { consolidateDesktopDrafts } from "../../../src/sync/history/consolidateDesktopDrafts.js";
import { mergeHistoryEntries } from "../../../src/sync/history/historyQueues.js";
import { MemoryStorage } from "../../support/memoryStorage.js";
import { documentOf, note } from "../../support/notes.js";

const CODE = "123456";
const base = documentOf(note("live", "live"), [note("pin", "pin")]);
const entry = (id: string, deletedAt: number): AutoDeletedNote =>
  createManualDeleteHistoryEntry(note(id, id), "default", deletedAt);

let storage: MemoryStorage;
// Each test gets an empty storage. The helpers below read the variable when they are called, so
// they use the new one.
beforeEach(() => {
  storage = new MemoryStorage();
});
/**
 * Stores a journal with changes that the relay hasn't confirmed. The base tells the merge what the
 * window started from.
 */
const store = (clientId: string, document: LiveDocument, deletedPinIds: string[] = [], baseDocument = base) =>
  writeDocumentJournal(storage, documentJournalKey(CODE, clientId), {
    schemaVersion: 1,
    state: "pending",
    outbox: { baseDocument, document },
    deletedPinIds,
    revision: 5,
  });
/**
 * A valid request for both windows; a test names just the fields that it changes.
 */
const consolidate = (changes = {}) =>
  consolidateDesktopDrafts(storage, {
    code: CODE,
    primaryClientId: "main",
    auxiliaryClientId: "board",
    currentDocument: base,
    currentDeletedPinIds: [],
    currentHistory: [],
    ...changes,
  });

test("both windows' unsent words are in one document, also where they are in one pin", () => {
  // Both windows began with "pin". One wrote "my " before it, the other " board" behind it, so the
  // merge can keep both: "my pin board".
  store("main", { ...base, pins: [note("pin", "my pin")] }, ["gone"]);
  store("board", { ...base, pins: [note("pin", "pin board"), note("new", "new")] }, ["also"]);
  const drafts = consolidate()!;
  expect(drafts.document.pins.map(({ text }) => text)).toEqual(["my pin board", "new"]);
  expect(drafts).toMatchObject({
    deletedPinIds: ["gone", "also"],
    documentChanged: true,
    tombstonesChanged: true,
  });
  // Without any drafts there is still a result, but it is the current document with nothing marked
  // as changed.
  storage.clear();
  expect(consolidate()).toMatchObject({ document: base, documentChanged: false, tombstonesChanged: false });
});

test("the history holds what neither window has seen archived, without what is used up", () => {
  // The main window's queue has no client id in its key, whereas the board's has.
  storage.set(historyArchiveOutboxKey(CODE), JSON.stringify([entry("a", 3), entry("b", 2)]));
  storage.set(historyArchiveOutboxKey(CODE, "board"), JSON.stringify([entry("c", 4)]));
  storage.set(historyDeleteOutboxKey(CODE, "board"), JSON.stringify([entry("b", 2).id]));
  const drafts = consolidate({ currentHistory: [entry("d", 1)] })!;
  // Newest first by time of deletion: c at 4, a at 3, d at 1. The entry b is missing because the
  // board's queue deletes it.
  expect(drafts.history.map((kept) => kept.note.id)).toEqual(["c", "a", "d"]);
  // d is in the current history already, so it needn't be archived again.
  expect(drafts.pendingHistoryArchives.map((kept) => kept.note.id)).toEqual(["c", "a"]);
  // The deletion of b stays pending although b is gone from the lists here.
  expect(drafts.pendingHistoryCommandIds).toEqual([entry("b", 2).id]);
});

// The damage is a function because the table is made before `beforeEach` has set up a storage.
test.each([
  ["a queue that is no JSON", () => storage.set(historyArchiveOutboxKey(CODE), "[")],
  ["a queue with something else in it", () => storage.set(historyDeleteOutboxKey(CODE, "board"), "[5]")],
])("%s is left alone, and so is everything", (_name, damage) => {
  damage();
  // Null means that nothing was merged, so a caller can't take half of the drafts for the whole.
  expect(consolidate()).toBeNull();
});

test("a request that makes no sense is refused", () => {
  // A code with five digits instead of six, a blank client id, and a history entry without its
  // reason.
  for (const changes of [
    { code: "12345" },
    { primaryClientId: " " },
    { currentHistory: [{ ...entry("a", 1), deletionReason: undefined }] },
  ])
    expect(consolidate(changes)).toBeNull();
});

test("of two entries with one id the newer stays, at the place of the first; ten are kept", () => {
  // It has the id and the deletion time of the first entry but a later `updatedAt` in its note,
  // and that makes it the newer one.
  const touched = { ...entry("a", 1), note: note("a", "touched", { updatedAt: 9 }) };
  expect(mergeHistoryEntries([entry("a", 1), entry("b", 1)], [touched]).entries).toEqual([
    touched,
    entry("b", 1),
  ]);
  // Eleven entries with times from 1 to 11: the oldest is dropped and the others come newest
  // first.
  const many = Array.from({ length: 11 }, (_, index) => entry(`n${index}`, index + 1));
  expect(mergeHistoryEntries(many, []).entries.map(({ deletedAt }) => deletedAt)).toEqual([
    11, 10, 9, 8, 7, 6, 5, 4, 3, 2,
  ]);
});

test("what a full board has no place for goes into the history", () => {
  // These 2000 pins fill the board, so a second version of the note can't be added as a pin.
  const pins = Array.from({ length: 2000 }, (_, index) => note(`p${index}`, "Milk"));
  const write = (text: string, updatedAt: number) => documentOf(note("live", text, { updatedAt }), pins);
  // Both windows replace the same word "two", so the merge can't keep both texts in one note.
  const baseDocument = write("one two three", 1);
  store("main", write("one deux three", 9), [], baseDocument);
  store("board", write("one zwei three", 8), [], baseDocument);
  // The main window's text, changed at 9, stays in the note; the board's, changed at 8, is
  // archived so that its words aren't lost.
  const { document, pendingHistoryArchives } = consolidate()!;
  expect(document.live.text).toBe("one deux three");
  expect(pendingHistoryArchives.map((entry) => entry.note.text)).toEqual(["one zwei three"]);
});
