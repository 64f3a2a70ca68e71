import { type Clock, repeat } from "../../clock.js";

const PING_INTERVAL_MS = 15_000;
/** A relay that has said nothing for so long, not even in answer to a ping, is gone. */
const SILENCE_LIMIT_MS = 45_000;

export interface Heartbeat {
  /** Something has arrived. */
  hear(): void;
  stop(): void;
}

/** Pings in a regular beat, and calls `giveUp` when nothing answers. */
export function startHeartbeat(clock: Clock, ping: () => void, giveUp: () => void): Heartbeat {
  let heardAt = clock.now();
  let beatAt = heardAt;
  /** A late beat has asked, and there was no answer since. */
  let isProbing = false;
  const stop = repeat(clock, PING_INTERVAL_MS, () => {
    const now = clock.now();
    // Timers of a hidden window run late. Until it has asked again, silence says nothing about the relay.
    const isLate = now - beatAt >= 2 * PING_INTERVAL_MS;
    beatAt = now;
    if (now - heardAt > SILENCE_LIMIT_MS && (!isLate || isProbing)) giveUp();
    else {
      isProbing ||= isLate;
      ping();
    }
  });
  return {
    hear() {
      heardAt = clock.now();
      isProbing = false;
    },
    stop,
  };
}
