import type { SerialQueue } from "@vantorel/protocol";
import type { ManualPairingApproval } from "@vantorel/protocol/v2";
import type { AssetStore } from "./assets/store.js";
import type { ApplicationSocket } from "./model/applicationSocket.js";
import type { AssetTransfers } from "./model/assets.js";
import type { PairingAttempts } from "./model/attemptLimiter.js";
import type { GroupService, GroupSyncBridge } from "./model/group.js";
import type { RelayOptions } from "./model/options.js";
import type { RelayPairingInvite, RelayRoom } from "./model/room.js";
import type { SecureGateway } from "./model/secureGateway.js";
import type { Persistence } from "./state/persistence.js";

/**
 * What one running relay knows. Whatever works on it is a function that takes it first and changes it in place; nothing
 * of it is shared between relays.
 */
export interface RelayState {
  readonly options: RelayOptions;
  /** Under their codes. */
  readonly rooms: Map<string, RelayRoom>;
  /** Absent on a relay without a state file. */
  readonly persistence?: Persistence;
  readonly assetStore: AssetStore;
  readonly assets: AssetTransfers;
  /** Under the six-digit codes that phones type. Never stored. */
  readonly pairingInvites: Map<string, RelayPairingInvite>;
  /** Room code to the end of the consolidation that holds the room. */
  readonly roomMutationBarriers: Map<string, Promise<void>>;
  readonly attempts: {
    /** Failed look-ups of pairing codes over HTTP. */
    readonly http: PairingAttempts;
    /** Hellos that lead to no room. */
    readonly hello: PairingAttempts;
    /** Every upgrade to the secure endpoint. */
    readonly secureUpgrade: PairingAttempts;
  };
  /** As clients are told. */
  readonly publicRelayUrl: string;
  readonly stableRelayUrl: string;
  /** Set when `close` begins: from then on nothing is scheduled any more. */
  closing: boolean;
  readonly manualApproval: ManualPairingApproval;
  secureGateway?: SecureGateway;
  readonly group: GroupBinding;
}

/** The relay's one bridge to the group, and the joins that its windows have asked for. */
export interface GroupBinding {
  /** Absent: no bridge is ever opened. */
  readonly service?: GroupService;
  bridge?: GroupSyncBridge;
  /** Why the group couldn't be opened, as the window was told. */
  toldFailure?: string;
  /** Opens it after a failure. */
  retryTimer?: NodeJS.Timeout;
  /** The latest join that each socket asked for. */
  readonly joinRequests: Map<ApplicationSocket, GroupJoinAttempt>;
  /** The join of each socket that the mesh is working on. */
  readonly runningJoins: Map<ApplicationSocket, GroupJoinAttempt>;
  /** With group options, the one queue that all messages of all clients pass, and whatever opens or closes the bridge. */
  readonly applicationQueue: SerialQueue;
}

export interface GroupJoinAttempt {
  readonly requestId?: string;
  cancelled: boolean;
  /** Resolves when the attempt has ended, however it did. */
  readonly settled: Promise<void>;
}
