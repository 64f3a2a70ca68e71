import { startSyncTiming } from "../../../syncTiming.js";
import { SerialQueue } from "../../../values/serialQueue.js";
import {
  createGroupStateDeltaEncoder,
  type GroupStateDelta,
  type GroupStateDeltaEncoder,
} from "../../delta/groupStateDelta.js";
import { GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES } from "../../delta/json.js";
import type { GroupSyncCarrier } from "../../records.js";
import type { GroupPeerClockSample } from "../clockSample.js";
import type { ChannelPeer } from "./channelPeer.js";
import { freezeDeep } from "./freezeDeep.js";
import { HeldState } from "./heldState.js";

export type ChangeSource = "local" | "remote";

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
  readonly onPeer?: (carrier: GroupSyncCarrier, isAttached: boolean) => void;
  /** Whether a peer may have the state. */
  readonly maySend?: (state: State, carrier: GroupSyncCarrier) => boolean;
  /** Of the state's text. */
  readonly maxMessageBytes?: number;
  /**
   * All functions get the state itself, frozen, in place of a copy: for those that alter nothing.
   * Most of a large state then stays the same object from change to change, and needn't be read or tested again.
   */
  readonly sharesState?: boolean;
}

interface Revision {
  readonly state: HeldState;
  readonly revision: number;
}

/** What the steps of a channel work on. */
export interface ChannelState<State> {
  readonly options: GroupReplicaChannelOptions<State>;
  state: HeldState;
  /** Rises with every change. It means nothing to others. */
  revision: number;
  /** The newest state that a power cut can't take back. Others get nothing else. */
  safe: Revision;
  isClosed: boolean;
  snapshotCount: number;
  readonly queue: SerialQueue;
  readonly peers: Set<ChannelPeer>;
  readonly encoder: GroupStateDeltaEncoder;
  /** The last one that was found: mostly all peers have the same state, and get the same difference. */
  lastDelta?: { readonly base: HeldState; readonly next: HeldState; readonly delta: GroupStateDelta | null };
  /** Run whenever a peer has got further, or has gone. */
  readonly outboundObservers: Set<() => void>;
}

export function createChannelState<State>(options: GroupReplicaChannelOptions<State>): ChannelState<State> {
  if (!options.validate(options.initialState)) throw new Error("Invalid group journal.");
  const state = holdState(options, JSON.parse(JSON.stringify(options.initialState)));
  return {
    options,
    state,
    revision: 0,
    safe: { state, revision: 0 },
    isClosed: false,
    snapshotCount: 0,
    queue: new SerialQueue(),
    peers: new Set(),
    encoder: createGroupStateDeltaEncoder(),
    outboundObservers: new Set(),
  };
}

/** A state that nobody else alters, with what is known of it. */
export const holdState = (
  { sharesState }: Pick<GroupReplicaChannelOptions<never>, "sharesState">,
  state: unknown,
  known: { readonly bytes?: number; readonly isSnapshot?: boolean } = {},
): HeldState =>
  new HeldState({
    ...known,
    ...(sharesState ? { value: freezeDeep(state) } : { text: JSON.stringify(state) }),
  });

/** The current state, for one of the owner's functions. */
export const readState = <State>({ state }: ChannelState<State>): State => state.read() as State;

/** The way from one state to another, or null when the whole state has to be sent. */
export function findDelta(
  channel: Pick<ChannelState<never>, "encoder" | "lastDelta">,
  base: HeldState,
  next: HeldState,
): GroupStateDelta | null {
  const { encoder, lastDelta } = channel;
  if (lastDelta?.base === base && lastDelta.next === next) return lastDelta.delta;
  const delta = next.value === undefined ? encoder.create(base.text, next.text) : next.findDeltaFrom(base);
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
