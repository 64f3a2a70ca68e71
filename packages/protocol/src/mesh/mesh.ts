import type { GroupControlMemberRef, GroupSyncState } from "../group/records.js";
import type { GroupPeerConnection } from "../v2/transport/peerConnection.js";
import type { SecureReconnectProfile } from "../v2/transport/reconnectProfile.js";
import type { SerialQueue } from "../values/serialQueue.js";
import type { DeliveriesState } from "./deliveries/deliveriesState.js";
import type { LinksState } from "./links/linksState.js";
import type { MailboxClient } from "./mailbox/mailboxRequests.js";
import type { NoticesState } from "./notices/noticesState.js";
import type { GroupMeshOptions } from "./options.js";
import type { PairingState } from "./pairing/pairingState.js";
import type {
  MeshLanEndpoints,
  MeshLanReady,
  MeshLanReadyAck,
  MeshRouteAcks,
  MeshRoutes,
} from "./protocol.js";
import type {
  GroupControlNotice,
  GroupMeshDelivery,
  GroupMeshJournal,
  GroupMeshRoute,
  PendingMerge,
} from "./records.js";

/** What one running mesh knows. The functions of all folders work on it; each changes only its own folder's part. */
export interface MeshState {
  readonly options: GroupMeshOptions;
  /** What is stored. `save` alone replaces it. */
  journal: GroupMeshJournal;
  readonly writes: SerialQueue;
  /** For every request to a mailbox: it knows which relays want to be left alone. */
  readonly mailboxClient: MailboxClient;
  /** From then on nothing new begins, and nothing more is written. */
  isClosed: boolean;
  readonly pairing: PairingState;
  readonly links: LinksState;
  readonly deliveries: DeliveriesState;
  readonly notices: NoticesState;
}

/** What the folders need of one another. `groupMesh` joins them. None of these throws, the promises may fail. */
export interface MeshCalls {
  // links/

  /** Begins to bring the links in line with the members and the journal. */
  reconcile(): void;
  /** Takes a link into use on which two groups have just become one. */
  admitPairing(connection: GroupPeerConnection): void;
  /** Asks the other end for its state when a merge with it waits for that. */
  requestPendingMergeState(connection: GroupPeerConnection): void;
  /** Calls a member now when the next call to it waits for its time. */
  redialMember(member: GroupControlMemberRef): void;
  /** The other end of a route is at the cloud relay: calls it now when the next call waits for its time. */
  wakeWaitingCloudPeer(profile: SecureReconnectProfile): void;

  // links/lan/

  /** Tells the other end where this computer is reached in the local network. */
  sendLanEndpoints(connection: GroupPeerConnection): void;
  /** Takes in what an admitted link says about the local network. */
  receiveLanMessage(
    connection: GroupPeerConnection,
    message: MeshLanEndpoints | MeshLanReady | MeshLanReadyAck,
  ): void;

  // deliveries/, routes and introductions

  /** Announces the routes that a link's other end should have, and which ones have arrived here. */
  flushDeliveries(connection: GroupPeerConnection): void;
  /** Takes in routes, or which of them have arrived, from an admitted link. */
  receiveRouteMessage(connection: GroupPeerConnection, message: MeshRoutes | MeshRouteAcks): void;
  /** Stores deliveries: takes the routes for this computer into use, keeps the others for their recipients. */
  introduce(deliveries: readonly GroupMeshDelivery[]): Promise<void>;
  /** Begins to send the introductions that wait, and to read the mailboxes of members without a link. */
  pollIntroductions(): void;
  /** Begins to make the routes that are missing between the members. */
  ensureCompleteMesh(): void;

  /** The routes between the members of two groups that become one. Throws when the random source fails. */
  createMergeDeliveries(
    local: GroupSyncState,
    remote: GroupSyncState,
    proposal: GroupSyncState,
  ): GroupMeshDelivery[];
  /**
   * Seals the news of a merge for this side's other members. Resolves when it is stored in the outbox, from which it
   * leaves when it can, and not before the merge is committed. Never waits for the cloud.
   */
  publishIntroductions(merge: PendingMerge): Promise<void>;
  /** Within a `save`: the journal with the routes for this computer taken into use. */
  acceptOwnDeliveriesIn(journal: GroupMeshJournal): GroupMeshJournal;

  // notices/

  /** Takes in what a member says about the group; fails when it can't be true. */
  receiveControlNotice(notice: GroupControlNotice, route: GroupMeshRoute): Promise<void>;
  /** Begins to send the notices that wait. */
  flushControls(): void;

  // pairing/

  /** Goes on with the merges that were interrupted. */
  resumePending(): void;
  /** The other end of a committed merge has it too. */
  finishPending(mergeId: string): Promise<void>;
}

/** The mesh for functions that need these calls. */
export type Mesh<Call extends keyof MeshCalls = never> = MeshState & {
  readonly calls: Pick<MeshCalls, Call>;
};

export const readClock = ({ options }: MeshState): number => (options.now ?? Date.now)();
