import { timeStage } from "../../../syncTiming.js";
import { applyToSnapshot, GROUP_STATE_DELTA_CAPABILITY } from "../../delta/groupStateDelta.js";
import { groupPeerClockSample } from "../clockSample.js";
import {
  announcesDeltas,
  createFailure,
  GROUP_PROTOCOL,
  type GroupAck,
  type GroupDelta,
  type GroupFailure,
  type GroupOffer,
  type GroupResync,
  isGroupReplicaMessage,
  validClockTime,
} from "../messages.js";
import { type ChannelPeer, rememberReceived } from "./channelPeer.js";
import {
  type ChannelState,
  exceedsLimit,
  readClock,
  runInTurn,
  tellOutboundObservers,
} from "./channelState.js";
import { commit } from "./commit.js";
import { HeldState } from "./heldState.js";
import { OFFER_TRIGGERS, offerState, send } from "./offer.js";

/** Two offers may be under way, and after a while two more. Whoever sends more than that gets no answer. */
const MAX_WAITING_OFFERS = 8;
/** Whoever offers something again, 15 seconds later, hears why there was no answer. */
const SLOW_DISK_MS = 10_000;
/** A whole state may have megabytes: a peer whose differences never fit mustn't send one for each letter. */
const MAX_RESYNCS = 2;
const RESYNC_WINDOW_MS = 15_000;

/** Takes one message of a peer; what isn't of this protocol is for somebody else. */
export function receiveMessage<State>(
  channel: ChannelState<State>,
  peer: ChannelPeer,
  message: unknown,
): void {
  if (channel.isClosed || !channel.peers.has(peer) || !isGroupReplicaMessage(message)) return;
  const arrivedAt = readClock(channel);
  switch (message.kind) {
    case "ack":
      receiveAck(channel, peer, message, arrivedAt);
      break;
    case "resync":
      receiveResync(channel, peer, message);
      break;
    case "error":
      receiveFailure(channel, peer, message);
      break;
    default:
      if (peer.waitingOffers >= MAX_WAITING_OFFERS) return;
      peer.waitingOffers++;
      runInTurn(channel, () => takeOffer(channel, peer, message, arrivedAt))
        // Only a channel that has closed meanwhile fails here.
        .catch(() => {})
        .finally(() => peer.waitingOffers--);
  }
}

function receiveAck<State>(
  channel: ChannelState<State>,
  peer: ChannelPeer,
  { id, receivedAt, sentAt, capabilities, deltaBase }: GroupAck,
  arrivedAt: number,
): void {
  const offer = peer.pending.get(id);
  peer.pending.delete(id);
  const sample = groupPeerClockSample(offer?.sentAt, receivedAt, sentAt, arrivedAt);
  if (sample) {
    try {
      channel.options.onPeerClock?.(peer.carrier, sample);
    } catch {
      // The answer counts all the same.
    }
  }
  peer.isDeltaCapable ||= announcesDeltas(capabilities);
  if (offer) {
    peer.acknowledgedRevision = Math.max(peer.acknowledgedRevision, offer.revision);
    const isNewer = offer.revision >= (peer.acknowledged?.offer.revision ?? 0);
    if (deltaBase === true && peer.isDeltaCapable && isNewer) peer.acknowledged = { id, offer };
  }
  offerState(channel, peer, "state", { trigger: OFFER_TRIGGERS.ack });
  tellOutboundObservers(channel);
}

function receiveResync<State>(channel: ChannelState<State>, peer: ChannelPeer, { id }: GroupResync): void {
  if (!peer.isDeltaCapable || !peer.pending.get(id)?.isDelta) return;
  for (const [pendingId, offer] of peer.pending) if (offer.isDelta) peer.pending.delete(pendingId);
  peer.acknowledged = null;
  offerState(channel, peer, "state", { trigger: OFFER_TRIGGERS.resync, isWhole: true });
}

function receiveFailure<State>(
  channel: ChannelState<State>,
  peer: ChannelPeer,
  { id, message }: GroupFailure,
): void {
  const offer = peer.pending.get(id);
  peer.pending.delete(id);
  channel.options.onError(new Error(message), peer.carrier);
  // The current revision would be refused again; it waits for the next refresh.
  if (offer && offer.revision < channel.safe.revision)
    offerState(channel, peer, "state", { trigger: OFFER_TRIGGERS.error });
}

/** Merges what a peer offers, and answers once that is stored. */
async function takeOffer<State>(
  channel: ChannelState<State>,
  peer: ChannelPeer,
  message: GroupOffer,
  arrivedAt: number,
): Promise<void> {
  const isAttached = () => channel.peers.has(peer);
  if (!isAttached()) return;
  const { options } = channel;
  try {
    const rebuilt = message.kind === "delta" ? readDelta(channel, peer, message) : undefined;
    if (message.kind === "delta" && !rebuilt) return;
    const value = message.kind === "delta" ? rebuilt!.value : message.state;
    // What a delta leads to has been tested on the way.
    const offered = new HeldState(value as State, rebuilt ? { bytes: rebuilt.bytes, isSnapshot: true } : {});
    if (!options.validate(value))
      throw new Error("This device sent an unsupported group. Both groups were kept.");
    if (exceedsLimit(channel, offered)) throw new Error("Sync storage is full. Your data was kept.");
    const known = peer.received.get(message.id);
    if (known && !known.isSameAs(offered))
      throw new Error("This device reused a group message ID for different state.");
    const merged = await timeStage("group.merge", () =>
      options.merge(channel.state.value, offered.value, peer.carrier),
    );
    await commit(channel, merged, { source: "remote", offer: { peer, state: offered } });
    if (!isAttached()) return;

    peer.isDeltaCapable ||= message.kind === "hello" && announcesDeltas(message.capabilities);
    peer.resyncRequests.clear();
    const { isDeltaCapable } = peer;
    const deltaBase = isDeltaCapable && offered.isSnapshot;
    // Where both have the same now, the next one shares with this computer's state all that it doesn't change.
    if (deltaBase)
      rememberReceived(peer, message.id, offered.isSameAs(channel.state) ? channel.state : offered);
    const answer = async () => {
      if (!isAttached()) return;
      await send(channel, peer, {
        protocol: GROUP_PROTOCOL,
        kind: "ack",
        id: message.id,
        ...(validClockTime(message.sentAt) && { receivedAt: arrivedAt, sentAt: readClock(channel) }),
        ...(isDeltaCapable && { capabilities: [GROUP_STATE_DELTA_CAPABILITY], deltaBase }),
      });
      if (message.kind === "hello") offerState(channel, peer, "state", { trigger: OFFER_TRIGGERS.hello });
    };
    // Who has the answer may forget the state. But nobody else waits for the disk; without an answer it is offered again.
    const settling = options.whenSafe?.();
    if (settling === undefined) return await answer();
    peer.unsafeSince ??= arrivedAt;
    if (arrivedAt - peer.unsafeSince >= SLOW_DISK_MS) {
      peer.unsafeSince = arrivedAt; // not at every letter
      throw new Error("ETIMEDOUT: the disk doesn't answer");
    }
    settling
      .then(() => {
        peer.unsafeSince = undefined;
        return answer();
      })
      .catch(() => {});
  } catch (error) {
    const failure = error instanceof Error ? error : new Error("Group synchronization failed.");
    options.onError(failure, peer.carrier);
    if (isAttached()) send(channel, peer, createFailure(message.id, failure.message)).catch(() => {});
  }
}

/** The state that a delta leads to; undefined when there is nothing to do but to wait for another message. */
function readDelta<State>(
  channel: ChannelState<State>,
  peer: ChannelPeer,
  { id, baseId, patch }: GroupDelta,
): ReturnType<typeof applyToSnapshot> | undefined {
  if (!peer.isDeltaCapable) return undefined;
  const base = peer.received.get(baseId);
  if (!base) {
    requestWholeState(channel, peer, id);
    return undefined;
  }
  const state = applyToSnapshot(base, patch);
  if (!state) throw new Error("This device sent an unsupported group delta. Both groups were kept.");
  return state;
}

function requestWholeState<State>(channel: ChannelState<State>, peer: ChannelPeer, id: string): void {
  const { resyncRequests } = peer;
  const now = readClock(channel);
  if (now - peer.resyncWindowStart >= RESYNC_WINDOW_MS) {
    resyncRequests.clear();
    peer.resyncWindowStart = now;
  }
  if (resyncRequests.has(id) || resyncRequests.size >= MAX_RESYNCS) return;
  resyncRequests.add(id);
  send(channel, peer, { protocol: GROUP_PROTOCOL, kind: "resync", id }).catch(() =>
    resyncRequests.delete(id),
  );
}
