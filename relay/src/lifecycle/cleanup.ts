import { prunePairingAttempts } from "../model/attemptLimiter.js";
import type { RelayState } from "../relayState.js";
import { hasActivePrimaryMember } from "../rooms/members.js";

/** How long a room without a main window outlives its last activity on a relay that stores nothing. */
export const ROOM_TTL_MS = 30 * 60_000;
export const CLEANUP_PERIOD_MS = 60_000;

/** Forgets what has run out. Stored rooms never do. */
export function cleanUpRelay(relay: RelayState): void {
  const { attempts, options, rooms } = relay;
  const now = options.now();
  prunePairingAttempts(attempts.http, options.pairingAttemptWindowMs, now);
  prunePairingAttempts(attempts.hello, options.pairingAttemptWindowMs, now);
  prunePairingAttempts(attempts.secureUpgrade, options.v2HandshakeAttemptWindowMs, now);
  relay.assets.cleanUp();
  if (options.stateFile) return;
  for (const [code, room] of rooms) {
    if (hasActivePrimaryMember(room) || now - room.lastActiveAt <= ROOM_TTL_MS) continue;
    clearTimeout(room.autoClearTimer);
    rooms.delete(code);
  }
}
