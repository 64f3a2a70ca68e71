import { runSyncConnection } from "../connection/syncConnection.js";
import { awaitPrimary } from "../document/otherWindow.js";
import { loseConnection } from "../document/receiveDocument.js";
import { changeDocuments } from "./changes.js";
import { type SessionContext, send } from "./context.js";
import { DEFAULT_DEVICE_NAME, leaveRoom } from "./devices.js";
import { receiveMessage } from "./receiveMessage.js";

const CANT_CONNECT = "Can’t sync securely. Restart Vantorel and try again.";
const UNAVAILABLE = "Sync is unavailable. Restart Vantorel and try again.";
/** By this name the relay knows the second window of a desktop. */
const PIN_BOARD_NAME = "Windows Pin Board";

/** Connects to the relay as soon as the main process has said how; returns what ends that. */
export function connect(context: SessionContext): () => void {
  let isStopped = false;
  let release = () => {};
  const { environment, window } = context;
  context.show({ status: "connecting" });
  Promise.all([environment.loadIdentity(), environment.loadProfile(window.code)]).then(
    ([identity, profile]) => {
      if (isStopped) return;
      Object.assign(context, { identity, profile });
      if (window.isBoard) release = environment.speakAsBoard(true, () => run(context));
      else run(context);
    },
    () => {
      if (isStopped) return;
      context.show({ status: "error", error: CANT_CONNECT, pairingError: CANT_CONNECT });
      changeDocuments(context, awaitPrimary(context.documents));
    },
  );
  return () => {
    isStopped = true;
    context.connection?.stop();
    context.connection = null;
    release();
  };
}

function run(context: SessionContext): void {
  const { environment, window, profile } = context;
  let releaseAttachments = () => {};
  let wasReady = false;
  context.connection = runSyncConnection(() => environment.openSocket(profile!), environment.clock, {
    connecting: () => context.show({ status: "connecting" }),
    unavailable() {
      context.show({ status: "error", error: CANT_CONNECT });
      changeDocuments(context, awaitPrimary(context.documents));
    },
    opened(socket) {
      context.show({ error: null, pairingError: null });
      releaseAttachments = environment.attachments.registerSecureAttachmentConnection(
        socket,
        window.code,
        window.clientId,
      );
      sayHello(context);
    },
    received: (message) => receiveMessage(context, message),
    failed: () => context.show({ status: "error", error: UNAVAILABLE }),
    closed(end) {
      releaseAttachments();
      wasReady = context.documents.isReady;
      context.show({ status: "disconnected", peers: [], assetToken: null });
      const documents = loseConnection(context.documents);
      changeDocuments(context, wasReady ? documents : awaitPrimary(documents));
      if (end === "removed") leaveRoom(context);
    },
  });
}

function sayHello(context: SessionContext): void {
  const { window, identity, options } = context;
  send(context, {
    type: "hello",
    deviceId: window.deviceId,
    deviceCredential: identity!.deviceCredential,
    clientRole: window.isBoard ? "auxiliary" : "primary",
    auxiliaryToken: identity!.auxiliaryToken,
    deviceKind: "desktop",
    deviceName: window.isBoard ? PIN_BOARD_NAME : (options.deviceName ?? DEFAULT_DEVICE_NAME),
  });
}
