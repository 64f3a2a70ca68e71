/*
 * Takes a window's session onto the relay and off it again. Once identity and profile have both
 * loaded, the connection starts, and its callbacks drive the rest: an opened socket registers the
 * attachments and says hello, messages are handed on, and a closed one goes through goOffline. The
 * context carries the state between these steps. Identity and profile have to be in it before the
 * connection starts, because the socket and the hello use them without a check.
 */
import { isBoundedIdentifier, MAX_REVOKED_DEVICE_IDS_PER_HELLO } from "@vantorel/protocol";
import { runSyncConnection } from "../connection/syncConnection.js";
import { PIN_BOARD_DEVICE_NAME } from "../devices/knownDevices.js";
import { awaitPrimary } from "../document/otherWindow.js";
import { loseConnection } from "../document/receiveDocument.js";
import { changeDocuments } from "./changes.js";
import { type SessionContext, send, willReconnect } from "./context.js";
import { withdrawInvitation } from "./invitation.js";
import { interruptJoin } from "./joining.js";
import { leaveGroup } from "./moving.js";
import { receiveMessage } from "./receiveMessage.js";
import { forgetRemoval } from "./removals.js";
import { interruptPreparation } from "./sandboxPairing.js";
import { showTrouble } from "./troubles.js";

const CANT_CONNECT = "Can’t sync securely. Restart Vantorel and try again.";
const UNAVAILABLE = "Sync is unavailable. Restart Vantorel and try again.";

/**
 * Connects to the relay as soon as the main process has said how, unless the window wants no connection; returns what
 * ends that.
 */
export function connect(context: SessionContext): () => void {
  const { environment, window, options } = context;
  // The loads below can't be called off. If the session is stopped while they run, this flag keeps
  // their late outcome from starting a connection.
  let isStopped = false;
  // Just an explicit false counts: with `enabled` left out, the window connects. Nothing is opened
  // here, so the returned function has nothing to end.
  if (options.enabled === false) {
    logReadiness(context);
    showTrouble(context, "connection", null);
    goOffline(context);
    return () => {};
  }

  context.show({ status: "connecting" });
  // Each load stores its own result, so one that succeeds is kept even if the other fails.
  const identity = environment.loadIdentity().then((loaded) => {
    context.identity = loaded;
  });
  const profile = environment.loadProfile(window.code).then((loaded) => {
    context.profile = loaded;
  });
  // Waits for both even when one fails early, so the log can tell them apart: on a first start, a
  // loaded identity and a rejected profile give identityError false and profileError true.
  void Promise.allSettled([identity, profile]).then((outcomes) => {
    if (isStopped) return;
    const hasFailed = outcomes.some(({ status }) => status === "rejected");
    logReadiness(context, hasFailed);
    if (hasFailed) {
      context.show({ status: "error", pairingError: CANT_CONNECT });
      showTrouble(context, "connection", CANT_CONNECT);
      changeDocuments(context, awaitPrimary(context.documents));
    } else run(context);
  });
  return () => {
    // While the loads are still running there is no connection to stop, and the flag alone has to
    // do. Later the flag no longer matters, and the connection is stopped and then forgotten.
    isStopped = true;
    context.connection?.stop();
    context.connection = null;
    context.releaseAttachments();
  };
}

/**
 * Logs yes or no for each part and not the values, since the identity holds the device's
 * credential and token.
 */
const logReadiness = ({ options, identity, profile }: SessionContext, hasFailed = false): void =>
  console.debug(
    `Vantorel local sync readiness ${JSON.stringify({
      enabled: options.enabled !== false,
      identity: identity !== null,
      profile: profile !== null,
      identityError: hasFailed && !identity,
      profileError: hasFailed && !profile,
    })}`,
  );

/** What others see and know of this window is gone with its connection; what it wrote waits for the next one. */
function goOffline(context: SessionContext): void {
  // Read before anything below changes the session: the choice at the end depends on how the
  // documents stood while the connection was there.
  const { isReady } = context.documents;
  context.releaseAttachments();
  stopPairing(context);
  context.show({ status: "disconnected", peers: [], assetToken: null });
  const documents = loseConnection(context.documents);
  // A board that was connected a moment ago will be again.
  changeDocuments(context, isReady && willReconnect(context) ? documents : awaitPrimary(documents));
}

/** Whatever was going on with other devices needs the connection. */
export function stopPairing(context: SessionContext): void {
  withdrawInvitation(context);
  forgetRemoval(context);
  interruptJoin(context);
  interruptPreparation(context);
}

/**
 * Expects a loaded profile, which connect ensures by coming here after both loads succeeded. Each
 * socket is opened with the profile taken here, while the hello reads the identity anew each time.
 */
function run(context: SessionContext): void {
  const { environment, window, profile } = context;
  context.connection = runSyncConnection(() => environment.openSocket(profile!), environment.clock, {
    connecting: () => context.show({ status: "connecting" }),
    unavailable() {
      context.show({ status: "error" });
      showTrouble(context, "connection", CANT_CONNECT);
      changeDocuments(context, awaitPrimary(context.documents));
    },
    opened(socket) {
      context.show({ pairingError: null });
      // The function kept here ends the transfers of this one socket. goOffline calls it when the
      // socket closes, before a later opening puts another in its place.
      context.releaseAttachments = environment.attachments.registerSecureAttachmentConnection(
        socket,
        window.code,
        window.clientId,
      );
      sayHello(context);
    },
    received: (message) => receiveMessage(context, message),
    // Also when the relay rejects the window's key: that a device was removed is told in other ways.
    failed() {
      context.show({ status: "error" });
      showTrouble(context, "connection", UNAVAILABLE);
    },
    closed(end) {
      goOffline(context);
      // goOffline has run by now, so leaving the group starts from a disconnected state. If the
      // removal is already recorded, the group isn't left a second time.
      if (end === "removed" && !context.pairing.isRemoved) leaveGroup(context);
      // The other window, which hasn't heard yet that this one is open.
      if (end === "replaced" && !context.isDisplaced && !context.isClosing) context.connection?.resume();
    },
  });
}

function sayHello(context: SessionContext): void {
  const { window, identity, pairing, devices } = context;
  // The board leaves out revokedDeviceIds altogether, as spreading false adds no field. For the
  // main window, malformed ids go before the list is cut, so they take up no places, and the cut
  // keeps the end of the list: with a limit of 3, a, b, c, d becomes b, c, d.
  send(context, {
    type: "hello",
    deviceId: window.deviceId,
    deviceCredential: identity!.deviceCredential,
    clientRole: window.isBoard ? "auxiliary" : "primary",
    auxiliaryToken: identity!.auxiliaryToken,
    deviceKind: "desktop",
    deviceName: window.isBoard ? PIN_BOARD_DEVICE_NAME : pairing.deviceName,
    sharesDocuments: true,
    ...(!window.isBoard && {
      revokedDeviceIds: devices.revoked.filter(isBoundedIdentifier).slice(-MAX_REVOKED_DEVICE_IDS_PER_HELLO),
    }),
  });
}
