import {
  recordSyncWireDiagnostic,
  startSyncTiming,
  syncWirePacketKind,
  timeStage,
} from "../../syncTiming.js";
import { OrderedPipeline } from "../../values/orderedPipeline.js";
import { SerialQueue } from "../../values/serialQueue.js";
import { asError, secureError } from "../errors.js";
import { assertJsonValue } from "../jsonValue.js";
import { isSecurePeerReadyControl, type SecurePeerReadyControl } from "../records/controls.js";
import type {
  SecureJsonSession,
  SecureSessionMessage,
  SecureSessionResult,
} from "../records/secureSession.js";
import { decodeUtf8, encodeUtf8 } from "../strictText.js";
import { bufferAcceptedGroupSocket } from "../wire/groupSocketBuffer.js";
import {
  closeEventOf,
  closeRawSocket,
  type RawCloseEvent,
  type RawSocket,
  toBytes,
} from "../wire/rawSocket.js";
import { decodeSecureWireEnvelope, sendSealedRecords } from "../wire/wireEnvelope.js";
import { connectManualPairing } from "./modes/manualPairing.js";
import { connectPairing } from "./modes/pairing.js";
import { connectPeer } from "./modes/peer.js";
import { connectReconnect } from "./modes/reconnect.js";
import { discardConnection, handshakeTimeoutOf } from "./routes.js";
import { SecureSocketEventTarget } from "./socketEvents.js";
import type {
  ConnectingSocket,
  EstablishedSecureConnection,
  SecureClientSocketOptions,
  SecureTransportKind,
} from "./types.js";

export const SECURE_SOCKET_CONNECTING = 0;
export const SECURE_SOCKET_OPEN = 1;
export const SECURE_SOCKET_CLOSING = 2;
export const SECURE_SOCKET_CLOSED = 3;

/** Far below what a session refuses. */
const MAX_RECORDS_OPENING = 8;

const PEER_READY: SecurePeerReadyControl = { type: "secure.peer-ready", protocol: 2 };

/** Numbers the messages of this process for the wire diagnostics, while somebody measures. */
let nextWireTrace = 0;

/**
 * The client end of the secure transport with the face of a WebSocket. It connects on its own, by whatever
 * route proves itself first, and then carries JSON texts. It does not reconnect: callers make a new one.
 */
export class SecureClientSocket extends SecureSocketEventTarget {
  private state = SECURE_SOCKET_CONNECTING;
  private selectedTransport: SecureTransportKind = "cloud";
  private readonly cancellation = new AbortController();
  private connection: EstablishedSecureConnection | null = null;
  private hasOpened = false;
  /** Set once this end has given up: what still arrives is for nobody. */
  private hasGivenUp = false;
  private readyTimer: ReturnType<typeof setTimeout> | undefined;
  private readonly sending = new SerialQueue();
  private readonly reading = new SerialQueue();
  /** Each message is opened on the way through another thread, and the next ones don't wait for its return. */
  private readonly opening = new OrderedPipeline(MAX_RECORDS_OPENING);
  private readonly receiving = new SerialQueue();

  constructor(private readonly options: SecureClientSocketOptions) {
    super();
    const { acceptedPeerSocket, target } = options;
    if (acceptedPeerSocket && target.mode !== "peer") throw new Error("Invalid accepted peer transport.");
    const acceptedSocket = acceptedPeerSocket ? bufferAcceptedGroupSocket(acceptedPeerSocket) : null;
    if (acceptedSocket)
      this.addEventListener("close", () => closeRawSocket(acceptedSocket, 1000, "Secure peer closed"));
    this.connect(acceptedSocket).catch((error) => this.fail(error));
  }

  get readyState(): number {
    return this.state;
  }

  /** The kind of route that won; meaningful once the socket is open. */
  get transport(): SecureTransportKind {
    return this.selectedTransport;
  }

  /**
   * Queues one JSON text, which arrives as it is. Throws when the socket isn't open or the text isn't JSON. Whoever has
   * written it with `JSON.stringify` gives the `written` value along: reading a long text takes longer than sealing it.
   */
  send(text: string, written?: unknown): void {
    const { connection } = this;
    if (this.state !== SECURE_SOCKET_OPEN || !connection) throw secureError("secure_socket_not_open");
    let value = written;
    try {
      if (written === undefined) value = JSON.parse(text);
    } catch {
      throw new TypeError("Secure application messages must be valid JSON.");
    }
    const json = encodeUtf8(text);
    let trace: number | undefined;
    const packet = () => ({ packet: syncWirePacketKind(value), bytes: json.length, trace });
    recordSyncWireDiagnostic("wire.queued", () => {
      trace = ++nextWireTrace;
      return packet();
    });
    const { session, raw, routeId } = connection;
    const seal = async () => {
      // A number like 1e999 is valid text, but the other end would read infinity.
      if (written === undefined) assertJsonValue(value);
      return session.sealApplicationText(json);
    };
    // At once, while earlier messages are still being sealed: a letter behind pieces of a file doesn't wait for them.
    const sealing = timeStage("secure.sealApplication", seal);
    sealing.catch(() => {}); // looked at when its turn comes
    const stopWaiting = startSyncTiming("secure.sendQueueWait");
    this.sending
      .run(async () => {
        stopWaiting?.();
        const records = await sealing;
        // Behind a message that couldn't be sealed, the other end could open nothing.
        if (this.state !== SECURE_SOCKET_OPEN) throw secureError("secure_socket_not_open");
        recordSyncWireDiagnostic("wire.sent", () => ({ ...packet(), records: records.length }));
        timeStage("secure.rawSend", () => sendSealedRecords(raw, routeId, records));
      })
      // After the first failure, or a close, the messages behind it fail as well; once is enough to tell.
      .catch((error) => (this.state === SECURE_SOCKET_OPEN ? this.fail(error) : undefined));
  }

  /** Resolves once every message sent so far was handed to the raw socket; never fails. */
  flush(): Promise<void> {
    return this.sending.settled();
  }

  close(code = 1000, reason = ""): void {
    if (this.state >= SECURE_SOCKET_CLOSING) return;
    this.giveUp();
    if (this.connection) closeRawSocket(this.connection.raw, code, reason);
    else this.end(code, reason, true);
  }

  private async connect(acceptedSocket: RawSocket | null): Promise<void> {
    const status = await this.options.native.status();
    if (!status.available || !status.fingerprintBase64) throw secureError("native_crypto_unavailable");
    const connecting: ConnectingSocket = {
      options: this.options,
      acceptedSocket,
      cancellation: this.cancellation.signal,
      isConnecting: () => this.state === SECURE_SOCKET_CONNECTING,
      selectTransport: (kind) => {
        this.selectedTransport = kind;
      },
    };
    const connection = await establish(connecting, status.fingerprintBase64);
    if (this.state === SECURE_SOCKET_CONNECTING) await this.adopt(connection);
    else await discardConnection(connection);
  }

  private async adopt(connection: EstablishedSecureConnection): Promise<void> {
    const { raw, routeId, session, profile, readyRecords } = connection;
    this.connection = connection;
    if (readyRecords) {
      const giveUp = () => this.fail(secureError("secure_peer_ready_timeout"));
      this.readyTimer = setTimeout(giveUp, handshakeTimeoutOf(this.options));
    }
    this.listen(connection);
    if (readyRecords) {
      sendSealedRecords(raw, routeId, readyRecords);
      return; // It opens when the peer says that it listens.
    }
    if (this.options.target.mode === "peer")
      sendSealedRecords(raw, routeId, await session.sealControl(PEER_READY));
    if (profile) await this.options.saveProfile?.(profile);
    this.open();
  }

  private open(): void {
    if (this.state !== SECURE_SOCKET_CONNECTING) return;
    this.state = SECURE_SOCKET_OPEN;
    this.hasOpened = true;
    this.emit("open", Object.freeze({}));
  }

  private listen({ raw, routeId, session }: EstablishedSecureConnection): void {
    const inTurn = (step: () => Promise<void> | void) => {
      this.receiving
        .run(step)
        // A record that was being opened when this end hung up fails, which is no news to anybody.
        .catch((error) => (this.hasGivenUp ? undefined : this.fail(error)));
    };
    const onClose = ({ code = 1006, reason = "", wasClean = false }: RawCloseEvent) => {
      if (this.state < SECURE_SOCKET_CLOSING) this.state = SECURE_SOCKET_CLOSING;
      // In turn: the last messages before a close often say why it came.
      inTurn(() => this.end(code, reason, wasClean === true));
    };
    raw.addEventListener("message", ({ data }) => {
      const stopWaiting = startSyncTiming("secure.receiveQueueWait");
      const open = async (bytes: Uint8Array) => {
        stopWaiting?.();
        return this.hasGivenUp ? null : openRecord(bytes, routeId, session);
      };
      const opened = this.reading
        .run(() => toBytes(data))
        .then((bytes) => this.opening.run(() => open(bytes)));
      opened.catch(() => {}); // looked at when its turn comes
      inTurn(async () => {
        const result = await opened;
        if (result?.status === "complete" && !this.hasGivenUp) this.deliver(result.message);
      });
    });
    raw.addEventListener("error", () =>
      this.emitSafely("error", { error: secureError("secure_socket_error") }),
    );
    // Between the handshake and here nobody has listened.
    const closed = closeEventOf(raw);
    if (closed) onClose(closed);
    else raw.addEventListener("close", onClose);
  }

  private deliver(message: SecureSessionMessage): void {
    if (message.kind === "attachment") throw secureError("unexpected_attachment_record");
    const { kind, value, bytes } = message;
    if (kind === "control") {
      if (this.readyTimer === undefined || this.hasOpened) return;
      if (!isSecurePeerReadyControl(value)) throw secureError("invalid_secure_peer_ready");
      clearTimeout(this.readyTimer);
      this.open();
      return;
    }
    if (this.options.target.mode === "peer" && !this.hasOpened) {
      // The line broke while the peer's first records were being opened: there is nobody to tell.
      if (this.state === SECURE_SOCKET_CLOSING) return;
      throw secureError("secure_peer_not_ready");
    }
    recordSyncWireDiagnostic("wire.received", () => ({
      packet: syncWirePacketKind(value),
      bytes: bytes.length,
    }));
    this.emit("message", {
      get data() {
        return decodeUtf8(bytes);
      },
      value,
    });
  }

  /** The one way in which a socket ends because something went wrong. */
  private fail(error: unknown): void {
    if (this.state === SECURE_SOCKET_CLOSED) return;
    this.cancellation.abort();
    this.emitSafely("error", { error: asError(error) });
    this.giveUp();
    if (this.connection) closeRawSocket(this.connection.raw, 4403, "Secure transport failed");
    else this.end(4403, "Secure transport failed", false);
  }

  private giveUp(): void {
    if (this.state < SECURE_SOCKET_CLOSING) this.state = SECURE_SOCKET_CLOSING;
    this.hasGivenUp = true;
    this.cancellation.abort();
    this.closeSession();
  }

  private end(code: number, reason: string, wasClean: boolean): void {
    if (this.state === SECURE_SOCKET_CLOSED) return;
    this.state = SECURE_SOCKET_CLOSED;
    clearTimeout(this.readyTimer);
    this.closeSession();
    this.emitSafely("close", { code, reason, wasClean });
  }

  private closeSession(): void {
    this.connection?.session.close().catch(() => {});
  }
}

async function openRecord(
  bytes: Uint8Array,
  routeId: string,
  session: SecureJsonSession,
): Promise<SecureSessionResult> {
  const envelope = decodeSecureWireEnvelope(bytes);
  if (envelope?.kind !== "sealed" || envelope.routeId !== routeId) throw secureError("invalid_secure_record");
  return timeStage("secure.openRecord", () => session.open(envelope.payload));
}

function establish(socket: ConnectingSocket, fingerprint: string): Promise<EstablishedSecureConnection> {
  switch (socket.options.target.mode) {
    case "pairing":
      return connectPairing(socket, fingerprint);
    case "manual-pairing":
      return connectManualPairing(socket, fingerprint);
    case "peer":
      return connectPeer(socket, fingerprint);
    default:
      return connectReconnect(socket);
  }
}
