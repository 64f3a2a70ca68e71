import { createChannelPeer, type ReplicaConnection } from "./replica/channelPeer.js";
import {
  type ChannelState,
  createChannelState,
  type GroupReplicaChannelOptions,
  readClock,
  runInTurn,
  tellOutboundObservers,
} from "./replica/channelState.js";
import { commit, type Persist } from "./replica/commit.js";
import { OFFER_TRIGGERS, offerState } from "./replica/offer.js";
import { receiveMessage } from "./replica/receive.js";

/** An offer without an answer for so long is lost. */
const OFFER_TIMEOUT_MS = 15_000;

/** Keeps one state equal on this computer and on all that are attached. */
export class GroupReplicaChannel<State> {
  readonly #channel: ChannelState<State>;

  /** Throws when the initial state isn't valid. */
  constructor(options: GroupReplicaChannelOptions<State>) {
    this.#channel = createChannelState(options);
  }

  /** The last stored state, for reading only. */
  get current(): State {
    return this.#channel.state.value;
  }

  /** The newest state that a power cut can't take back, for reading only: others may have no other. */
  get safe(): State {
    return this.#channel.safe.state.value;
  }

  /** Rises with every change for as long as the channel lives. */
  get revision(): number {
    return this.#channel.revision;
  }

  /**
   * Changes the state in turn. Resolves when the result is stored and offered. `persist` stores
   * this one in place of the channel's own way, also when nothing is different.
   */
  mutate(update: (state: State) => State | Promise<State>, persist?: Persist<State>): Promise<void> {
    const channel = this.#channel;
    return runInTurn(channel, async () =>
      commit(channel, await update(channel.state.value), { source: "local", persist }),
    );
  }

  /** Resolves when everything that was to be done at the time of the call is done, or has failed. */
  drain(): Promise<void> {
    return this.#channel.queue.settled();
  }

  /** Resolves when every peer of now has the state of now, or is gone, or the signal aborts. Never fails. */
  waitForOutbound(signal: AbortSignal): Promise<void> {
    const channel = this.#channel;
    const { revision, outboundObservers } = channel;
    const waitedFor = [...channel.peers];
    const isDone = () =>
      signal.aborted ||
      channel.isClosed ||
      waitedFor.every(
        (peer) =>
          !channel.peers.has(peer) ||
          peer.connection.isOpen === false ||
          peer.acknowledgedRevision >= revision,
      );
    return new Promise((resolve) => {
      const check = () => {
        if (!isDone()) return;
        outboundObservers.delete(check);
        signal.removeEventListener("abort", check);
        resolve();
      };
      outboundObservers.add(check);
      signal.addEventListener("abort", check);
      check();
    });
  }

  /** Takes up a link to another computer, until it closes or the returned function is called. */
  attach(connection: ReplicaConnection): () => void {
    const channel = this.#channel;
    const hasIdentity = connection.remoteDeviceId !== "" && connection.remoteFingerprintBase64 !== "";
    if (channel.isClosed || connection.isOpen === false || !hasIdentity) {
      connection.close();
      return () => {};
    }
    const peer = createChannelPeer(connection);
    const subscriptions: (() => void)[] = [];
    peer.detach = () => {
      for (const unsubscribe of subscriptions) unsubscribe();
      if (!channel.peers.delete(peer)) return;
      tellOutboundObservers(channel);
    };
    channel.peers.add(peer);
    subscriptions.push(
      connection.onMessage((message) => receiveMessage(channel, peer, message)),
      connection.onClose(peer.detach),
    );
    offerState(channel, peer, "hello", { trigger: OFFER_TRIGGERS.attach });
    return peer.detach;
  }

  /** Offers once more what got no answer. To be called every few seconds. */
  refresh(): void {
    const channel = this.#channel;
    const now = readClock(channel);
    for (const peer of [...channel.peers]) {
      for (const [id, { sentAt }] of peer.pending)
        if (now - sentAt >= OFFER_TIMEOUT_MS) peer.pending.delete(id);
      offerState(channel, peer, "state", { trigger: OFFER_TRIGGERS.refresh });
    }
  }

  /** Ends the channel and all its links. */
  close(): void {
    const channel = this.#channel;
    if (channel.isClosed) return;
    channel.isClosed = true;
    const peers = [...channel.peers];
    channel.peers.clear();
    for (const peer of peers) {
      peer.detach();
      peer.connection.close();
    }
    tellOutboundObservers(channel);
  }
}
