import type { ReplicaConnection } from "../../../../src/group/channel/index.js";

type Deliver = () => void;

/** Where messages go that are on their way; each call of what is queued delivers one. */
export interface Wire {
  put(deliver: Deliver): void;
}

/** Delivers at once, in the order in which things were sent. */
export class PromptWire implements Wire {
  put(deliver: Deliver): void {
    queueMicrotask(deliver);
  }
}

interface End extends ReplicaConnection {
  readonly isOpen: boolean;
  readonly sent: Record<string, unknown>[];
}

export interface Identity {
  readonly deviceId: string;
  readonly fingerprintBase64: string;
}

/** Two ends of one link. The first is what `left` holds, and leads to `right`. */
export function createLink(left: Identity, right: Identity, wire: Wire = new PromptWire()): [End, End] {
  let isOpen = true;
  const handlers = [0, 1].map(() => ({
    message: new Set<(value: unknown) => void>(),
    close: new Set<() => void>(),
  }));
  const close = () => {
    if (!isOpen) return;
    isOpen = false;
    for (const { close } of handlers) for (const handler of [...close]) handler();
  };
  const subscribe = <Handler>(set: Set<Handler>, handler: Handler) => {
    set.add(handler);
    return () => void set.delete(handler);
  };
  const createEnd = (own: 0 | 1, remote: Identity): End => {
    const sent: Record<string, unknown>[] = [];
    return {
      remoteDeviceId: remote.deviceId,
      remoteFingerprintBase64: remote.fingerprintBase64,
      sent,
      get isOpen() {
        return isOpen;
      },
      async send(value) {
        if (!isOpen) throw new Error("secure_socket_not_open");
        const text = JSON.stringify(value);
        sent.push(JSON.parse(text));
        wire.put(() => {
          if (isOpen) for (const handler of [...handlers[1 - own]!.message]) handler(JSON.parse(text));
        });
      },
      onMessage: (handler) => subscribe(handlers[own]!.message, handler),
      onClose: (handler) => subscribe(handlers[own]!.close, handler),
      close,
    };
  };
  return [createEnd(0, right), createEnd(1, left)];
}

/** Lets everything run that doesn't wait for a timer. */
export const settle = async (rounds = 3): Promise<void> => {
  for (let round = 0; round < rounds; round++) await new Promise((resolve) => setImmediate(resolve));
};
