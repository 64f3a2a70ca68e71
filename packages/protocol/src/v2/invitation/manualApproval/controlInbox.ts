import { VANTOREL_CLOUD_RELAY_HEARTBEAT_RESPONSE } from "../../transport/cloudHeartbeat.js";
import { type RawSocket, type RawSocketEvents, viewBytes } from "../../wire/rawSocket.js";
import { decodeSecureWireEnvelope } from "../../wire/wireEnvelope.js";
import type { SecureWireEnvelope } from "../../wire/wireEnvelopeTypes.js";

const MAX_WAITING_ENVELOPES = 256;

/** The envelopes that arrive on a socket while a six-digit pairing waits for its approval. */
export interface ManualControlInbox {
  /** The next envelope, or "manual_pairing_timeout" after that many milliseconds. One reader at a time. */
  next(timeoutMs: number): Promise<SecureWireEnvelope>;
  dispose(): void;
}

interface Reader {
  readonly take: (envelope: SecureWireEnvelope) => void;
  readonly fail: (error: Error) => void;
}

export function manualControlInbox(socket: RawSocket): ManualControlInbox {
  const waiting: SecureWireEnvelope[] = [];
  let reader: Reader | null = null;
  let failure: Error | null = null;

  function fail(): void {
    failure ??= new Error("manual_pairing_cancelled");
    reader?.fail(failure);
  }

  function refuse(): void {
    waiting.length = 0;
    fail();
  }

  const onMessage = ({ data }: RawSocketEvents["message"]) => {
    if (failure || data === VANTOREL_CLOUD_RELAY_HEARTBEAT_RESPONSE) return;
    const bytes = viewBytes(data);
    const envelope = bytes && decodeSecureWireEnvelope(bytes);
    if (!envelope || waiting.length === MAX_WAITING_ENVELOPES) refuse();
    else if (reader) reader.take(envelope);
    else waiting.push(envelope);
  };

  socket.addEventListener("message", onMessage);
  // What came before the close still counts: the last message says why the other end hung up.
  socket.addEventListener("close", fail);
  socket.addEventListener("error", fail);

  return {
    async next(timeoutMs) {
      const envelope = waiting.shift();
      if (envelope) return envelope;
      if (failure) throw failure;
      if (reader) throw new Error("concurrent_manual_pairing_read");
      return new Promise((resolve, reject) => {
        const end = () => {
          clearTimeout(timer);
          reader = null;
        };
        const failWith = (error: Error) => {
          end();
          reject(error);
        };
        const timer = setTimeout(() => failWith(new Error("manual_pairing_timeout")), timeoutMs);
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
      refuse();
      socket.removeEventListener("message", onMessage);
      socket.removeEventListener("close", fail);
      socket.removeEventListener("error", fail);
    },
  };
}
