/*
 * Builds the context on which a window's operations work, from what its storage holds, without
 * connecting. The window's identity comes first, since its code and ids select what is read
 * afterwards: group, journals, history and devices. The first view is made from the same values,
 * so the screens have something to show at once. What needs a connection starts as null or as a
 * function that does nothing, until the session or its connection puts something in its place.
 */
import { createRoomCode } from "@vantorel/protocol";
import { finishSandboxDocumentImport } from "../../relocation/sandboxImport.js";
import { readDocumentJournal, removeDocumentJournal } from "../../storage/journalRecord.js";
import { loadDocumentJournal } from "../../storage/loadDocumentJournal.js";
import {
  createLocalPairingGroup,
  readPairingGroup,
  upsertPairingGroupMember,
} from "../../storage/pairingGroupStore.js";
import { documentJournalKey, pairingGroupKey } from "../../storage/storageKeys.js";
import { NO_DEVICE_RECORDS, readDeviceRecords } from "../devices/deviceRecords.js";
import { createPairingState } from "../devices/pairingState.js";
import { openDocument } from "../document/documentState.js";
import { readHistoryCommands, readRelayHistory } from "../history/historyCommands.js";
import { listHistory, openHistory } from "../history/historyState.js";
import { NO_PLAYBACK } from "../playback/remotePlayback.js";
import { ownerOf } from "./changes.js";
import type { SessionContext } from "./context.js";
import type { SyncSessionOptions } from "./desktopSyncSession.js";
import { getDeviceName, withConnectedDevices } from "./devices.js";
import type { SessionEnvironment } from "./environment.js";
import { RETRY_DELAY_MS } from "./refusals.js";
import { resolveWindowIdentity } from "./windowIdentity.js";

/** What the window's storage holds. */
export function createContext(options: SyncSessionOptions, environment: SessionEnvironment): SessionContext {
  const { storage, clock } = environment;
  // One reading of the clock serves the group, the document and the member entry, so they agree on
  // the time.
  const now = clock.now();
  const window = resolveWindowIdentity(storage, options);
  const { code, clientId, deviceId, isBoard } = window;
  // Has to come before the journal and the history are read from the same storage, or the window
  // would start without what the import brings.
  finishSandboxDocumentImport(storage, { code, clientId, owner: ownerOf(isBoard) });
  // The board gets no options here, so a device name given in them doesn't become the board's.
  const deviceName = getDeviceName(isBoard ? {} : options);
  const group = readPairingGroup(
    storage,
    pairingGroupKey(code),
    createLocalPairingGroup(deviceId, deviceName, "desktop", now),
  );
  // A window's own journal goes by its client id. The board also reads the main window's, which
  // lies under the device id; the main window passes null there.
  const journal = loadDocumentJournal(storage, code, clientId);
  const documents = openDocument(
    {
      role: isBoard ? "auxiliary" : "primary",
      journal,
      primaryJournal: isBoard ? readDocumentJournal(storage, documentJournalKey(code, deviceId)) : null,
      groupId: group.groupId,
    },
    now,
  );
  // The main window has taken over what the board had left. One that can't be read yet is still the main window's to read.
  if (isBoard && journal && !documents.outbox)
    removeDocumentJournal(storage, documentJournalKey(code, clientId));
  // The order matters: this window's own commands first, then the other window's. For the board
  // that is ownerOf(true) and then ownerOf(false), for the main window the reverse.
  const history = openHistory(
    readHistoryCommands(storage, code, ownerOf(isBoard)),
    readHistoryCommands(storage, code, ownerOf(!isBoard)),
    readRelayHistory(storage, code),
  );
  const { document } = documents;
  const { autoClearDeadline } = document;
  // The board starts without device records, and so with none of the removals that the main window
  // may still have pending.
  const devices = isBoard ? NO_DEVICE_RECORDS : readDeviceRecords(storage, code);
  const context: SessionContext = {
    environment,
    window,
    options,
    documents,
    history,
    devices,
    pairing: createPairingState(deviceName),
    presentation: { deadline: autoClearDeadline, localDeadline: autoClearDeadline },
    playback: NO_PLAYBACK,
    identity: null,
    profile: null,
    connection: null,
    // Does nothing yet, but has to be callable: going offline and stopping both call it without
    // asking whether a socket was ever opened.
    releaseAttachments() {},
    retryDelayMs: RETRY_DELAY_MS,
    followed: null,
    isClosing: false,
    isDisplaced: false,
    channel: null,
    isAnnouncing: false,
    isNew: true,
    hasChosenColor: false,
    isMoving: false,
    // Stays without effect until createSyncSession puts the real one here.
    reconnect() {},
    troubles: {},
    forgetMessage() {},
    endPause() {},
    view: {
      clientId,
      deviceId,
      assetToken: null,
      code,
      pairingInviteCode: createRoomCode(),
      pairingInviteReady: false,
      pairingInviteError: null,
      pairingUrl: "",
      document,
      renamedNotes: documents.renamedNotes,
      keptTexts: documents.keptTexts,
      autoClearPresentationDeadline: autoClearDeadline,
      autoDeletedNotes: listHistory(history),
      isWriting: false,
      isBehind: false,
      peers: [],
      status: "connecting",
      error: null,
      pairingError: null,
      deviceRemovalError: null,
      sandboxPairingRequired: false,
      publicRelayUrl: "ws://127.0.0.1:8787/sync",
      relayInfoReady: false,
      connectedDevices: [],
      pendingDeviceRemovalIds: devices.removals,
      group: upsertPairingGroupMember(group, deviceId, deviceName, "desktop", now),
      primaryJournalArrivalRevision: 0,
      deviceRemovalRevision: 0,
      selfRemoved: false,
      manualPairingRequest: null,
      manualPairingWaiting: null,
      groupJoining: false,
    },
    // Merges the change and tells nobody, as there are no listeners yet. createSyncSession
    // replaces it with one that compares and notifies.
    show(change) {
      context.view = { ...context.view, ...change };
    },
  };
  // A second step, because withConnectedDevices takes the context, which must exist first. Until
  // then the list of connected devices in the view is a mere placeholder.
  context.view = { ...context.view, ...withConnectedDevices(context, { peers: [] }) };
  return context;
}
