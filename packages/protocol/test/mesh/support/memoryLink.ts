/*
 * Joins two computers in memory, so that mesh code can run without sockets. createLink makes both
 * ends and points them at each other. What one end sends is noted in its own list of sent values
 * and reaches the message handlers of the other a microtask later. Closing either end closes both.
 */
import type { GroupMeshRoute } from "../../../src/mesh/records.js";
import { addHandler, type GroupPeerConnection } from "../../../src/v2/transport/peerConnection.js";

/** One end of a link in memory. */
export class MemoryLink implements GroupPeerConnection {
  readonly transport = "cloud";
  isOpen = true;
  other?: MemoryLink;
  readonly sent: unknown[] = [];
  readonly #messageHandlers = new Set<(value: unknown) => void>();
  readonly #closeHandlers = new Set<() => void>();

  constructor(readonly profile: GroupPeerConnection["profile"]) {}

  get remoteDeviceId(): string {
    return this.profile.remoteDeviceId;
  }
  get remoteFingerprintBase64(): string {
    return this.profile.remoteFingerprintBase64;
  }
  async send(value: unknown): Promise<void> {
    if (!this.isOpen) throw new Error("secure_socket_not_open");
    this.sent.push(value);
    // The receiver's handlers run after the sender's synchronous code, not within it. The value
    // itself is handed over, not a copy, and it is dropped if the other end has closed in the
    // meantime.
    queueMicrotask(() => this.other?.receive(value));
  }
  async flush(): Promise<void> {}
  receive(value: unknown): void {
    if (this.isOpen) for (const handler of [...this.#messageHandlers]) handler(value);
  }
  onMessage(handler: (value: unknown) => void): () => void {
    return addHandler(this.#messageHandlers, handler);
  }
  onClose(handler: () => void): () => void {
    return addHandler(this.#closeHandlers, handler);
  }
  close(): void {
    if (!this.isOpen) return;
    // Set before anything is called: the other end calls close here in turn, and the check above
    // then ends the round.
    this.isOpen = false;
    for (const handler of [...this.#closeHandlers]) handler();
    this.other?.close();
  }
}

/** A link in memory between the two ends of a route, in use at neither of them. */
export function createLink([left, right]: readonly [GroupMeshRoute, GroupMeshRoute]): [
  MemoryLink,
  MemoryLink,
] {
  const ends: [MemoryLink, MemoryLink] = [new MemoryLink(left.profile), new MemoryLink(right.profile)];
  ends[0].other = ends[1];
  ends[1].other = ends[0];
  return ends;
}
