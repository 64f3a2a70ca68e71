/*
 * Makes a window's session out of its context: the state to read, the listeners to tell, and the
 * operations bound to that context. Operations change the context and report through its show
 * function, which ignores what changes nothing, replaces the view and then calls the listeners.
 * Opening starts following the other window, watching the disk, loading the relay's details and
 * connecting, and returns what ends all of these. Between closing and opening, a reconnect does
 * nothing.
 */
import { replicateAttachments } from "./attachments.js";
import { connect, stopPairing } from "./connecting.js";
import type { SessionContext } from "./context.js";
import { createContext } from "./createContext.js";
import { finishSending } from "./delivery.js";
import type { SyncSessionOperations, SyncSessionOptions, SyncSessionState } from "./desktopSyncSession.js";
import { followDeviceName, renameDevice, withConnectedDevices } from "./devices.js";
import type { SessionEnvironment } from "./environment.js";
import { cancelManualPairing, decideManualPairing, joinGroup } from "./joining.js";
import { watchDisk } from "./journal.js";
import * as operations from "./operations.js";
import { followOtherWindow } from "./otherWindow.js";
import { stopPlayback } from "./playback.js";
import { loadRelayInfo } from "./relayInfo.js";
import { clearPairedDevices, removeDevice } from "./removals.js";
import { prepareSandboxPairing } from "./sandboxPairing.js";
import { clearError } from "./troubles.js";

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
  // Values are compared by identity, so setting isBehind to false when it is false already calls
  // no listener, while a new array with the same contents counts as a change.
  context.show = (changed) => {
    const { view } = context;
    // Comes before the comparison, so that what it adds to the change is compared and shown along
    // with the rest.
    const change = withConnectedDevices(context, changed);
    const isNew = Object.entries(change).some(
      ([name, value]) => view[name as keyof SyncSessionState] !== value,
    );
    if (!isNew) return;
    context.view = { ...view, ...change };
    // Runs after the view is replaced, so the attachments are matched against the new state. It is
    // enough that one of these names is in the change, even if another value is what differs.
    if ("assetToken" in change || "document" in change || "autoDeletedNotes" in change)
      replicateAttachments(context);
    // Goes through a copy: a listener that subscribes or unsubscribes meanwhile affects the next
    // round, not this one.
    for (const listener of [...listeners]) listener();
  };
  // Set from opening to closing; that it is undefined is how reconnect knows the session isn't
  // open.
  let disconnect: (() => void) | undefined;
  context.reconnect = () => {
    if (!disconnect) return;
    // The old connection ends before the new one starts, since both use the same fields of the
    // context.
    disconnect();
    disconnect = connect(context);
  };
  // Fixes the context as the first argument and keeps the types of the others, so the screens can
  // call an operation without knowing of the context.
  const bind =
    <Values extends unknown[], Result>(operation: (context: SessionContext, ...values: Values) => Result) =>
    (...values: Values) =>
      operation(context, ...values);

  return {
    operations: {
      setDocument: bind(operations.setDocument),
      finishSending: bind(finishSending),
      setEditing: bind(operations.setEditing),
      requestAutoDelete: bind(operations.requestAutoDelete),
      archiveDeletedNotes: bind(operations.archiveDeletedNotes),
      returnToHistory: bind(operations.returnToHistory),
      restoreAutoDeletedNote: bind(operations.restoreAutoDeletedNote),
      deleteAutoDeletedNote: bind(operations.deleteAutoDeletedNote),
      clearError: bind(clearError),
      renameDevice: bind(renameDevice),
      removeDevice: bind(removeDevice),
      clearPairedDevices: bind(clearPairedDevices),
      joinGroup: bind(joinGroup),
      decideManualPairing: bind(decideManualPairing),
      cancelManualPairing: bind(cancelManualPairing),
      prepareSandboxPairing: bind(prepareSandboxPairing),
    } satisfies SyncSessionOperations,
    getState: () => context.view,
    // Listeners form a set: the same function subscribed twice is called once per change, and the
    // first unsubscribing removes it.
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    setOptions(next) {
      // Left out and true both mean on. Going from undefined to true therefore keeps the
      // connection, while undefined to false reconnects, which here means going offline.
      const isSwitched = (context.options.enabled === false) !== (next.enabled === false);
      // Must be stored before the reconnect, because connect reads the options from the context.
      context.options = next;
      followDeviceName(context);
      if (isSwitched) context.reconnect();
    },
    open() {
      const stopFollowing = followOtherWindow(context);
      const stopWatching = watchDisk(context);
      const stopLoading = loadRelayInfo(context);
      // Comes last, so that the window already follows the other one and the disk when the
      // connection begins.
      disconnect = connect(context);
      return () => {
        // Ends the present connection, which may be a later one than open started, as reconnect
        // replaces this function. Cleared right after, so that a reconnect asked for during the
        // remaining steps opens nothing.
        disconnect?.();
        disconnect = undefined;
        stopPairing(context);
        stopFollowing();
        stopWatching();
        stopLoading();
        stopPlayback(context);
      };
    },
  };
}
