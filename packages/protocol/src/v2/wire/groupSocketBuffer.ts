/*
 * Stands between a raw socket and its listeners and passes events on, holding back message frames
 * while nobody listens for them. Frames go from onMessage straight to the listeners, or into the
 * early queue, which flush empties in a microtask. A bad frame closes the socket and mutes further
 * messages; the close event then drops the queue, and the listeners are told and forgotten.
 */
import {
  RAW_SOCKET_CLOSED,
  RAW_SOCKET_OPEN,
  type RawCloseEvent,
  type RawSocket,
  type RawSocketEvents,
  viewBytes,
} from "./rawSocket.js";
import { MAX_SECURE_WIRE_FRAME_BYTES } from "./wireEnvelope.js";

/** The first frames of a handshake; a peer sends no more before it is answered. */
const MAX_EARLY_FRAMES = 4;
/**
 * 4 × 65,536 = 262,144 bytes, enough for as many full-sized frames as may wait.
 */
const MAX_EARLY_BYTES = MAX_EARLY_FRAMES * MAX_SECURE_WIRE_FRAME_BYTES;

type Type = keyof RawSocketEvents;
type Listener = (event: never) => void;

/**
 * Wraps a socket whose peer may speak before anybody listens: early frames are kept, in order, until the
 * first "message" listener is there. Text, empty, oversized and surplus frames close it with 4403.
 */
export function bufferAcceptedGroupSocket(raw: RawSocket): RawSocket {
  const listeners: Record<Type, Set<Listener>> = {
    open: new Set(),
    message: new Set(),
    close: new Set(),
    error: new Set(),
  };
  const early: Uint8Array[] = [];
  let earlyBytes = 0;
  let isFlushing = false;
  let hasFailed = false;
  let hasStopped = raw.readyState === RAW_SOCKET_CLOSED;

  function deliver<Kind extends Type>(type: Kind, event: RawSocketEvents[Kind]): void {
    // Goes over a copy, so a listener may add or remove others during the call without changing
    // who gets this event.
    for (const listener of [...listeners[type]]) (listener as (event: RawSocketEvents[Kind]) => void)(event);
  }

  function fail(): void {
    // What follows a dropped frame makes no sense to anybody.
    hasFailed = true;
    early.length = earlyBytes = 0;
    raw.close(4403, "Secure handshake failed");
  }

  function flush(): void {
    if (isFlushing) return;
    isFlushing = true;
    queueMicrotask(() => {
      isFlushing = false;
      // Asks again before each frame, because a listener may take itself off after the first; the
      // rest then waits for the next listener.
      while (!hasStopped && early.length > 0 && listeners.message.size > 0) {
        const bytes = early.shift()!;
        earlyBytes -= bytes.length;
        deliver("message", { data: bytes.buffer });
      }
    });
  }

  const onMessage = ({ data }: RawSocketEvents["message"]) => {
    if (hasStopped || hasFailed) return;
    const bytes = viewBytes(data);
    // These checks hold for later frames too, not just for early ones. While the queue isn't empty
    // a new frame joins it even if there is a listener, or it would overtake the older ones.
    if (!bytes || bytes.length === 0 || bytes.length > MAX_SECURE_WIRE_FRAME_BYTES) fail();
    else if (early.length === 0 && listeners.message.size > 0) deliver("message", { data });
    else if (early.length >= MAX_EARLY_FRAMES || earlyBytes + bytes.length > MAX_EARLY_BYTES) fail();
    else {
      // Copied: the socket may use its buffer again.
      early.push(Uint8Array.from(bytes));
      earlyBytes += bytes.length;
      flush();
    }
  };
  const onOpen = (event: unknown) => deliver("open", event);
  const onError = (event: unknown) => deliver("error", event);
  const onClose = (event: RawCloseEvent) => {
    // Keeps a flush that is already scheduled from delivering anything after the close.
    hasStopped = true;
    early.length = earlyBytes = 0;
    raw.removeEventListener("message", onMessage);
    raw.removeEventListener("close", onClose);
    raw.removeEventListener("error", onError);
    raw.removeEventListener("open", onOpen);
    deliver("close", event);
    for (const set of Object.values(listeners)) set.clear();
  };

  raw.binaryType = "arraybuffer";
  if (!hasStopped) {
    raw.addEventListener("message", onMessage);
    raw.addEventListener("close", onClose);
    raw.addEventListener("error", onError);
    raw.addEventListener("open", onOpen);
  }

  /** What has happened already is told to a listener that comes late. */
  function tellLater<Kind extends Type>(type: Kind, listener: Listener, event: RawSocketEvents[Kind]): void {
    queueMicrotask(() => {
      // The listener may have been removed, or the socket closed, between the call and this
      // microtask.
      if (!listeners[type].has(listener) || (type === "open" && hasStopped)) return;
      (listener as (event: RawSocketEvents[Kind]) => void)(event);
    });
  }

  return {
    get binaryType() {
      return raw.binaryType;
    },
    set binaryType(value) {
      raw.binaryType = value;
    },
    get readyState() {
      return raw.readyState;
    },
    send: (data) => raw.send(data),
    close: (code, reason) => raw.close(code, reason),
    addEventListener(type, listener) {
      listeners[type].add(listener);
      if (type === "message") flush();
      if (type === "open" && raw.readyState === RAW_SOCKET_OPEN) tellLater("open", listener, {});
      // The real close event isn't kept, so a late listener gets 1006, the code for a connection
      // that ended without a close frame.
      if (type === "close" && raw.readyState === RAW_SOCKET_CLOSED)
        tellLater("close", listener, { code: 1006, reason: "", wasClean: false });
    },
    removeEventListener(type, listener) {
      listeners[type].delete(listener);
    },
  };
}
