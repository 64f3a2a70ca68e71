import { WebSocket } from "ws";
import type { Limits } from "./limits.js";

const HEARTBEAT_REQUEST = "vantorel.relay.heartbeat.v1";
const HEARTBEAT_RESPONSE = "vantorel.relay.heartbeat-ack.v1";

/**
 * What is handed to the operating system at a time. The rest waits here, so that a heartbeat answer passes
 * it: behind megabytes it would come too late, and the caller would give up a connection that works.
 */
const HANDED_OVER_BYTES = 65_536;
/** What a waiting frame costs beside its bytes; a million empty frames are not free. */
const FRAME_COST_BYTES = 256;
/** Half the time in which a caller expects the answer to its heartbeat. */
const VOUCH_INTERVAL_MS = 1_000;

/** One accepted socket: its outgoing frames in order, its heartbeat and its signs of life. */
export class Link {
  /** Called once, when half of what a congested link may hold has gone out. */
  onRoom: (() => void) | null = null;
  readonly #queue: Buffer[] = [];
  #next = 0;
  #queuedBytes = 0;
  #end: { code: number; reason: string } | null = null;
  #heard = true;
  /** Frames that have gone out; and how many it were at the last look. */
  #sent = 0;
  #sentBefore = 0;
  /** The slow receiver for whom this end is paused, and what it had taken at the last look. */
  #waitsFor: { receiver: Link; sentBefore: number } | null = null;
  #asksForHeartbeats = false;
  #vouching: NodeJS.Timeout | undefined;

  constructor(
    readonly socket: WebSocket,
    readonly limits: Limits,
    onFrame: (frame: Buffer) => void = () => {},
  ) {
    // Without a listener a peer's broken frame would end the process. The close event follows on its own.
    socket.on("error", () => {});
    socket.on("pong", () => {
      this.#heard = true;
    });
    socket.on("message", (data: Buffer, isBinary: boolean) => {
      this.#heard = true;
      if (isBinary) onFrame(data);
      else if (data.toString() === HEARTBEAT_REQUEST) {
        this.#asksForHeartbeats = true;
        this.notify(HEARTBEAT_RESPONSE);
      }
    });
    socket.on("close", () => clearInterval(this.#vouching));
  }

  get isCongested(): boolean {
    return this.#queuedBytes > this.limits.bufferedBytes;
  }

  /** Sends a frame after all earlier ones. */
  send(frame: Buffer): void {
    if (this.#end) return;
    this.#queue.push(frame);
    this.#queuedBytes += frame.length + FRAME_COST_BYTES;
    this.#pump();
  }

  /** Sends a text of the service's own, ahead of the frames that wait. */
  notify(text: string): void {
    if (this.socket.readyState !== WebSocket.OPEN) return;
    // Whoever asks and asks but never reads would fill the memory with answers.
    if (this.socket.bufferedAmount > this.limits.bufferedBytes) this.socket.terminate();
    else this.socket.send(text);
  }

  /** Closes the socket once everything sent before has gone out. */
  finish(code: number, reason: string): void {
    this.#end ??= { code, reason };
    // A socket that isn't read never sees the other side's answer to the close.
    this.resume();
    this.#pump();
  }

  /**
   * Reads no more until `resume`, since that receiver is slow. The device's heartbeats then wait unread behind its
   * frames, and it would give up a connection that works; so one that has asked before is answered unasked.
   */
  pause(receiver: Link): void {
    if (this.socket.isPaused) return;
    this.socket.pause();
    this.#waitsFor = { receiver, sentBefore: -1 };
    if (!this.#asksForHeartbeats) return;
    this.notify(HEARTBEAT_RESPONSE);
    this.#vouching = setInterval(() => this.notify(HEARTBEAT_RESPONSE), VOUCH_INTERVAL_MS);
  }

  resume(): void {
    clearInterval(this.#vouching);
    this.#waitsFor = null;
    if (this.socket.isPaused) this.socket.resume();
  }

  /** Called at every ping interval: ends a socket that has shown no life since the last call. */
  checkLife(): void {
    // A slow receiver can't answer a ping behind its backlog, but the backlog shrinks.
    const isDraining =
      this.#sent !== this.#sentBefore && (this.#queuedBytes > 0 || this.socket.bufferedAmount > 0);
    if (!this.#heard && !isDraining && !this.#waitsFor) {
      this.socket.terminate();
      return;
    }
    // Two ends that both read nothing would otherwise hold their backlogs for ever.
    if (this.#waitsFor) {
      const { receiver, sentBefore } = this.#waitsFor;
      if (receiver.#sent === sentBefore) receiver.socket.terminate();
      this.#waitsFor.sentBefore = receiver.#sent;
    }
    this.#heard = false;
    this.#sentBefore = this.#sent;
    if (this.socket.readyState === WebSocket.OPEN) this.socket.ping();
  }

  readonly #onSent = (): void => {
    this.#sent++;
    if (this.#queuedBytes > 0 || this.#end) this.#pump();
  };

  #pump(): void {
    const { socket } = this;
    while (
      this.#next < this.#queue.length &&
      socket.readyState === WebSocket.OPEN &&
      socket.bufferedAmount < HANDED_OVER_BYTES
    ) {
      const frame = this.#queue[this.#next++]!;
      this.#queuedBytes -= frame.length + FRAME_COST_BYTES;
      socket.send(frame, this.#onSent);
    }
    if (this.#next === this.#queue.length || socket.readyState !== WebSocket.OPEN) {
      this.#queue.length = this.#next = this.#queuedBytes = 0;
      if (this.#end) socket.close(this.#end.code, this.#end.reason);
    } else if (this.#next > 1024) {
      this.#queue.splice(0, this.#next);
      this.#next = 0;
    }
    if (this.onRoom && this.#queuedBytes <= this.limits.bufferedBytes / 2) {
      const { onRoom } = this;
      this.onRoom = null;
      onRoom();
    }
  }
}
