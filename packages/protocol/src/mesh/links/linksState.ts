import type { GroupSyncState } from "../../group/records.js";
import type { SecureClientSocket } from "../../v2/transport/clientSocket.js";
import type { GroupPeerConnection } from "../../v2/transport/peerConnection.js";
import type { GroupLanTrace } from "../options.js";
import type { GroupMeshJournal, GroupMeshRoute } from "../records.js";

type Timer = ReturnType<typeof setTimeout>;

/** A link in use. All that is known of it goes when it ends. */
export interface AdmittedConnection {
  /** As what it was admitted, whatever the socket says. */
  readonly transport: "lan" | "cloud";
  /** Takes the link out of use without closing it. */
  readonly stop: () => void;
  /** It has carried a pairing and serves until there is an ordinary link. */
  readonly isAdmission: boolean;
  lastReceived: number;
  /** How many messages have come. */
  receivedRevision: number;
  handoffCheck?: Timer;
  answerCheck?: Timer;
  /** A question has had no answer in time, and nothing has arrived since. */
  isSilent?: boolean;
  requestedPendingStateAt?: number;
  /** What was last announced on it, and when. */
  readonly routeAnnouncement: GroupMeshRouteAnnouncement;
  /** Sessions whose key the other end has acknowledged. */
  readonly endpointKeyAcks: Set<string>;
}

export interface GroupMeshRouteAnnouncement {
  deliveries: string;
  deliveredAt: number;
  receipts: string;
  acknowledgedAt: number;
}

/** The calls to one member over the cloud relay. */
export interface GroupMeshCloudPeer {
  readonly socket: SecureClientSocket;
  readonly retryNow: () => void;
  /** Only while the next call waits. */
  retry?: Timer;
  stop?: () => void;
}

/** The link to one member in the local network. */
export interface GroupMeshLanPeer {
  readonly route: GroupMeshRoute;
  readonly socket: SecureClientSocket;
  readonly trace?: GroupLanTrace;
  readonly hint?: GroupMeshLanHint;
  readonly admissionId: string;
  /** The other end has called. */
  readonly isAccepted?: boolean;
  opened: boolean;
  /** The other end has acknowledged that this one is ready. */
  remoteReady: boolean;
  timeout?: Timer;
  connection?: GroupPeerConnection;
  stop?: () => void;
}

/** Where a member says that it can be reached. Advice only: it lets nobody in. */
export interface GroupMeshLanHint {
  readonly route: GroupMeshRoute;
  readonly urls: readonly string[];
}

/** A link that stays a moment longer, so that the last news can leave on it. */
export interface Departure {
  readonly timer: Timer;
  readonly end: () => void;
}

/** What the links remember while the mesh runs. Maps without another key are by the route's session. */
export interface LinksState {
  readonly connections: Map<GroupPeerConnection, AdmittedConnection>;
  readonly peers: Map<string, GroupMeshCloudPeer>;
  readonly lanPeers: Map<string, GroupMeshLanPeer>;
  /** They prove themselves beside a link in use, and then take its place. */
  readonly lanReplacements: Map<string, GroupMeshLanPeer>;
  readonly lanHints: Map<string, GroupMeshLanHint>;
  readonly lanRetryAt: Map<string, number>;
  readonly cloudPeerHintAt: Map<string, number>;
  /** Links to those who left the group, by what ends with them. */
  readonly departures: Map<object, Departure>;
  /** What the links were last brought in line with: everything but the document. */
  reconciled?: { readonly others: Omit<GroupSyncState, "document">; readonly journal: GroupMeshJournal };
}

export const createLinksState = (): LinksState => ({
  connections: new Map(),
  peers: new Map(),
  lanPeers: new Map(),
  lanReplacements: new Map(),
  lanHints: new Map(),
  lanRetryAt: new Map(),
  cloudPeerHintAt: new Map(),
  departures: new Map(),
});
