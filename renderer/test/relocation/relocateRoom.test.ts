/*
 * Runs whole moves against a store in memory: into a room shared with a group, and into a room of
 * the desktop's own. Each test prepares the old room, calls the relocation and then reads the
 * pairing code, the journals and the other records of both rooms. The tests also cover moves that
 * fail or stop partway, and the cleanup that follows a move, which brings late changes over and
 * removes the old room's records.
 */
import type { PairingGroupState } from "@vantorel/protocol";
import { expect, it } from "vitest";
import { createRoomRelocation } from "../../src/relocation/createRoomRelocation.js";
import { createBaselessJournal } from "../../src/relocation/relocatedJournals.js";
import { standaloneRoom } from "../../src/relocation/standaloneRoom.js";
import { journalDocument } from "../../src/storage/documentJournal.js";
import { readDocumentJournal, writeDocumentJournal } from "../../src/storage/journalRecord.js";
import { createLocalPairingGroup } from "../../src/storage/pairingGroupStore.js";
import {
  DEVICE_ID_KEY,
  documentJournalKey,
  historyArchiveOutboxKey,
  PAIRING_CODE_KEY,
  pinBoardPositionsKey,
  STANDALONE_ROOM_KEY,
} from "../../src/storage/storageKeys.js";
import { MemoryStorage } from "../support/memoryStorage.js";
import { documentOf, note } from "../support/notes.js";

const [OLD, NEW, ID] = ["111111", "222222", "desktop-main"] as const;
const alone = createLocalPairingGroup(ID, "Desk", "desktop", 1);
const phone = { deviceId: "phone", deviceKind: "mobile", deviceName: "Phone", pairedAt: 1 } as const;
/**
 * The phone as a second member makes this group a shared one; `alone` has just the desktop in it.
 */
const shared: PairingGroupState = { ...alone, groupId: "group", members: [...alone.members, phone] };
const done = async () => {};
/**
 * Media is copied and moved at once here, so a test that needs a failure passes its own `copy`.
 */
const relocation = createRoomRelocation({ copy: done, move: done });

const document = documentOf(note("live", "open"), [note("pin", "saved")]);
function createStorage(): MemoryStorage {
  const storage = new MemoryStorage([
    [PAIRING_CODE_KEY, OLD],
    [DEVICE_ID_KEY, ID],
    [pinBoardPositionsKey(OLD), '{"pin":{"left":1,"top":2}}'],
  ]);
  // The journal lies under the old room's key, where a move looks for it by `previousCode` and
  // `clientId`.
  writeDocumentJournal(storage, documentJournalKey(OLD, ID), createBaselessJournal(document, []));
  return storage;
}
const readPins = (storage: MemoryStorage) =>
  journalDocument(readDocumentJournal(storage, documentJournalKey(NEW, ID))!).pins;
const request = { previousCode: OLD, clientId: ID, deviceId: ID, history: [] };
const joinGroup = { ...request, canonicalCode: NEW, group: shared };
const leaveGroup = {
  ...request,
  standaloneCode: NEW,
  group: alone,
  document,
  deletedPinIds: [],
  sourceGroupId: "group",
};

it("takes the history along, and with it only the pins that it has taken", async () => {
  const storage = createStorage();
  const entry = { id: "history", deletedAt: 5, autoClearSeconds: 30 } as const;
  // The same pin is on the board and in the history. After the move it may only be in the history,
  // or the note would be there twice.
  const history = [{ ...entry, note: note("pin", "saved") }];
  expect(await relocation.relocateDesktopRoom(storage, { ...joinGroup, history })).toBe(true);
  expect(readPins(storage)).toEqual([]);
  expect(JSON.parse(storage.getItem(historyArchiveOutboxKey(NEW))!)).toEqual(history);
  expect(storage.getItem(PAIRING_CODE_KEY)).toBe(NEW);
});

it("changes nothing when the old room is written in meanwhile, media can't come or the store is full", async () => {
  const storage = createStorage();
  // Expects the move to fail, then tells whether the store is as it was: the same number of
  // records, each with its old text.
  const move = async (copy: () => Promise<void>) => {
    const before = new Map(storage);
    expect(await createRoomRelocation({ copy, move: done }).relocateDesktopRoom(storage, joinGroup)).toBe(
      false,
    );
    return [...before].every(([key, text]) => storage.get(key) === text) && storage.size === before.size;
  };
  expect(await move(() => Promise.reject(new Error("no room")))).toBe(true);
  const late = createBaselessJournal({ ...document, version: 9 }, []);
  // The copy itself writes to the old room, so the store does differ afterwards and the helper's
  // answer is left aside. What counts is that the move returns false and the pairing code stays.
  await move(async () => void writeDocumentJournal(storage, documentJournalKey(OLD, ID), late));
  expect(storage.getItem(PAIRING_CODE_KEY)).toBe(OLD);
  // Leaves room for 900 characters beyond the present values, too few for what the move has to
  // write. A partly written new room has to be taken back.
  storage.capacity = [...storage.values()].join("").length + 900;
  expect(await move(done)).toBe(true);
});

it("gives the pins new ids in a room of its own, where the group's deletions don't reach them", async () => {
  const storage = createStorage();
  expect(await relocation.relocateToStandaloneRoom(storage, leaveGroup)).toBe(true);
  const [pin, ...others] = readPins(storage);
  expect([pin?.text, others]).toEqual(["saved", []]);
  expect(pin?.id).not.toBe("pin");
  // The pin's place has to follow it to the new id, or the board would no longer find it.
  expect(JSON.parse(storage.getItem(pinBoardPositionsKey(NEW))!)).toEqual({ [pin!.id]: { left: 1, top: 2 } });
  expect(standaloneRoom.isStandaloneRoomIntact(storage)).toBe(true);

  expect(await relocation.awaitRoomRelocationCleanup(storage, NEW)).toBe(true);
  expect([...storage.keys()].filter((key) => key.includes(OLD))).toEqual([]);
  // The marker stays while the desktop is alone in its group and goes once the group is shared.
  expect(relocation.clearStandaloneRoomMarker(storage, NEW, ID, alone)).toBe(false);
  expect(relocation.clearStandaloneRoomMarker(storage, NEW, ID, shared)).toBe(true);
  expect(storage.getItem(STANDALONE_ROOM_KEY)).toBeNull();
});

it("ends a move into a room of its own that lacks the last write, and begins anew where that isn't all", async () => {
  const storage = createStorage();
  await relocation.relocateToStandaloneRoom(storage, leaveGroup);
  // Puts the old code back, which leaves the store as if the move had ended just before its last
  // write.
  storage.setItem(PAIRING_CODE_KEY, OLD);
  expect(standaloneRoom.finishStandaloneRelocationCode(storage, ID, OLD)).toBe(true);
  expect(storage.getItem(PAIRING_CODE_KEY)).toBe(NEW);

  storage.setItem(PAIRING_CODE_KEY, OLD);
  // Now the new room lacks its journal, so switching to it would lose the document. The move isn't
  // finished, the remains are tidied up under the old code, and a new move can succeed.
  storage.removeItem(documentJournalKey(NEW, ID));
  expect(standaloneRoom.finishStandaloneRelocationCode(storage, ID, OLD)).toBe(false);
  expect(await relocation.awaitRoomRelocationCleanup(storage, OLD)).toBe(true);
  expect(await relocation.relocateDesktopRoom(storage, joinGroup)).toBe(true);
});

it("brings late words for which a full board has no place into the history", async () => {
  const storage = createStorage();
  const pins = Array.from({ length: 2000 }, (_, index) => note(`p${index}`, "Milk"));
  const write = (room: string, text: string) =>
    writeDocumentJournal(
      storage,
      documentJournalKey(room, ID),
      createBaselessJournal(documentOf(note("live", text), pins), []),
    );
  // Both texts contain the "Milk" from before the move, but one goes on after it and the other
  // begins before it, so neither is a continuation of the other.
  const [ours, theirs] = [`Milk${"b".repeat(500_000)}`, `${"c".repeat(500_000)}Milk`];
  write(OLD, "Milk");
  expect(await relocation.relocateDesktopRoom(storage, joinGroup)).toBe(true);
  write(NEW, ours);
  write(OLD, theirs);
  // The old room was written in after the move, so this step has to merge that journal into the
  // new room before the old one can go.
  expect(await relocation.runRoomRelocationCleanupStep(storage, NEW)).toBe("reconciled");
  expect(readPins(storage)).toHaveLength(2000);
  const { live } = journalDocument(readDocumentJournal(storage, documentJournalKey(NEW, ID))!);
  const [entry] = JSON.parse(storage.getItem(historyArchiveOutboxKey(NEW))!);
  // Sorting leaves open which text stays live and which goes into the history. "M" sorts before
  // "c", so `ours` comes first.
  expect([live.text, entry.note.text].sort()).toEqual([ours, theirs]);
});
