import { startSyncTiming } from "../../../syncTiming.js";
import { SerialQueue } from "../../../values/serialQueue.js";
import type { GroupStateDelta } from "../../delta/groupStateDelta.js";
import { GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES } from "../../delta/json.js";
import type { GroupSyncCarrier } from "../../records.js";
import type { GroupPeerClockSample } from "../clockSample.js";
import type { ChannelPeer } from "./channelPeer.js";
import { HeldState } from "./heldState.js";

export type ChangeSource = "local" | "remote";

/** All functions get the state itself, frozen: most of a large one stays the same object from change to change. */
export interface GroupReplicaChannelOptions<State> {
  /** Stored already. */
  readonly initialState: State;
  readonly createId: () => string;
  readonly validate: (state: unknown) => boolean;
  /** The current state with what a peer offers. */
  readonly merge: (current: State, offered: State, carrier: GroupSyncCarrier) => State | Promise<State>;
  /** Stores the state, which counts from then on. Others hear of it when it is safe. */
  readonly persist: (state: State) => void | Promise<void>;
  /** Resolves when a power cut can't take what is stored by now; undefined when it can't already. */
  readonly whenSafe?: () => Promise<void> | undefined;
  readonly onState: (state: State, source: ChangeSource, carrier?: GroupSyncCarrier) => void;
  readonly onError: (error: Error, carrier?: GroupSyncCarrier) => void;
  readonly now?: () => number;
  readonly onPeerClock?: (carrier: GroupSyncCarrier, sample: GroupPeerClockSample) => void;
  /** Whether a peer may have the state. */
  readonly maySend?: (state: State, carrier: GroupSyncCarrier) => boolean;
  /** Of the state's text. */
  readonly maxMessageBytes?: number;
}

interface Revision<State> {
  readonly state: HeldState<State>;
  readonly revision: number;
}

/** What the steps of a channel work on. */
export interface ChannelState<State> {
  readonly options: GroupReplicaChannelOptions<State>;
  state: HeldState<State>;
  /** Rises with every change. It means nothing to others. */
  revision: number;
  /** The newest state that a power cut can't take back. Others get nothing else. */
  safe: Revision<State>;
  isClosed: boolean;
  readonly queue: SerialQueue;
  readonly peers: Set<ChannelPeer>;
  /** The last one that was found: mostly all peers have the same state, and get the same difference. */
  lastDelta?: { readonly base: HeldState; readonly next: HeldState; readonly delta: GroupStateDelta | null };
  /** Run whenever a peer has got further, or has gone. */
  readonly outboundObservers: Set<() => void>;
}

export function createChannelState<State>(options: GroupReplicaChannelOptions<State>): ChannelState<State> {
  if (!options.validate(options.initialState)) throw new Error("Invalid group journal.");
  const state = new HeldState<State>(JSON.parse(JSON.stringify(options.initialState)));
  return {
    options,
    state,
    revision: 0,
    safe: { state, revision: 0 },
    isClosed: false,
    queue: new SerialQueue(),
    peers: new Set(),
    outboundObservers: new Set(),
  };
}

/** The way from one state to another, or null when the whole state has to be sent. */
export function findDelta(
  channel: Pick<ChannelState<never>, "lastDelta">,
  base: HeldState,
  next: HeldState,
): GroupStateDelta | null {
  const { lastDelta } = channel;
  if (lastDelta?.base === base && lastDelta.next === next) return lastDelta.delta;
  const delta = next.findDeltaFrom(base);
  channel.lastDelta = { base, next, delta };
  return delta;
}

export const readClock = ({ options: { now = Date.now } }: { options: { now?: () => number } }): number =>
  now();

export const exceedsLimit = (
  {
    options: { maxMessageBytes = GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES },
  }: { options: { maxMessageBytes?: number } },
  { bytes }: HeldState,
): boolean => bytes > maxMessageBytes;

export const tellOutboundObservers = ({
  outboundObservers,
}: Pick<ChannelState<never>, "outboundObservers">) => {
  for (const observer of [...outboundObservers]) observer();
};

/** Changes of the state happen one after another, each until it is stored and offered. */
export function runInTurn<State, Result>(
  channel: ChannelState<State>,
  task: () => Result | Promise<Result>,
): Promise<Result> {
  const stopWaiting = startSyncTiming("group.queueWait");
  return channel.queue.run(() => {
    stopWaiting?.();
    if (channel.isClosed) throw new Error("Group synchronization is closed.");
    return task();
  });
}
