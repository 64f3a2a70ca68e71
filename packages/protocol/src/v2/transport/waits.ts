/*
 * Turns the events of a raw socket into promises for the single steps of a handshake: the socket
 * opening, a pairing or reconnect envelope, the sealed profile or ready message. waitOnSocket does
 * the shared work, and the exported waits give it listeners for what they expect. A wait settles
 * once, by result, error, close or time-out, and takes its listeners off the socket. Nothing is
 * buffered between two waits, so a message that arrives while none is listening is not seen here.
 */
import { SerialQueue } from "../../values/serialQueue.js";
import { asError, SECURE_HANDSHAKE_REJECTED, type SecureErrorCode, secureError } from "../errors.js";
import {
  isSecureProfileControl,
  isSecureReadyControl,
  type SecureReadyControl,
} from "../records/controls.js";
import type { SecureJsonSession } from "../records/secureSession.js";
import {
  closeEventOf,
  closeRawSocket,
  RAW_SOCKET_OPEN,
  type RawCloseEvent,
  type RawSocket,
  type RawSocketEvents,
  toBytes,
} from "../wire/rawSocket.js";
import {
  decodeSecureWireEnvelope,
  type PairingEnvelope,
  type ReconnectEnvelope,
} from "../wire/wireEnvelope.js";
import { assertSecureReconnectProfile, type SecureReconnectProfile } from "./reconnectProfile.js";

/**
 * Close code by which the other end refuses a handshake; any other code, or a close without one,
 * becomes "secure_transport_closed".
 */
const HANDSHAKE_REFUSED = 4403;

type Listeners = { [Type in keyof RawSocketEvents]?: (event: RawSocketEvents[Type]) => void };

interface Wait<Result> {
  resolve(result: Result): void;
  reject(error: unknown): void;
  isOver(): boolean;
}

const closeError = ({ code }: RawCloseEvent) =>
  secureError(code === HANDSHAKE_REFUSED ? SECURE_HANDSHAKE_REJECTED : "secure_transport_closed");

/** Listens to a socket until the wait is over, which a close and the time-out end as well. */
function waitOnSocket<Result>(
  raw: RawSocket,
  timeoutMs: number,
  onTimeout: () => SecureErrorCode,
  listen: (wait: Wait<Result>) => Listeners,
): Promise<Result> {
  return new Promise((resolve, reject) => {
    let isOver = false;
    // Stops the timer and drops the listeners before the promise settles. It reads timer and
    // entries, which are set further down, so listen must not end the wait while it is still being
    // called.
    const end = () => {
      isOver = true;
      clearTimeout(timer);
      for (const [type, listener] of entries)
        raw.removeEventListener(type as keyof RawSocketEvents, listener as never);
    };
    const wait: Wait<Result> = {
      resolve(result) {
        end();
        resolve(result);
      },
      reject(error) {
        end();
        reject(asError(error));
      },
      isOver: () => isOver,
    };
    const onClose = (event: RawCloseEvent) => wait.reject(closeError(event));
    // A close listener from listen replaces the default one; waitForControl needs that to keep its
    // order.
    const listeners = { close: onClose, ...listen(wait) };
    const entries = Object.entries(listeners);
    const timer = setTimeout(() => wait.reject(secureError(onTimeout())), timeoutMs);
    for (const [type, listener] of entries)
      raw.addEventListener(type as keyof RawSocketEvents, listener as never);
    // It may have closed while this end was busy with its own step.
    const closed = closeEventOf(raw);
    // Calls the listener in force, not onClose itself, so a close that has to queue still does. It
    // comes last because ending the wait needs the timer and the entries.
    if (closed) listeners.close(closed);
  });
}

const failUnavailable = (wait: Wait<never>) => () => wait.reject(secureError("secure_transport_unavailable"));

export function waitForRawOpen(raw: RawSocket, timeoutMs: number): Promise<void> {
  // Only an open socket returns at once. A closed one goes on to waitOnSocket, which finds the
  // close and rejects.
  if (raw.readyState === RAW_SOCKET_OPEN) return Promise.resolve();
  const onTimeout = (): SecureErrorCode => {
    closeRawSocket(raw, 4408, "Secure handshake timed out");
    return "secure_transport_timeout";
  };
  return waitOnSocket<void>(raw, timeoutMs, onTimeout, (wait) => ({
    open: () => wait.resolve(),
    error: failUnavailable(wait),
  }));
}

interface HandshakeEnvelopes {
  pairing: PairingEnvelope;
  reconnect: ReconnectEnvelope;
}

/** The next envelope, which must be of this kind and on this route: a wrong one is not skipped. */
export function waitForEnvelope<Kind extends keyof HandshakeEnvelopes>(
  raw: RawSocket,
  kind: Kind,
  routeId: string,
  timeoutMs: number,
): Promise<HandshakeEnvelopes[Kind]> {
  type Result = HandshakeEnvelopes[Kind];
  let hasArrived = false;
  return waitOnSocket<Result>(
    raw,
    timeoutMs,
    () => "secure_handshake_timeout",
    (wait) => ({
      error: failUnavailable(wait),
      message: ({ data }) => {
        if (hasArrived) return; // the first one decides, whatever comes with it
        // Set before the bytes are read: toBytes is asynchronous, and a second message could come
        // in between.
        hasArrived = true;
        toBytes(data)
          .then((bytes) => {
            const envelope = decodeSecureWireEnvelope(bytes);
            if (envelope?.kind !== kind || envelope.routeId !== routeId)
              throw secureError("invalid_secure_handshake_frame");
            wait.resolve(envelope as Result);
          })
          .catch(wait.reject);
      },
    }),
  );
}

/** The next sealed control message, put together from as many records as it has. */
function waitForControl<Result>(
  raw: RawSocket,
  routeId: string,
  session: SecureJsonSession,
  timeoutMs: number,
  name: "profile" | "ready",
  accept: (value: unknown) => Result | null,
): Promise<Result> {
  return waitOnSocket<Result>(
    raw,
    timeoutMs,
    () => `secure_${name}_timeout`,
    (wait) => {
      // Opens one record. "incomplete" leaves the wait running for the next one, while a wrong
      // envelope, a message that isn't control or a null from accept throws, and inTurn makes that
      // a rejection.
      const read = async (data: unknown) => {
        const envelope = decodeSecureWireEnvelope(await toBytes(data));
        if (envelope?.kind !== "sealed" || envelope.routeId !== routeId)
          throw secureError(`invalid_secure_${name}_record`);
        const opened = await session.open(envelope.payload);
        if (opened.status === "incomplete") return;
        const { message } = opened;
        const result = message.kind === "control" ? accept(message.value) : null;
        if (result === null) throw secureError(`invalid_secure_${name}`);
        wait.resolve(result);
      };
      // Opening is asynchronous, so without the queue a second record could reach the session
      // before the first is done.
      const steps = new SerialQueue();
      const inTurn = (step: () => Promise<void> | void) => {
        // Asked when the step's turn comes, not when it is queued: after a result or a failure the
        // remaining records are not given to the session.
        steps.run(() => (wait.isOver() ? undefined : step())).catch(wait.reject);
      };
      return {
        message: ({ data }) => inTurn(() => read(data)),
        // In turn as well: what arrived before the close may be what is waited for.
        close: (event) => inTurn(() => wait.reject(closeError(event))),
      };
    },
  );
}

/** The profile that ends a pairing. */
export const waitForSecureProfile = (
  raw: RawSocket,
  routeId: string,
  session: SecureJsonSession,
  timeoutMs: number,
): Promise<SecureReconnectProfile> =>
  waitForControl(raw, routeId, session, timeoutMs, "profile", (value) => {
    // A null ends as "invalid_secure_profile"; a profile that fails the assertion rejects the wait
    // with what the assertion throws.
    if (!isSecureProfileControl(value)) return null;
    const { profile } = value;
    assertSecureReconnectProfile(profile);
    return profile;
  });

/** The message that ends a reconnect. */
export const waitForSecureReady = (
  raw: RawSocket,
  routeId: string,
  session: SecureJsonSession,
  timeoutMs: number,
): Promise<SecureReadyControl> =>
  waitForControl(raw, routeId, session, timeoutMs, "ready", (value) =>
    isSecureReadyControl(value) ? value : null,
  );
