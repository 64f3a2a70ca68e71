/*
 * Checks how a sandbox window changes over from the group of the real users to a group of its own.
 * The relay's answer to a connection can carry sandboxDocumentImport, which says how former note
 * ids become new ones. Unsent text in the window and journals of the pin board still use the
 * former ids and have to be translated before they are joined or sent. The last test covers the
 * order in which the sandbox leaves the group and invites devices.
 */
import { mapGroupDocumentImportedId } from "@vantorel/protocol/group";
import { expect, test } from "vitest";
import { writeDocumentJournal } from "../../../src/storage/journalRecord.js";
import { documentJournalKey, PIN_BOARD_CLIENT_ID_KEY } from "../../../src/storage/storageKeys.js";
import { documentOf, note } from "../../support/notes.js";
import { TestWindow } from "./testWindow.js";

const step = { sourceGroupId: "real", targetGroupId: "local:desktop", remap: true };
const sandboxDocumentImport = { sourceGroupId: "real", targetGroupId: "local:desktop", steps: [step] };
const imported = (id: string) => mapGroupDocumentImportedId(sandboxDocumentImport, id);

test("what a sandbox's window hadn't sent yet comes once, under the ids of the new group", async () => {
  const sandbox = { isPairingRequired: async () => true, preparePairing: async () => {} };
  const window = new TestWindow({}, undefined, undefined, { sandbox });
  await window.connect({ document: documentOf(note("live"), [note("old", "saved")], { version: 5 }) });
  // The connection is lost before anything is written, so both changes wait in the window under
  // the former ids until the next connection brings the import.
  window.lose();
  window.write("typed");
  window.session.operations.setDocument((document) => ({
    ...document,
    pins: document.pins.map((pin) => ({ ...pin, text: "saved and changed", updatedAt: 9 })),
  }));

  const document = documentOf(note(imported("live")), [note(imported("old"), "saved")], { version: 6 });
  await window.connect({ document, sandboxDocumentImport });
  const [sent] = window.take("document:update");
  expect(sent!.document).toMatchObject({
    live: { id: imported("live"), text: "typed" },
    pins: [{ id: imported("old"), text: "saved and changed" }],
  });
  // The match above compares ids and texts; the two counts also rule out a second copy of the pin,
  // in the sent document and on the screen.
  expect(sent!.document.pins).toHaveLength(1);
  expect(window.state.document.pins).toHaveLength(1);
  window.close();
});

test("new ids that can't be stored end the connection, and the user reads why: nothing leaves under the old ones", async () => {
  const sandbox = { isPairingRequired: async () => true, preparePairing: async () => {} };
  const window = new TestWindow({}, undefined, undefined, { sandbox });
  window.write("typed");
  // The limit comes after the typing, so the text is already stored and it is the translated
  // version that finds no room.
  window.storage.capacity = 100;
  const document = documentOf(note(imported("live")), [], { version: 6 });
  await window.connect({ document, sandboxDocumentImport });
  expect(window.state).toMatchObject({
    status: "error",
    error: "Local data could not finish preparing. Existing data was kept. Reopen Vantorel and try again.",
  });
  window.clock.advance(10_000);
  // Ten seconds later nothing has been sent and there is still one socket, so the window hasn't
  // tried to connect again by itself.
  expect([window.take("document:update"), window.sockets]).toEqual([[], 1]);
  window.close();
});

test("a pin that the board changes before it knows the new ids is still the same pin", async () => {
  const sandbox = { isPairingRequired: async () => true, preparePairing: async () => {} };
  const window = new TestWindow({}, undefined, undefined, { sandbox });
  const { storage, state } = window;
  const document = documentOf(note(imported("live")), [note(imported("old"), "saved")], { version: 6 });
  await window.connect({ document, sandboxDocumentImport });
  // The board's base is the older document at version 5, while the window already shows the new
  // ids of version 6. Without translation, "old" would look like a pin the window doesn't know.
  const baseDocument = documentOf(note("live"), [note("old", "saved")], { version: 5 });
  const pins = [note("old", "saved and changed", { updatedAt: 9 })];
  const boardId = storage.getItem(PIN_BOARD_CLIENT_ID_KEY)!;
  writeDocumentJournal(storage, documentJournalKey(state.code, boardId), {
    schemaVersion: 1,
    state: "pending",
    outbox: { baseDocument, document: { ...baseDocument, pins } },
    deletedPinIds: [],
    revision: 1,
    firstRevision: 1,
    awaitsPrimary: true,
  });
  window.clock.advance(1000);
  const shown = window.state.document.pins.map(({ id, text }) => [id, text]);
  expect(shown).toEqual([[imported("old"), "saved and changed"]]);
  window.close();
});

test("a sandbox invites other devices as soon as it has left the group of the real users", async () => {
  const sandbox = { isPairingRequired: async () => true, preparePairing: async () => {} };
  const window = new TestWindow({}, undefined, undefined, { sandbox });
  await window.connect({ document: documentOf(note("live"), []), sandboxPairingRequired: true });
  // The promise is kept and not awaited yet, because it depends on the answer that the test itself
  // gives below.
  const prepared = window.session.operations.prepareSandboxPairing();
  const { requestId } = window.take("sandbox:pairing:prepare")[0]!;
  // No invitation may go out before the relay has confirmed the preparation, or devices would be
  // invited while the sandbox is still in the former group.
  expect(window.take("pairing:invite")).toEqual([]);
  // The answer repeats the requestId of the request, which ties it to the preparation that is
  // waiting.
  window.receive({
    type: "sandbox:pairing:prepared",
    requestId,
    accepted: true,
    sandboxPairingRequired: false,
  });
  await prepared;
  expect(window.take("pairing:invite")).toMatchObject([{ inviteCode: window.state.pairingInviteCode }]);
  window.close();
});
