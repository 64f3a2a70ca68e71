import type { AutoDeletedNote, HelloMessage, LiveDocument } from "@vantorel/protocol";
import type { ManualPairingApproval } from "@vantorel/protocol/v2";
import type { AssetStore } from "./assets/store.js";
import type { ApplicationConnection } from "./connection/connectionState.js";
import type { RelayOptions } from "./options.js";
import type { PairingAttempts } from "./rooms/attemptLimiter.js";
import type { RelayPairingInvite, RelayRoom } from "./rooms/room.js";
import type { ApplicationSocket } from "./services/applicationSocket.js";
import type { AssetTransfers } from "./services/assets.js";
import type { GroupService, GroupSyncBridge } from "./services/group.js";
import type { SecureGateway } from "./services/secureGateway.js";
import type { RelayTransportPolicy } from "./transportPolicy.js";

/** What one running relay knows. Handlers change it in place; nothing of it is shared between relays. */
export interface RelayState {
  readonly options: RelayOptions;
  readonly policy: RelayTransportPolicy;
  /** Under their codes. */
  readonly rooms: Map<string, RelayRoom>;
  readonly assetStore: AssetStore;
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
  /** As clients are told; derived ones change once the port is bound. */
  publicRelayUrl: string;
  stableRelayUrl: string;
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
  /** Shared by all who ask while the bridge is being opened. */
  opening?: Promise<GroupSyncBridge>;
  /** The latest join that each socket asked for. */
  readonly joinRequests: Map<ApplicationSocket, GroupJoinAttempt>;
  /** The join of each socket that the mesh is working on. */
  readonly runningJoins: Map<ApplicationSocket, GroupJoinAttempt>;
  /** With group options, the tail of the one queue that all messages of all clients pass. Never rejects. */
  applicationQueue: Promise<void>;
}

export interface GroupJoinAttempt {
  readonly requestId?: string;
  cancelled: boolean;
  /** Resolves when the attempt has ended, however it did. */
  readonly settled: Promise<void>;
}

/** When the rooms reach the disk. Without a state file none of these does anything. */
export interface PersistenceOperations {
  /** Asks for a write soon; a burst of changes makes one write. */
  schedulePersistence(): void;
  /** Resolves when a write that began after this call has ended; a failure is logged, never thrown. */
  persistNow(): Promise<void>;
  /** Runs the operation when all earlier ones have ended; the caller gets its outcome. */
  enqueuePersistenceOperation(operation: () => Promise<void>): Promise<void>;
  /** Holds scheduled writes back until the returned closer is called. */
  beginDesktopShadowPersistence(): () => void;
  /** Forgets a write that was scheduled and has not begun. */
  cancelScheduledPersistence(): void;
}

/** What became of a change to the history: "refused" changed nothing and is told to the client. */
export type HistoryOutcome = "applied" | "absent" | "refused";

/** The clearing of the live pin, and the history that it fills. All but the two first broadcast what they do. */
export interface AutoDeleteOperations {
  /** Arms, re-arms or clears the room's timer from its current document. */
  scheduleAutoDelete(room: RelayRoom): void;
  /** Milliseconds until the document's live pin clears, from 0; null when nothing is due. */
  autoClearRemainingMs(document: LiveDocument, room: RelayRoom): number | null;
  /** Starts the expiry for that deadline in the background. */
  autoDeleteNote(room: RelayRoom, expectedDeadline: number): void;
  restoreAutoDeletedNote(
    room: RelayRoom,
    historyId: string,
    requester: string,
    restoredNoteId?: string,
  ): HistoryOutcome;
  archiveAutoDeletedNote(room: RelayRoom, entry: AutoDeletedNote, requester: string): void;
  deleteAutoDeletedNote(room: RelayRoom, historyId: string, requester: string): HistoryOutcome;
}

export interface DeviceRemovalOperations {
  /** Removes a member or connected device for good and tells the room. */
  performDeviceRemoval(
    room: RelayRoom,
    targetDeviceId: string,
    reportedTargetClientId: string,
    removedBy: string,
  ): void;
  /** Dissolves every room of exactly that phone and one desktop. */
  onListenerRemovalCommitted(remoteDeviceId: string): Promise<void>;
}

export interface DesktopRestoreOperations {
  /**
   * Brings a desktop that was removed from the phone's group back into it, when that is what the phone's hello
   * asks for. "refused": the phone has its error. "restored": the connection points at the phone's room.
   */
  restorePreviouslyPairedDesktopGroup(
    connection: ApplicationConnection,
    hello: HelloMessage,
    invite: RelayPairingInvite | undefined,
  ): Promise<"notApplicable" | "refused" | "restored">;
}

/** What the folders beside the handlers add to the state. Each is made by a factory that takes the context. */
export interface RelayOperations
  extends PersistenceOperations,
    AutoDeleteOperations,
    DeviceRemovalOperations,
    DesktopRestoreOperations {
  readonly assets: AssetTransfers;
}

/** The one record that every handler gets. */
export interface RelayContext extends RelayState, RelayOperations {}
