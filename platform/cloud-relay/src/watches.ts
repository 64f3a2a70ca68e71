import type { WebSocket } from "ws";
import type { Admission } from "./admission.js";
import type { Limits } from "./limits.js";
import { Link } from "./link.js";

const CHANGED = "vantorel.mailbox.changed.v1";
const PEER_PRESENT = "vantorel.mailbox.peer-present.v1";

/** The devices that wait for news of their mailbox. */
export class Watches {
  /** By room, then by socket: the peer token whose mailbox it watches. */
  readonly #rooms = new Map<string, Map<Link, string>>();

  constructor(readonly limits: Limits) {}

  join(socket: WebSocket, { room, peer }: Admission, isOtherPresent: boolean): Link {
    const link = new Link(socket, this.limits);
    const watchers = this.#rooms.get(room) ?? new Map<Link, string>();
    this.#rooms.set(room, watchers.set(link, peer));
    socket.on("close", () => {
      watchers.delete(link);
      if (watchers.size === 0 && this.#rooms.get(room) === watchers) this.#rooms.delete(room);
    });
    link.notify(CHANGED);
    if (isOtherPresent) link.notify(PEER_PRESENT);
    return link;
  }

  /** A record was stored for this device. */
  mailboxChanged(room: string, recipient: string): void {
    for (const [link, peer] of this.#rooms.get(room) ?? []) if (peer === recipient) link.notify(CHANGED);
  }

  /** A device opened its socket: the others in the room may reach it now. */
  peerArrived({ room, peer: arrived }: Admission): void {
    for (const [link, peer] of this.#rooms.get(room) ?? []) if (peer !== arrived) link.notify(PEER_PRESENT);
  }
}
