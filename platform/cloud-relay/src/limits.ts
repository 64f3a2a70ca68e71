export const LIMITS = {
  /** The largest socket message of the devices' protocol; a larger one closes its socket with 1009. */
  frameBytes: 65_536,
  /** What one end may send before the other is there: the start of a handshake and no more. */
  waitingFrames: 8,
  waitingBytes: 262_144,
  /** What may wait for a slow receiver before its sender is no longer read. */
  bufferedBytes: 4_194_304,
  recordBytes: 2_097_152,
  recordsPerMailbox: 18,
  recordLifeMs: 30 * 24 * 3_600_000,
  /** Records that are still arriving: what all networks, and what each, may have sent of them. */
  uploadBytes: 67_108_864,
  uploadBytesPerAddress: 16_777_216,
  /** All mailboxes together are kept in memory. Above this, the network that fills them loses its oldest. */
  storedBytes: 536_870_912,
  /** Listener removals are kept for good, so one network may register only so many. */
  registrationsPerAddress: 1_000,
  pingIntervalMs: 15_000,
  requestsPerMinute: 600,
  /** Each upgrade can try one of the 900,000 six-digit codes, of which a few are on screens now. */
  upgradesPerMinute: 600,
  socketsPerAddress: 256,
  /** Open TCP connections, those that never ask for anything included. Above this they are dropped. */
  connectionsPerAddress: 1_024,
};

export type Limits = typeof LIMITS;
