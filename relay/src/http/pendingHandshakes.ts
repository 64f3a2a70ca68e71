import { isLoopbackAddress } from "../model/addresses.js";

/** Release acts once; calling it again does nothing. */
export type HandshakeReservation = { release(): void } | { refusedFor: "address" | "global" };

/**
 * Counts the secure sockets that have been let in and haven't said anything yet, so that strangers can't pile
 * them up. However many come from the network, this computer's own windows get in.
 */
export function createPendingHandshakes(
  maxPerAddress: number,
  maxGlobal: number,
): (attemptKey: string) => HandshakeReservation {
  const byAddress = new Map<string, number>();
  let total = 0;

  return function reservePendingV2Handshake(attemptKey) {
    const pending = byAddress.get(attemptKey) ?? 0;
    if (pending >= maxPerAddress) return { refusedFor: "address" };
    if (total >= maxGlobal && !isLoopbackAddress(attemptKey)) return { refusedFor: "global" };
    byAddress.set(attemptKey, pending + 1);
    total++;

    let isHeld = true;
    return {
      release() {
        if (!isHeld) return;
        isHeld = false;
        total--;
        const left = (byAddress.get(attemptKey) ?? 1) - 1;
        if (left > 0) byAddress.set(attemptKey, left);
        else byAddress.delete(attemptKey);
      },
    };
  };
}
