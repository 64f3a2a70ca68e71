import type { GroupPeerConnection } from "../../../v2/transport/peerConnection.js";
import type { GroupSyncCarrier } from "../../records.js";
import type { HeldState } from "./heldState.js";

/** Two offers may be under way, and both start from what came before. */
const MAX_RECEIVED_STATES = 3;

/** What the channel needs of a link. */
export type ReplicaConnection = Pick<
  GroupPeerConnection,
  "remoteDeviceId" | "remoteFingerprintBase64" | "send" | "onMessage" | "onClose" | "close"
> & { readonly isOpen?: boolean };

export interface PendingOffer {
  readonly revision: number;
  readonly state: HeldState;
  readonly sentAt: number;
  readonly isDelta: boolean;
}

/** Another computer for as long as one link to it lasts. */
export interface ChannelPeer {
  readonly connection: ReplicaConnection;
  readonly carrier: GroupSyncCarrier;
  /** Offers without an answer yet, by message id. */
  readonly pending: Map<string, PendingOffer>;
  /** The newest of this computer's revisions that the peer has. */
  acknowledgedRevision: number;
  isDeltaCapable: boolean;
  /** What its differences may start from, by the id of the message that brought it. */
  readonly received: Map<string, HeldState>;
  /** What the next difference to it starts from: the peer keeps that, too. */
  acknowledged: { readonly id: string; readonly offer: PendingOffer } | null;
  /** Its differences for which it was asked for the whole state, since the start of the window. */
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
    acknowledgedRevision: -1,
    isDeltaCapable: false,
    received: new Map(),
    acknowledged: null,
    resyncRequests: new Set(),
    resyncWindowStart: 0,
    waitingOffers: 0,
    detach: () => {},
  };
}

/** However large they are: mostly each is the one before with a letter more, and shares all else with it. */
export function rememberReceived({ received }: ChannelPeer, id: string, state: HeldState): void {
  received.delete(id);
  received.set(id, state);
  const [oldest] = received.keys();
  if (received.size > MAX_RECEIVED_STATES) received.delete(oldest!);
}
