import type { SecureClientSocket } from "../../v2/transport/clientSocket.js";

/** What the notices remember while the mesh runs. Maps are by the route's session. */
export interface NoticesState {
  /** What waits is being sent. */
  isSending: boolean;
  /** Sockets that carry one notice each. */
  readonly connections: Map<string, SecureClientSocket>;
  readonly dialRetryAt: Map<string, number>;
  /** Names the newest state of the membership that another member has been told. */
  knownDigest: string | null;
}

export const createNoticesState = (): NoticesState => ({
  isSending: false,
  connections: new Map(),
  dialRetryAt: new Map(),
  knownDigest: null,
});
