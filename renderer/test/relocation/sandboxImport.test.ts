/*
 * Checks how the records of a room get new ids when its document is imported from one group into
 * another. Staging starts from the main window with the mapping and the room's present document;
 * finishing is then called for each window. The first test cuts this work off after each possible
 * number of writes, resumes it and expects the same end state. The second fills the store and
 * expects no change at all.
 */
import { mapGroupDocumentImportedId } from "@vantorel/protocol/group";
import { expect, it } from "vitest";
import { createBaselessJournal } from "../../src/relocation/relocatedJournals.js";
import {
  finishSandboxDocumentImport,
  stageSandboxDocumentImport,
} from "../../src/relocation/sandboxImport.js";
import { journalDocument } from "../../src/storage/documentJournal.js";
import { readDocumentJournal, writeDocumentJournal } from "../../src/storage/journalRecord.js";
import {
  documentJournalKey,
  historyDeleteOutboxKey,
  pinBoardOrderKey,
  pinBoardPositionsKey,
} from "../../src/storage/storageKeys.js";
import { MortalStorage } from "../support/mortalStorage.js";
import { documentOf, note } from "../support/notes.js";

const CODE = "123456";
const MAIN = { code: CODE, clientId: "desktop-main", owner: "main" } as const;
const BOARD = { code: CODE, clientId: "desktop-board", owner: "board" } as const;
const step = { sourceGroupId: "real", targetGroupId: "local:desktop-main", remap: true };
const mapping = { sourceGroupId: "real", targetGroupId: "local:desktop-main", steps: [step] };
/**
 * Notes and history entries are mapped separately, so the kind has to be given for an entry's id.
 */
const imported = (id: string, kind?: "history") => mapGroupDocumentImportedId(mapping, id, kind);

/** What the relay has by now: the old pin under its new id, and one that was made since. */
const room = {
  document: documentOf(note(imported("live")), [note(imported("old"), "old"), note("recent", "recent")]),
  autoDeletedNotes: [],
  deletedPinIds: [],
};

function createStorage(): MortalStorage {
  const storage = new MortalStorage();
  // Three cases for renaming: "old" is in the room under its new id, "recent" is there under its
  // own, and "unsent" isn't there at all.
  const pins = [note("old", "old"), note("recent", "recent"), note("unsent", "unsent")];
  for (const { clientId } of [MAIN, BOARD])
    writeDocumentJournal(
      storage,
      documentJournalKey(CODE, clientId),
      createBaselessJournal(documentOf(note("live"), pins), ["gone"]),
    );
  storage.setItem(historyDeleteOutboxKey(CODE), '["entry"]');
  storage.setItem(pinBoardOrderKey(CODE), '["recent","old"]');
  // The open board has found a place for what it took for a new pin.
  const positions = { old: { left: 1, top: 2 }, [imported("old")]: { left: 8, top: 8 } };
  storage.setItem(pinBoardPositionsKey(CODE), JSON.stringify(positions));
  return storage;
}

it("renames the records of both windows, wherever they are killed on the way", () => {
  const stage = (storage: MortalStorage) => stageSandboxDocumentImport(storage, MAIN, mapping, room);
  // Allows 0 writes, then 1, then 2, each time with a new store. A run that has writes left over
  // wasn't cut off; it is checked as well and then ends the loop.
  for (let writes = 0, hasEnded = false; !hasEnded; writes++) {
    const storage = createStorage();
    storage.writesLeft = writes;
    stage(storage);
    finishSandboxDocumentImport(storage, BOARD);
    // Has to be read before the limit is lifted below, or the first run would already look
    // complete.
    hasEnded = storage.writesLeft > 0;

    storage.writesLeft = Number.POSITIVE_INFINITY;
    // Both windows take up what was staged, as they would after a restart.
    for (const window of [MAIN, BOARD]) finishSandboxDocumentImport(storage, window);
    const read = ({ clientId }: { clientId: string }) =>
      readDocumentJournal(storage, documentJournalKey(CODE, clientId))!;
    // The relay tells of it until the main window has followed.
    if (!read(MAIN).sandboxDocumentImport) stage(storage);
    // The main window may have been staged only just now, so the board gets another chance to
    // follow.
    finishSandboxDocumentImport(storage, BOARD);

    for (const journal of [read(MAIN), read(BOARD)]) {
      const { active, live, pins } = journalDocument(journal);
      expect([live.id, active.id]).toEqual([imported("live"), imported("live")]);
      // "recent" keeps its id because the room knows it by that one. "unsent" is renamed although
      // the room lacks it, and must not get lost.
      expect(pins.map(({ id }) => id)).toEqual([imported("old"), "recent", imported("unsent")]);
      expect(journal.deletedPinIds).toEqual([imported("gone")]);
    }
    const readRecord = (key: string) => JSON.parse(storage.getItem(key)!);
    expect(readRecord(historyDeleteOutboxKey(CODE))).toEqual([imported("entry", "history")]);
    expect(readRecord(pinBoardOrderKey(CODE))).toEqual(["recent", imported("old")]);
    // The place under the old id wins: left 1, top 2 replaces the 8 and 8 that the board had found
    // for the supposedly new pin.
    expect(readRecord(pinBoardPositionsKey(CODE))).toEqual({ [imported("old")]: { left: 1, top: 2 } });
    // No record of work still to be done may remain, whichever write was the last.
    expect([...storage.keys()].filter((key) => key.includes("Pending"))).toEqual([]);
  }
});

it("changes nothing when the store is full", () => {
  const storage = createStorage();
  const before = new Map(storage);
  // Only 100 characters are free beyond the present values, too few for staging. It has to return
  // null and leave no partial record behind.
  storage.capacity = [...storage.values()].join("").length + 100;
  expect(stageSandboxDocumentImport(storage, MAIN, mapping, room)).toBeNull();
  expect(new Map(storage)).toEqual(before);
});
