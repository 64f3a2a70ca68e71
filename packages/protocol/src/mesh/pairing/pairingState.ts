import type { ManualPairingApproval } from "../../v2/invitation/manualApproval.js";
import type { ListenerPeerConnection, SecurePairingListener } from "../../v2/listener/types.js";
import type { SecureClientSocket } from "../../v2/transport/clientSocket.js";
import type { GroupPeerConnection } from "../../v2/transport/peerConnection.js";
import type { RunningTasks } from "../../values/runOnce.js";
import { SerialQueue } from "../../values/serialQueue.js";

/** What pairing remembers while the mesh runs. */
export interface PairingState {
  /** Waits for others to come. */
  listener: SecurePairingListener | null;
  readonly manualApproval: ManualPairingApproval;
  /** Six digits that a stranger may know by now. */
  readonly retiredManualCodes: Set<string>;
  readonly hosting: SerialQueue;
  /** Who has let a computer in. */
  readonly listenerOwners: WeakMap<GroupPeerConnection, SecurePairingListener>;
  /** They let nobody in any more, and carry links that are in use. */
  readonly retiredListeners: Set<SecurePairingListener>;
  /** Devices that have come in and aren't done yet, and when each was last heard. */
  readonly listenerNegotiations: Map<ListenerPeerConnection, number>;
  /** This computer is joining another one. */
  joining: boolean;
  joiningSocket: SecureClientSocket | null;
  /** The way back to the other end of a merge, while it is tried, by merge. */
  readonly pendingConnections: Map<string, SecureClientSocket>;
  readonly pendingRetryAt: Map<string, number>;
  /** Merges that may be in the group's state already, whatever the journal says. */
  readonly commitStartedMerges: Set<string>;
  readonly runningCommits: RunningTasks<void>;
}

export const createPairingState = (manualApproval: ManualPairingApproval): PairingState => ({
  listener: null,
  manualApproval,
  retiredManualCodes: new Set(),
  hosting: new SerialQueue(),
  listenerOwners: new WeakMap(),
  retiredListeners: new Set(),
  listenerNegotiations: new Map(),
  joining: false,
  joiningSocket: null,
  pendingConnections: new Map(),
  pendingRetryAt: new Map(),
  commitStartedMerges: new Set(),
  runningCommits: new Map(),
});
