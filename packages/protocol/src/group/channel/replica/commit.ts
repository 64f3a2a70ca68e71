import { recordSyncWireDiagnostic, syncWireChangeMask, timeStage } from "../../../syncTiming.js";
import { isRecord } from "../../../values/primitives.js";
import type { ChannelPeer } from "./channelPeer.js";
import {
  type ChangeSource,
  type ChannelState,
  exceedsLimit,
  findDelta,
  tellOutboundObservers,
} from "./channelState.js";
import { HeldState } from "./heldState.js";
import { offerToAll } from "./offer.js";

export type Persist<State> = (state: State) => void | Promise<void>;

/** Where a state comes from. */
interface Origin<State> {
  readonly source: ChangeSource;
  /** Who offered what. */
  readonly offer?: { readonly peer: ChannelPeer; readonly state: HeldState<State> };
  /** Stores in place of the channel's own way, also when nothing is different. */
  readonly persist?: Persist<State>;
}

/** Makes a state the current one, and offers it once it is safe. When it can't be stored, all stays as it was. */
export async function commit<State>(
  channel: ChannelState<State>,
  next: State,
  { source, offer, persist }: Origin<State>,
): Promise<void> {
  const { options } = channel;
  if (!timeStage("group.validate", () => options.validate(next)))
    throw new Error("Invalid replicated group state.");
  // Mostly a merge leads to what was offered.
  const known = [channel.state, offer?.state].find((held) => held?.value === next);
  const state = known ?? new HeldState(next);
  // The peers are about to get it, and here it tells how long the text is.
  if (!known) findDelta(channel, channel.state, state);
  const isSame = state.isSameAs(channel.state);
  recordCommit(channel, next, { source, state, isSame, offered: offer?.state });
  if (isSame) {
    if (persist) await persist(state.value);
    if (offer) rememberOfferedState(channel, offer);
    return;
  }
  if (exceedsLimit(channel, state)) throw new Error("Sync storage is full. Your data was kept.");
  await timeStage("group.persist", () => (persist ?? options.persist)(state.value));
  channel.state = state;
  const revision = ++channel.revision;
  const settling = options.whenSafe?.();
  if (settling === undefined) channel.safe = { state, revision };
  if (offer) rememberOfferedState(channel, offer);
  timeStage("group.onState", () => options.onState(state.value, source, offer?.peer.carrier));
  const offerSafe = () => timeStage("group.broadcast", () => offerToAll(channel));
  if (settling === undefined) return offerSafe();
  // The next changes don't wait for that. Those that become safe at the same time go out together.
  settling
    .then(() => {
      if (revision > channel.safe.revision) channel.safe = { state, revision };
    })
    .then(offerSafe)
    .catch(options.onError);
}

/** A peer whose state is the result isn't sent it back. */
function rememberOfferedState<State>(
  channel: ChannelState<State>,
  { peer, state }: NonNullable<Origin<State>["offer"]>,
): void {
  const { revision } = channel;
  if (!channel.peers.has(peer) || !state.isSameAs(channel.state)) return;
  peer.acknowledgedRevision = Math.max(peer.acknowledgedRevision, revision);
  tellOutboundObservers(channel);
}

const STATE_KEYS = ["document", "control", "merges", "documentMappings"];
const DOCUMENT_KEYS = [
  "notes",
  "clock",
  "liveId",
  "documentVersion",
  "history",
  "deletedPinIds",
  "deletedHistoryIds",
  "defaultColor",
  "timer",
  "importedPinIds",
];
const CONTROL_KEYS = [
  "members",
  "removals",
  "aliases",
  "operations",
  "clock",
  "committedMergeIds",
  "groupId",
  "incarnationId",
];

function recordCommit<State>(
  channel: ChannelState<State>,
  next: State,
  {
    source,
    state,
    isSame,
    offered,
  }: { source: ChangeSource; state: HeldState; isSame: boolean; offered?: HeldState },
): void {
  recordSyncWireDiagnostic("wire.commit", () => {
    const [before, after] = [channel.state.value, next].map(
      (state): Record<string, unknown> => (isRecord(state) ? state : {}),
    );
    const changes = (key: "document" | "control", keys: readonly string[]) =>
      syncWireChangeMask(before![key] as object, after![key] as object, keys);
    return {
      source: source === "local" ? 1 : 2,
      bytes: state.bytes,
      revision: channel.revision,
      peers: channel.peers.size,
      equal: isSame ? 1 : 0,
      equalOffered: offered && state.isSameAs(offered) ? 1 : 0,
      changes: syncWireChangeMask(before, after, STATE_KEYS),
      documentChanges: changes("document", DOCUMENT_KEYS),
      controlChanges: changes("control", CONTROL_KEYS),
    };
  });
}
