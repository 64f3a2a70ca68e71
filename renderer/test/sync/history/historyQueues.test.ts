/*
 * Checks how two lists of deletion entries become one: entries are matched by id, sorted with the
 * latest deletion first and cut at ten.
 */
import { type AutoDeletedNote, createManualDeleteHistoryEntry } from "@vantorel/protocol";
import { expect, test } from "vitest";
import { mergeHistoryEntries } from "../../../src/sync/history/historyQueues.js";
import { note } from "../../support/notes.js";

const entry = (id: string, deletedAt: number): AutoDeletedNote =>
  createManualDeleteHistoryEntry(note(id, id), "default", deletedAt);

test("of two entries with one id the newer stays, at the place of the first; ten are kept", () => {
  // Both copies keep deletedAt 1, so the newer one is known by its note's updatedAt, not by its
  // deletion time.
  const touched = { ...entry("a", 1), note: note("a", "touched", { updatedAt: 9 }) };
  expect(mergeHistoryEntries([entry("a", 1), entry("b", 1)], [touched]).entries).toEqual([
    touched,
    entry("b", 1),
  ]);
  const many = Array.from({ length: 11 }, (_, index) => entry(`n${index}`, index + 1));
  expect(mergeHistoryEntries(many, []).entries.map(({ deletedAt }) => deletedAt)).toEqual([
    11, 10, 9, 8, 7, 6, 5, 4, 3, 2,
  ]);
});
