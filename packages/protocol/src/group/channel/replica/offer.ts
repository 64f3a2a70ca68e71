import { recordSyncWireDiagnostic, syncWirePacketKind } from "../../../syncTiming.js";
import { GROUP_STATE_DELTA_CAPABILITY } from "../../delta/groupStateDelta.js";
import { jsonBytes } from "../../delta/json.js";
import { patchBytes } from "../../delta/operations.js";
import { GROUP_PROTOCOL, type GroupReplicaMessage } from "../messages.js";
import type { ChannelPeer } from "./channelPeer.js";
import { type ChannelState, findDelta, readClock } from "./channelState.js";

/** A slow peer holds back its own offers, nobody else's. */
const MAX_PENDING_OFFERS = 2;
/** A delta that saves less isn't worth the work at the other end. */
const MAX_DELTA_SHARE = 0.75;
const STATE_KEY_BYTES = ',"state":'.length;

/** Why an offer is made, as the measurements name it. */
export const OFFER_TRIGGERS = {
  commit: 1,
  ack: 2,
  resync: 3,
  error: 4,
  hello: 5,
  attach: 6,
  refresh: 7,
} as const;

/** Why an offer is a delta or a whole state, as the measurements name it. */
const OFFER_REASONS = {
  delta: 0,
  resync: 1,
  hello: 2,
  notCapable: 3,
  noBase: 4,
  noPatch: 5,
  tooLarge: 6,
} as const;

/** The link ended on its own, which is nothing to report. */
const ENDED_LINK = new Set(["secure_socket_not_open", "secure_listener_closed", "secure_channel_closed"]);

export async function send<State>(
  { options }: ChannelState<State>,
  peer: ChannelPeer,
  message: GroupReplicaMessage,
): Promise<void> {
  try {
    await peer.connection.send(message);
  } catch (error) {
    if (error instanceof Error && ENDED_LINK.has(error.message)) {
      peer.connection.close();
      peer.detach();
      return;
    }
    const failure = error instanceof Error ? error : new Error("Group synchronization failed.");
    options.onError(failure, peer.carrier);
    throw failure;
  }
}

interface OfferOptions {
  readonly trigger: (typeof OFFER_TRIGGERS)[keyof typeof OFFER_TRIGGERS];
  /** The peer gets the whole state, even one that it has acknowledged. */
  readonly isWhole?: boolean;
}

/** Offers the current revision to a peer that lacks it, unless too much is on the way to it. */
export function offerState<State>(
  channel: ChannelState<State>,
  peer: ChannelPeer,
  kind: "hello" | "state",
  { trigger, isWhole = false }: OfferOptions,
): void {
  const { options } = channel;
  const { revision, state } = channel.safe;
  const { pending } = peer;
  if (channel.isClosed || !channel.peers.has(peer) || pending.size >= MAX_PENDING_OFFERS) return;
  if (kind === "state") {
    if (!isWhole && peer.acknowledgedRevision >= revision) return;
    if ([...pending.values()].some((offer) => offer.revision === revision)) return;
  }
  if (options.maySend && !options.maySend(channel.state.value, peer.carrier)) return;

  const id = options.createId();
  const header = { protocol: GROUP_PROTOCOL, id, revision, sentAt: readClock(channel) } as const;
  const base = peer.acknowledged;
  const delta =
    kind === "state" && !isWhole && peer.isDeltaCapable && base
      ? findDelta(channel, base.offer.state, state)
      : null;
  const build = (sentAt: number): GroupReplicaMessage => {
    if (isSmall)
      return {
        protocol: GROUP_PROTOCOL,
        kind: "delta",
        id,
        revision,
        sentAt,
        baseId: base!.id,
        patch: delta!.patch,
      };
    const whole = { protocol: GROUP_PROTOCOL, kind, id, revision, sentAt, state: state.value } as const;
    return kind === "state" ? whole : { ...whole, capabilities: [GROUP_STATE_DELTA_CAPABILITY] };
  };
  const isSmall =
    delta !== null &&
    jsonBytes({ ...header, kind: "delta", baseId: base!.id, patch: 0 }) - 1 + patchBytes(delta.patch) <
      MAX_DELTA_SHARE * (jsonBytes({ ...header, kind: "state" }) + STATE_KEY_BYTES + delta.nextBytes);

  const sentAt = readClock(channel);
  const message = build(sentAt);
  pending.set(id, { revision, state, sentAt, isDelta: isSmall });
  recordSyncWireDiagnostic("wire.offer", () => ({
    packet: syncWirePacketKind(message),
    bytes: jsonBytes(message),
    revision,
    peers: channel.peers.size,
    pending: pending.size,
    deltaSupported: peer.isDeltaCapable ? 1 : 0,
    hasBase: base ? 1 : 0,
    reason: OFFER_REASONS[findReason()],
    trigger,
  }));
  send(channel, peer, message).catch(() => pending.delete(id));

  function findReason(): keyof typeof OFFER_REASONS {
    if (isSmall) return "delta";
    if (isWhole) return "resync";
    if (kind === "hello") return "hello";
    if (!peer.isDeltaCapable) return "notCapable";
    if (!base) return "noBase";
    return delta ? "tooLarge" : "noPatch";
  }
}

export function offerToAll<State>(channel: ChannelState<State>): void {
  for (const peer of [...channel.peers])
    offerState(channel, peer, "state", { trigger: OFFER_TRIGGERS.commit });
}
