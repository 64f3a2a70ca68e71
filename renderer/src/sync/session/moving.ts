import { createRoomCode, type RoomSnapshot } from "@vantorel/protocol";
import { journalDocument } from "../../storage/documentJournal.js";
import { readDocumentJournal } from "../../storage/journalRecord.js";
import {
  createLocalPairingGroup,
  keepOnlyLocalMember,
  removePairingGroupMember,
} from "../../storage/pairingGroupStore.js";
import { PAIRING_CODE_KEY } from "../../storage/storageKeys.js";
import { readStorageKey } from "../../storage/windowStorage.js";
import { revokeDevices } from "../devices/deviceRecords.js";
import type { DocumentState } from "../document/documentState.js";
import { listNotes } from "../document/listNotes.js";
import type { SessionContext } from "./context.js";
import { changeDevices, storeGroup } from "./devices.js";
import { otherJournalKey, recordDocuments } from "./journal.js";
import { showTrouble } from "./troubles.js";

const REMOVED = "Device disconnected. Your Pins are still saved here. Restart Vantorel to finish.";
const PAIR_AGAIN = "Pair this device again to use the restored sandbox.";
const UNCHECKED =
  "The saved local connection could not be checked. Existing data was kept. Try Connect again.";
const NOT_SAVED = "Reconnected, but couldn’t save the pairing. Restart Vantorel and try again.";

const TRIES = 3;
/** The page takes no letters for about 250 ms while it is loaded anew. Who only thinks about the next sentence goes on sooner. */
const WRITING_PAUSE_MS = 5000;
/** As long the main window may take to move; then the pin board looks where it belongs. */
const PRIMARY_MOVES_WITHIN_MS = 20_000;

/** This desktop is no member of its group any more. It takes its pins to a room of its own. */
export function leaveGroup(context: SessionContext): void {
  const { window, view, pairing } = context;
  pairing.isRemoved = true;
  storeGroup(context, removePairingGroupMember(view.group, window.deviceId));
  context.connection?.drop(true);
  if (window.isBoard) {
    context.show({ status: "error" });
    askForRestart(context);
  } else void relocateAfterRemoval(context);
}

/** The main window moves by itself, but not while somebody writes. */
function askForRestart(context: SessionContext): void {
  awaitPrimaryMove(context, () => {
    if (timeSinceWritten(context) < PRIMARY_MOVES_WITHIN_MS) askForRestart(context);
    else stayAway(context, REMOVED);
  });
}

/** Whether the pins are in the new room; otherwise the session says what to do. */
function relocateAfterRemoval(context: SessionContext): Promise<boolean> {
  const { pairing } = context;
  pairing.relocation ??= relocate(context).catch(() => fail(context, REMOVED));
  return pairing.relocation;
}

/** There will be no connection until the window opens anew. */
export function stayAway(context: SessionContext, sentence: string): void {
  context.show({ status: "error" });
  showTrouble(context, "connection", sentence);
}

function fail(context: SessionContext, sentence: string): false {
  stayAway(context, sentence);
  context.show({ pairingError: sentence, deviceRemovalError: sentence });
  return false;
}

async function relocate(context: SessionContext): Promise<boolean> {
  const { environment, window, view, pairing } = context;
  const { relocation, storage, sandbox, clock } = environment;
  const { deviceId, clientId, boardId, code } = window;
  if (sandbox) {
    const isRequired = await sandbox.isPairingRequired().catch(() => null);
    if (isRequired === null) return fail(context, UNCHECKED);
    if (isRequired) {
      context.show({ sandboxPairingRequired: true });
      return fail(context, PAIR_AGAIN);
    }
  }
  if (!relocation || !(await relocation.awaitRoomRelocationCleanup(storage, code)))
    return fail(context, REMOVED);

  changeDevices(
    context,
    revokeDevices(context.devices, keepOnlyLocalMember(view.group, deviceId).removedDeviceIds),
  );
  const hasMoved = await moveInPause(context, ({ document, deletedPinIds }) => {
    let standaloneCode = code;
    while (standaloneCode === code) standaloneCode = createRoomCode();
    return relocation.relocateToStandaloneRoom(storage, {
      previousCode: code,
      standaloneCode,
      clientId,
      deviceId,
      relatedClientIds: [boardId],
      sourceGroupId: view.group.groupId,
      group: createLocalPairingGroup(deviceId, pairing.deviceName, "desktop", clock.now()),
      document,
      deletedPinIds,
      history: context.view.autoDeletedNotes,
    });
  });
  if (!hasMoved) return fail(context, REMOVED);
  context.show({ selfRemoved: true });
  return true;
}

/** In either window: this one doesn't always hear at once of what is written in the other. */
function timeSinceWritten(context: SessionContext): number {
  const { documents, environment } = context;
  const other = readDocumentJournal(environment.storage, otherJournalKey(context));
  const notes = [documents.document, ...(other ? [journalDocument(other)] : [])].flatMap(listNotes);
  const now = environment.clock.now();
  const ages = notes.map(({ updatedAt }) => now - updatedAt);
  return Math.min(...ages.filter((age) => age >= 0));
}

/**
 * Moves as soon as nobody writes, in either window: both are loaded anew, which takes no letters for a moment. A try fails when
 * something is written meanwhile, and then doesn't count.
 */
async function moveInPause(
  context: SessionContext,
  tryToMove: (documents: DocumentState) => Promise<boolean>,
): Promise<boolean> {
  const { clock, storage, isComposing } = context.environment;
  const readBoard = () => readStorageKey(storage, otherJournalKey(context));
  const wait = (time: number) => new Promise<void>((resolve) => void clock.after(time, resolve));
  for (let failures = 0; failures < TRIES; ) {
    const { documents } = context;
    const board = readBoard();
    const pause = isComposing() ? WRITING_PAUSE_MS : WRITING_PAUSE_MS - timeSinceWritten(context);
    if (pause > 0) await wait(pause);
    else if (await tryToMove(documents)) return true;
    else if (context.documents.document === documents.document && readBoard() === board) failures++;
    else await wait(WRITING_PAUSE_MS);
  }
  return false;
}

/** Whether the relay has this desktop in another room, to which the window is on its way now. */
export function followRoom(context: SessionContext, { code, group }: RoomSnapshot): boolean {
  const { window, environment } = context;
  if (code === window.code) return false;
  if (context.isClosing) {
    // What waits here belongs to the former room. The next start moves it.
    context.connection?.drop(true);
    return true;
  }
  if (!environment.relocation) return false;
  context.isMoving = true;
  context.show({ status: "connecting", pairingError: null });
  if (window.isBoard)
    awaitPrimaryMove(context, () => {
      context.isMoving = false;
      context.connection?.drop(false, 1000, "Primary room relocation did not commit");
    });
  else {
    storeGroup(context, group);
    void moveToRoom(context, code);
  }
  return true;
}

/** The page of the pin board is loaded anew as soon as the main window has moved. */
function awaitPrimaryMove({ environment, window }: SessionContext, hasStayed: () => void): void {
  environment.clock.after(PRIMARY_MOVES_WITHIN_MS, () => {
    if (readStorageKey(environment.storage, PAIRING_CODE_KEY) === window.code) hasStayed();
  });
}

async function moveToRoom(context: SessionContext, canonicalCode: string): Promise<void> {
  const { environment, window, documents, view } = context;
  const { storage, relocation } = environment;
  const { code: previousCode, clientId, deviceId, boardId } = window;
  // What this was made from means nothing in the other room.
  if (documents.outbox) {
    const { document } = documents;
    context.documents = { ...documents, outbox: { baseDocument: null, document, unknownBase: true } };
    recordDocuments(context, documents);
  }
  const hasMoved =
    (await relocation!.awaitRoomRelocationCleanup(storage, previousCode)) &&
    (await moveInPause(context, () =>
      relocation!.relocateDesktopRoom(storage, {
        previousCode,
        canonicalCode,
        clientId,
        deviceId,
        relatedClientIds: [boardId],
        group: view.group,
        history: view.autoDeletedNotes,
      }),
    ));
  if (hasMoved) {
    context.connection?.drop(true, 1000, "Canonical group restored");
    environment.reopen();
    return;
  }
  context.isMoving = false;
  context.connection?.drop(true, 4000, "Restored pairing could not be saved");
  stayAway(context, NOT_SAVED);
  context.show({ pairingError: NOT_SAVED });
}

/** In the room where it belongs, a window tidies up after an earlier move. */
export async function finishEarlierMove(context: SessionContext): Promise<void> {
  const { environment, window, view, pairing } = context;
  const { relocation, storage } = environment;
  if (!relocation || window.isBoard || pairing.isTidying) return;
  if (view.group.members.some(({ deviceKind }) => deviceKind === "mobile"))
    relocation.clearStandaloneRoomMarker(storage, window.code, window.deviceId, view.group);
  pairing.isTidying = true;
  const outcome = await relocation.runRoomRelocationCleanupStep(storage, window.code);
  pairing.isTidying = false;
  if (outcome !== "reconciled") return;
  context.isMoving = true;
  environment.reopen();
}
