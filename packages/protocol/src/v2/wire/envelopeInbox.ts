import { type SecureErrorCode, secureError } from "../errors.js";
import { VANTOREL_CLOUD_RELAY_HEARTBEAT_RESPONSE } from "../protocolNames.js";
import { type RawSocket, type RawSocketEvents, viewBytes } from "./rawSocket.js";
import { decodeSecureWireEnvelope, type SecureWireEnvelope } from "./wireEnvelope.js";

/** The envelopes that arrive on a socket, for one reader who takes them one after another. */
export interface EnvelopeInbox {
  /** Whether anything has arrived, were it nonsense. */
  readonly hasReceived: boolean;
  /** The next envelope; with a time-out it fails after that many milliseconds, and may be asked again. */
  next(timeoutMs?: number): Promise<SecureWireEnvelope>;
  dispose(): void;
}

export interface EnvelopeInboxRules {
  /** Envelopes that may wait unread. */
  readonly maxWaiting: number;
  /** With so many the other end has to wait, where the socket knows how; the reader may take its time then. */
  readonly pauseAt?: number;
  /** What each failure is called. A text counts as invalid unless it has a code of its own. */
  readonly codes: {
    readonly closed: SecureErrorCode;
    readonly invalid: SecureErrorCode;
    readonly text?: SecureErrorCode;
    readonly timeout: SecureErrorCode;
    readonly busy: SecureErrorCode;
  };
}

interface Reader {
  readonly take: (envelope: SecureWireEnvelope) => void;
  readonly fail: (error: Error) => void;
}

/** Listens from now on. After a message that is no envelope, or one too many, it has failed for good. */
export function createEnvelopeInbox(
  socket: RawSocket,
  { maxWaiting, pauseAt = Number.POSITIVE_INFINITY, codes }: EnvelopeInboxRules,
): EnvelopeInbox {
  const waiting: SecureWireEnvelope[] = [];
  let hasReceived = false;
  let reader: Reader | null = null;
  let failure: Error | null = null;
  let isPaused = false;

  function setPaused(pause: boolean): void {
    if (pause === isPaused) return;
    isPaused = pause;
    if (pause) socket.pause?.();
    else socket.resume?.();
  }

  function fail(code: SecureErrorCode): void {
    failure ??= secureError(code);
    reader?.fail(failure);
  }

  function refuse(code: SecureErrorCode): void {
    waiting.length = 0;
    setPaused(false);
    fail(code);
  }

  const onMessage = ({ data }: RawSocketEvents["message"]) => {
    if (failure || data === VANTOREL_CLOUD_RELAY_HEARTBEAT_RESPONSE) return;
    hasReceived = true;
    const bytes = viewBytes(data);
    const envelope = bytes && decodeSecureWireEnvelope(bytes);
    if (!bytes) refuse(codes.text ?? codes.invalid);
    else if (!envelope || waiting.length === maxWaiting) refuse(codes.invalid);
    else if (reader) reader.take(envelope);
    else if (waiting.push(envelope) >= pauseAt) setPaused(true);
  };
  // What came before the close still counts: the last message says why the other end hung up.
  const onClose = () => fail(codes.closed);

  socket.addEventListener("message", onMessage);
  socket.addEventListener("close", onClose);
  socket.addEventListener("error", onClose);

  return {
    get hasReceived() {
      return hasReceived;
    },
    async next(timeoutMs) {
      const envelope = waiting.shift();
      if (waiting.length <= pauseAt / 2) setPaused(false);
      if (envelope) return envelope;
      if (failure) throw failure;
      if (reader) throw secureError(codes.busy);
      return new Promise((resolve, reject) => {
        const end = () => {
          clearTimeout(timer);
          reader = null;
        };
        const failWith = (error: Error) => {
          end();
          reject(error);
        };
        const timer =
          timeoutMs === undefined
            ? undefined
            : setTimeout(() => failWith(secureError(codes.timeout)), timeoutMs);
        reader = {
          take: (next) => {
            end();
            resolve(next);
          },
          fail: failWith,
        };
      });
    },
    dispose() {
      refuse(codes.closed);
      socket.removeEventListener("message", onMessage);
      socket.removeEventListener("close", onClose);
      socket.removeEventListener("error", onClose);
    },
  };
}
