import type { GroupPeerConnection } from "../../../v2/transport/peerConnection.js";
import { GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES } from "../../delta/json.js";
import type { GroupSyncCarrier } from "../../records.js";
import type { HeldState } from "./heldState.js";

const MAX_CLOCK_REQUESTS = 4;
const MAX_RECEIVED_SNAPSHOTS = 3;
const MAX_SENT_SNAPSHOTS = 2;

/** What the channel needs of a link. */
export type ReplicaConnection = Pick<
  GroupPeerConnection,
  "remoteDeviceId" | "remoteFingerprintBase64" | "send" | "onMessage" | "onClose" | "close"
> & { readonly isOpen?: boolean };

/** A state that both ends keep, so that a delta can start from it. */
export interface Snapshot {
  /** Of the message that carried it. */
  readonly id: string;
  readonly revision: number;
  readonly state: HeldState;
  /** Rises from snapshot to snapshot. */
  readonly order: number;
}

export interface PendingOffer {
  readonly revision: number;
  readonly sentAt: number;
  readonly isDelta: boolean;
}

/** Another computer for as long as one link to it lasts. */
export interface ChannelPeer {
  readonly connection: ReplicaConnection;
  readonly carrier: GroupSyncCarrier;
  /** Offers without an answer yet, by message id. */
  readonly pending: Map<string, PendingOffer>;
  /** When messages left whose answers tell the other clock. */
  readonly clockRequests: Map<string, number>;
  /** The newest of this computer's revisions that the peer has. */
  acknowledgedRevision: number;
  isDeltaCapable: boolean;
  readonly received: Map<string, Snapshot>;
  readonly sent: Map<string, Snapshot>;
  /** What the next delta starts from. */
  acknowledged: Snapshot | null;
  readonly resyncRequests: Set<string>;
  resyncWindowStart: number;
  /** Its offers that wait to be merged. */
  waitingOffers: number;
  /** Since when its offers wait for this computer's disk. */
  unsafeSince?: number | undefined;
  detach: () => void;
}

export function createChannelPeer(connection: ReplicaConnection): ChannelPeer {
  const { remoteDeviceId, remoteFingerprintBase64 } = connection;
  return {
    connection,
    carrier: Object.freeze({ deviceId: remoteDeviceId, fingerprintBase64: remoteFingerprintBase64 }),
    pending: new Map(),
    clockRequests: new Map(),
    acknowledgedRevision: -1,
    isDeltaCapable: false,
    received: new Map(),
    sent: new Map(),
    acknowledged: null,
    resyncRequests: new Set(),
    resyncWindowStart: 0,
    waitingOffers: 0,
    detach: () => {},
  };
}

function rememberBounded<Value>(map: Map<string, Value>, key: string, value: Value, limit: number): void {
  map.delete(key);
  map.set(key, value);
  for (const oldest of map.keys()) {
    if (map.size <= limit) break;
    map.delete(oldest);
  }
}

export const rememberClockRequest = ({ clockRequests }: ChannelPeer, id: string, sentAt: number): void =>
  rememberBounded(clockRequests, id, sentAt, MAX_CLOCK_REQUESTS);

export function rememberSnapshot(peer: ChannelPeer, side: "received" | "sent", snapshot: Snapshot): void {
  const limit = side === "sent" ? MAX_SENT_SNAPSHOTS : MAX_RECEIVED_SNAPSHOTS;
  rememberBounded(peer[side], snapshot.id, snapshot, limit);
  trimSnapshots(peer);
}

/** Gives up the oldest snapshots of a peer until the others take no more than one large state. */
export function trimSnapshots(peer: ChannelPeer): void {
  const all = [...peer.received.values(), ...peer.sent.values()];
  if (peer.acknowledged) all.push(peer.acknowledged);
  let bytes = all.reduce((sum, { state }) => sum + state.bytes, 0);
  if (bytes <= GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES) return;
  for (const snapshot of all.sort((left, right) => left.order - right.order)) {
    if (bytes <= GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES) break;
    bytes -= snapshot.state.bytes;
    if (peer.acknowledged === snapshot) peer.acknowledged = null;
    else if (peer.received.get(snapshot.id) === snapshot) peer.received.delete(snapshot.id);
    else peer.sent.delete(snapshot.id);
  }
}

export function clearSnapshots(peer: ChannelPeer): void {
  for (const kept of [peer.clockRequests, peer.received, peer.sent, peer.resyncRequests]) kept.clear();
  peer.acknowledged = null;
}
