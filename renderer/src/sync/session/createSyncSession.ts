import { createRoomCode } from "@vantorel/protocol";
import { readDocumentJournal } from "../../storage/journalRecord.js";
import { loadDocumentJournal } from "../../storage/loadDocumentJournal.js";
import {
  createLocalPairingGroup,
  readPairingGroup,
  upsertPairingGroupMember,
} from "../../storage/pairingGroupStore.js";
import { documentJournalKey, pairingGroupKey } from "../../storage/storageKeys.js";
import { openDocument } from "../document/documentState.js";
import { readHistoryCommands } from "../history/historyCommands.js";
import { listHistory, openHistory } from "../history/historyState.js";
import { ownerOf } from "./changes.js";
import { connect } from "./connecting.js";
import type { SessionContext } from "./context.js";
import type { SyncSessionOperations, SyncSessionOptions, SyncSessionState } from "./desktopSyncSession.js";
import { DEFAULT_DEVICE_NAME } from "./devices.js";
import type { SessionEnvironment } from "./environment.js";
import * as operations from "./operations.js";
import { followOtherWindow } from "./otherWindow.js";
import { resolveWindowIdentity } from "./windowIdentity.js";

/** A window's session. What it shows is there at once; it connects and follows the other window while it is open. */
export interface SyncSession {
  readonly operations: SyncSessionOperations;
  /** The same object until something changes. */
  getState(): SyncSessionState;
  /** Called right after each change; returns what ends that. */
  subscribe(listener: () => void): () => void;
  /** The options that the window has now. Which room and which window it is can't change. */
  setOptions(options: SyncSessionOptions): void;
  /** Returns what closes it again. */
  open(): () => void;
}

export function createSyncSession(options: SyncSessionOptions, environment: SessionEnvironment): SyncSession {
  const context = createContext(options, environment);
  const listeners = new Set<() => void>();
  context.show = (change) => {
    const { view } = context;
    const isNew = Object.entries(change).some(
      ([name, value]) => view[name as keyof SyncSessionState] !== value,
    );
    if (!isNew) return;
    context.view = { ...view, ...change };
    for (const listener of [...listeners]) listener();
  };
  const bind =
    <Values extends unknown[], Result>(operation: (context: SessionContext, ...values: Values) => Result) =>
    (...values: Values) =>
      operation(context, ...values);

  return {
    operations: {
      setDocument: bind(operations.setDocument),
      setEditing: bind(operations.setEditing),
      requestAutoDelete: bind(operations.requestAutoDelete),
      archiveDeletedNote: bind(operations.archiveDeletedNote),
      restoreAutoDeletedNote: bind(operations.restoreAutoDeletedNote),
      deleteAutoDeletedNote: bind(operations.deleteAutoDeletedNote),
      clearError: bind(operations.clearError),
    } as SyncSessionOperations,
    getState: () => context.view,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    setOptions(next) {
      context.options = next;
    },
    open() {
      const stopFollowing = followOtherWindow(context);
      const disconnect = connect(context);
      return () => {
        disconnect();
        stopFollowing();
      };
    },
  };
}

/** What the window's storage holds. */
function createContext(options: SyncSessionOptions, environment: SessionEnvironment): SessionContext {
  const { storage, clock } = environment;
  const now = clock.now();
  const window = resolveWindowIdentity(storage, options);
  const { code, clientId, deviceId, boardId, isBoard } = window;
  const documents = openDocument(
    {
      role: isBoard ? "auxiliary" : "primary",
      journal: loadDocumentJournal(storage, code, clientId),
      primaryJournal: isBoard ? readDocumentJournal(storage, documentJournalKey(code, deviceId)) : null,
    },
    now,
  );
  const history = openHistory(
    readHistoryCommands(storage, code, ownerOf(isBoard)),
    readHistoryCommands(storage, code, ownerOf(!isBoard)),
  );
  const { document } = documents;
  const { autoClearDeadline } = document;
  const deviceName = isBoard ? DEFAULT_DEVICE_NAME : (options.deviceName ?? DEFAULT_DEVICE_NAME);
  const group = readPairingGroup(
    storage,
    pairingGroupKey(code),
    createLocalPairingGroup(deviceId, deviceName, "desktop", now),
  );
  void boardId;
  return {
    environment,
    window,
    options,
    documents,
    history,
    presentation: { deadline: autoClearDeadline, localDeadline: autoClearDeadline },
    identity: null,
    profile: null,
    connection: null,
    channel: null,
    isNew: true,
    view: {
      clientId,
      deviceId,
      assetToken: null,
      code,
      pairingInviteCode: createRoomCode(),
      pairingInviteReady: false,
      pairingUrl: "",
      document,
      autoClearPresentationDeadline: autoClearDeadline,
      autoDeletedNotes: listHistory(history, document),
      peers: [],
      status: "connecting",
      error: null,
      pairingError: null,
      deviceRemovalError: null,
      sandboxPairingRequired: false,
      publicRelayUrl: "ws://127.0.0.1:8787/sync",
      relayInfoReady: false,
      connectedDevices: [],
      pendingDeviceRemovalIds: [],
      group: upsertPairingGroupMember(group, deviceId, deviceName, "desktop", now),
      primaryJournalArrivalRevision: 0,
      deviceRemovalRevision: 0,
      selfRemoved: false,
      manualPairingRequest: null,
      manualPairingWaiting: null,
      groupJoining: false,
    },
    show() {},
  };
}
