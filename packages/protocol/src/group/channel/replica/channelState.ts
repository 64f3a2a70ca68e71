import { startSyncTiming } from "../../../syncTiming.js";
import { SerialQueue } from "../../../values/serialQueue.js";
import { createGroupStateDeltaEncoder, type GroupStateDeltaEncoder } from "../../delta/groupStateDelta.js";
import { GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES, groupStateDeltaBytes } from "../../delta/json.js";
import type { GroupSyncCarrier } from "../../records.js";
import type { GroupPeerClockSample } from "../clockSample.js";
import type { ChannelPeer } from "./channelPeer.js";
import { freezeDeep } from "./freezeDeep.js";

export type ChangeSource = "local" | "remote";

export interface GroupReplicaChannelOptions<State> {
  /** Stored already. */
  readonly initialState: State;
  readonly createId: () => string;
  readonly validate: (state: unknown) => boolean;
  /** The current state with what a peer offers. */
  readonly merge: (current: State, offered: State, carrier: GroupSyncCarrier) => State | Promise<State>;
  /** Resolves when the state outlives a crash. */
  readonly persist: (state: State) => void | Promise<void>;
  /** Resolves when what was stored outlives a power cut as well, where `persist` doesn't wait for that. */
  readonly whenDurable?: () => Promise<void>;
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

/** What the steps of a channel work on. */
export interface ChannelState<State> {
  readonly options: GroupReplicaChannelOptions<State>;
  /** Exactly what is stored; everything that leaves the channel is read from it. */
  text: string;
  /** The same as an object, while it is shared. */
  shared: State | undefined;
  /** Rises with every change. It means nothing to others. */
  revision: number;
  isClosed: boolean;
  snapshotCount: number;
  readonly queue: SerialQueue;
  readonly peers: Set<ChannelPeer>;
  readonly encoder: GroupStateDeltaEncoder;
  /** Run whenever a peer has got further, or has gone. */
  readonly outboundObservers: Set<() => void>;
}

export function createChannelState<State>(options: GroupReplicaChannelOptions<State>): ChannelState<State> {
  if (!options.validate(options.initialState)) throw new Error("Invalid group journal.");
  const text = JSON.stringify(options.initialState);
  return {
    options,
    text,
    shared: options.sharesState ? freezeDeep(JSON.parse(text) as State) : undefined,
    revision: 0,
    isClosed: false,
    snapshotCount: 0,
    queue: new SerialQueue(),
    peers: new Set(),
    encoder: createGroupStateDeltaEncoder(),
    outboundObservers: new Set(),
  };
}

/** The current state, for one of the owner's functions. */
export const readState = <State>({ shared, text }: ChannelState<State>): State =>
  shared ?? (JSON.parse(text) as State);

export const readClock = ({ options: { now = Date.now } }: { options: { now?: () => number } }): number =>
  now();

export function exceedsLimit(
  {
    options: { maxMessageBytes = GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES },
  }: { options: { maxMessageBytes?: number } },
  text: string,
): boolean {
  // A code unit takes at most three bytes, so most texts needn't be measured.
  return text.length * 3 > maxMessageBytes && groupStateDeltaBytes(text) > maxMessageBytes;
}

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
