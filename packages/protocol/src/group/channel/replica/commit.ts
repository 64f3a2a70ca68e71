import { recordSyncWireDiagnostic, syncWireChangeMask, timeStage } from "../../../syncTiming.js";
import { isRecord } from "../../../values/primitives.js";
import { groupStateDeltaBytes, sameJson } from "../../delta/json.js";
import type { ChannelPeer } from "./channelPeer.js";
import {
  type ChangeSource,
  type ChannelState,
  exceedsLimit,
  readState,
  tellOutboundObservers,
} from "./channelState.js";
import { freezeDeep } from "./freezeDeep.js";
import { offerToAll } from "./offer.js";

export type Persist<State> = (state: State) => void | Promise<void>;

/** Where a state comes from. */
interface Origin<State> {
  readonly source: ChangeSource;
  /** Who offered what, and its exact text. */
  readonly offer?: { readonly peer: ChannelPeer; readonly value: unknown; readonly text: string };
  /** Stores in place of the channel's own way, also when nothing is different. */
  readonly persist?: Persist<State>;
}

/** Makes a state the current one once it is stored, and offers it. When that fails, all stays as it was. */
export async function commit<State>(
  channel: ChannelState<State>,
  next: State,
  { source, offer, persist }: Origin<State>,
): Promise<void> {
  const { options } = channel;
  if (!timeStage("group.validate", () => options.validate(next)))
    throw new Error("Invalid replicated group state.");
  // Mostly a merge leads to what was offered, and to compare is much faster than to write.
  const text = offer && sameJson(next, offer.value) ? offer.text : JSON.stringify(next);
  const isSame = text === channel.text;
  recordCommit(channel, next, { source, text, isSame, offered: offer?.text });
  if (isSame) {
    if (persist) await persistVerified(channel, next, text, persist);
    if (offer) rememberOfferedState(channel, offer);
    return;
  }
  if (exceedsLimit(channel, text)) throw new Error("Sync storage is full. Your data was kept.");
  await timeStage("group.persist", () => persistVerified(channel, next, text, persist ?? options.persist));
  channel.text = text;
  if (options.sharesState) channel.shared = next;
  channel.revision++;
  if (offer) rememberOfferedState(channel, offer);
  timeStage("group.onState", () => options.onState(readState(channel), source, offer?.peer.carrier));
  timeStage("group.broadcast", () => offerToAll(channel));
}

async function persistVerified<State>(
  { options }: ChannelState<State>,
  next: State,
  text: string,
  persist: Persist<State>,
): Promise<void> {
  // What is frozen is stored as it is.
  if (options.sharesState) return persist(freezeDeep(next));
  const state = JSON.parse(text) as State;
  await persist(state);
  if (JSON.stringify(state) !== text)
    throw new Error("The persisted group state could not be verified. Synchronization was not advanced.");
}

/** A peer whose state is the result isn't sent it back. */
function rememberOfferedState<State>(
  channel: ChannelState<State>,
  { peer, text }: NonNullable<Origin<State>["offer"]>,
): void {
  const { revision } = channel;
  if (!channel.peers.has(peer) || text !== channel.text) return;
  peer.acknowledgedRevision = Math.max(peer.acknowledgedRevision, revision);
  for (const [id, pending] of peer.pending) if (pending.revision <= revision) peer.pending.delete(id);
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
    text,
    isSame,
    offered,
  }: { source: ChangeSource; text: string; isSame: boolean; offered?: string },
): void {
  recordSyncWireDiagnostic("wire.commit", () => {
    const [before, after] = [readState(channel), next].map(
      (state): Record<string, unknown> => (isRecord(state) ? state : {}),
    );
    const changes = (key: "document" | "control", keys: readonly string[]) =>
      syncWireChangeMask(before![key] as object, after![key] as object, keys);
    return {
      source: source === "local" ? 1 : 2,
      bytes: groupStateDeltaBytes(text),
      revision: channel.revision,
      peers: channel.peers.size,
      equal: isSame ? 1 : 0,
      equalOffered: text === offered ? 1 : 0,
      changes: syncWireChangeMask(before, after, STATE_KEYS),
      documentChanges: changes("document", DOCUMENT_KEYS),
      controlChanges: changes("control", CONTROL_KEYS),
    };
  });
}
