/*
 * Carries the traffic of one proven computer, from handover until its socket ends. The connection
 * object goes to the options' callback, the sealed greeting goes out, and a loop then reads the
 * route's inbox and passes opened messages to the handlers. Outgoing values pass through one
 * serial queue, which is held back until the computer's first application message has been opened.
 * The loop has no normal way out: it stops by throwing, and the cleanup then releases waiting
 * sends and tells the close handlers.
 */
import { SerialQueue } from "../../values/serialQueue.js";
import { secureError } from "../errors.js";
import type { SecureControlMessage } from "../records/controls.js";
import type { SecureJsonSession } from "../records/secureSession.js";
import { addHandler } from "../transport/peerConnection.js";
import type { SecureReconnectProfile } from "../transport/reconnectProfile.js";
import { RAW_SOCKET_OPEN } from "../wire/rawSocket.js";
import { sendSealedRecords } from "../wire/wireEnvelope.js";
import type { ListenerRoute, ListenerState } from "./state.js";
import type { ListenerPeerConnection } from "./types.js";

const MAX_QUEUED_SENDS = 256;

/** A computer that has proved who it is. */
export interface ProvenPeer {
  readonly routeId: string;
  readonly session: SecureJsonSession;
  /** This desktop's half. */
  readonly profile: SecureReconnectProfile;
  /** What the computer waits for. */
  readonly greeting: SecureControlMessage;
  readonly freshPairing: boolean;
  readonly manualPairing: boolean;
}

/** Hands the computer over and carries its messages until the connection ends; fails with what has ended it. */
export async function runConnection(
  { options }: ListenerState,
  route: ListenerRoute,
  { routeId, session, profile, greeting, freshPairing, manualPairing }: ProvenPeer,
): Promise<void> {
  const { socket, inbox, transport } = route;
  const messageHandlers = new Set<(value: unknown) => void | Promise<void>>();
  const closeHandlers = new Set<() => void>();
  const sending = new SerialQueue();
  let queuedSends = 0;
  let hasEnded = false;
  let peerHasSpoken = () => {};
  // A gate for all sending. It opens at the first application message, or at the end of the
  // connection so that no send waits for good.
  const spoken = new Promise<void>((resolve) => {
    peerHasSpoken = resolve;
  });

  async function sendInTurn(value: unknown): Promise<void> {
    try {
      await spoken;
      // Needed after the wait, because the gate also opens when the connection has ended.
      if (hasEnded) throw secureError("secure_listener_closed");
      for (const record of await session.sealApplication(value)) {
        await socket.drain();
        sendSealedRecords(socket, routeId, [record]);
      }
    } finally {
      // Gives the place back after failure too; otherwise 256 failed sends would block the
      // connection.
      queuedSends--;
    }
  }

  const connection = Object.freeze<ListenerPeerConnection>({
    localDeviceId: profile.localDeviceId,
    remoteDeviceId: profile.remoteDeviceId,
    remoteFingerprintBase64: profile.remoteFingerprintBase64,
    profile,
    freshPairing,
    manualPairing,
    transport,
    get isOpen() {
      return !hasEnded && socket.readyState === RAW_SOCKET_OPEN;
    },
    send(value) {
      // The count includes the send in progress: with 256 unsettled, the next is refused until one
      // settles. An ended connection gives the same error.
      if (hasEnded || queuedSends === MAX_QUEUED_SENDS) {
        const refusal = Promise.reject(secureError("secure_listener_send_limit"));
        // Keeps a caller who ignores the result from causing an unhandled rejection; the returned
        // promise still rejects.
        refusal.catch(() => {});
        return refusal;
      }
      queuedSends++;
      return sending.run(() => sendInTurn(value));
    },
    flush: () => sending.settled(),
    onMessage: (handler) => addHandler(messageHandlers, handler),
    onClose: (handler) => addHandler(closeHandlers, handler),
    close: () => socket.close(),
  });

  // Set before the callback, because retiring and removing a peer find a route by its connection.
  route.connection = connection;
  try {
    // Handlers added during this call miss nothing, since the inbox is read only afterwards.
    options.onConnection(connection);
    sendSealedRecords(socket, routeId, await session.sealControl(greeting));
    for (;;) {
      const envelope = await inbox.next();
      if (envelope.kind !== "sealed" || envelope.routeId !== routeId)
        throw secureError("invalid_secure_listener_application");
      const result = await session.open(envelope.payload);
      if (result.status === "incomplete") continue;
      const { message } = result;
      if (message.kind !== "application") throw secureError("invalid_secure_listener_application");
      peerHasSpoken();
      // The next envelope waits until each handler is done, and a handler that fails ends the
      // connection. The copy keeps handlers added meanwhile out of this round.
      for (const handler of [...messageHandlers]) await handler(message.value);
    }
  } finally {
    // Must come before the gate opens, or waiting sends would go on to seal their values.
    hasEnded = true;
    // Whatever still waits to be sent finds the connection ended.
    peerHasSpoken();
    for (const handler of [...closeHandlers]) {
      try {
        handler();
      } catch {
        // The others want to know as well.
      }
    }
  }
}
