import type { WebSocket } from "ws";
import type { Admission } from "./admission.js";
import type { Limits } from "./limits.js";
import { Link } from "./link.js";

interface Close {
  readonly code: number;
  readonly reason: string;
}

const ROOM_RESET: Close = { code: 4001, reason: "Room reset" };
const DEVICE_REMOVED: Close = { code: 4002, reason: "Device removed" };

interface Room {
  readonly name: string;
  readonly session: string;
  /** At most two, by peer token. */
  readonly ends: Map<string, End>;
  /** Whether a frame has crossed. Until then an end that leaves changes nothing for the other. */
  used: boolean;
}

interface End {
  readonly peer: string;
  readonly link: Link;
  partner: End | null;
  /** False once the socket was replaced or sent away: what it still says is for nobody. */
  isPresent: boolean;
  /** Sent before the other end was there. They go with their socket: nobody gets half a dead handshake. */
  readonly early: Buffer[];
  earlyBytes: number;
}

/**
 * What the end that stays is told. A joiner must learn why its handshake was refused (4403); but 4002 means
 * to a desktop that its phone was removed for good, so no peer may ever make the service say it.
 */
function closeForPartner(code: number, reason: string): Close {
  const isPassedOn = code === 1000 || (code >= 3000 && code <= 4999);
  return isPassedOn && code !== DEVICE_REMOVED.code ? { code, reason } : ROOM_RESET;
}

/** Joins the two ends of each room and passes their frames on, unread and in order. */
export class Rendezvous {
  readonly #rooms = new Map<string, Room>();

  constructor(readonly limits: Limits) {}

  /** Takes an accepted socket; the returned link is the caller's to check for life. */
  join(socket: WebSocket, { room: name, session, peer }: Admission): Link {
    const room = this.#rooms.get(name) ?? { name, session, ends: new Map<string, End>(), used: false };
    const end: End = {
      peer,
      link: new Link(socket, this.limits, (frame) => this.#forward(room, end, frame)),
      partner: null,
      isPresent: false,
      early: [],
      earlyBytes: 0,
    };
    const older = room.ends.get(peer);
    if (older) this.#dismiss(room, older, { code: 1000, reason: "Superseded" });
    if (room.ends.size === 2) {
      end.link.finish(1013, "Room full");
      return end.link;
    }
    const [partner = null] = room.ends.values();
    this.#rooms.set(name, room);
    room.ends.set(peer, end);
    end.isPresent = true;
    end.partner = partner;
    socket.on("close", (code, reason) => this.#leave(room, end, closeForPartner(code, reason.toString())));
    if (partner) {
      partner.partner = end;
      for (const frame of partner.early.splice(0)) this.#forward(room, partner, frame);
    }
    return end.link;
  }

  /** Whether a device other than `peer` holds a socket in the room. */
  hasOther(room: string, peer: string): boolean {
    return [...(this.#rooms.get(room)?.ends.keys() ?? [])].some((other) => other !== peer);
  }

  /** Tells a device that its listener was removed for good. */
  remove(roomName: string, peer: string): void {
    const room = this.#rooms.get(roomName);
    const end = room?.ends.get(peer);
    if (room && end) this.#dismiss(room, end, DEVICE_REMOVED);
  }

  /** Closes every socket of a session, so that its devices start anew. */
  resetRoom(session: string): void {
    for (const room of [...this.#rooms.values()])
      if (room.session === session)
        for (const end of [...room.ends.values()]) this.#dismiss(room, end, ROOM_RESET);
  }

  #forward(room: Room, end: End, frame: Buffer): void {
    if (!end.isPresent) return;
    if (!end.partner) {
      this.#keep(room, end, frame);
      return;
    }
    room.used = true;
    const { link } = end.partner;
    link.send(frame);
    if (link.isCongested) {
      end.link.pause(link);
      link.onRoom = () => end.link.resume();
    }
  }

  #keep(room: Room, end: End, frame: Buffer): void {
    const { waitingFrames, waitingBytes } = this.limits;
    if (end.early.length >= waitingFrames || end.earlyBytes + frame.length > waitingBytes) {
      this.#dismiss(room, end, { code: 1013, reason: "Too much waiting" });
      return;
    }
    end.early.push(frame);
    end.earlyBytes += frame.length;
  }

  #dismiss(room: Room, end: End, { code, reason }: Close): void {
    this.#leave(room, end, ROOM_RESET);
    end.link.finish(code, reason);
  }

  /** Takes an end out of its room, and with it the other one when they have talked. */
  #leave(room: Room, end: End, forPartner: Close): void {
    if (!end.isPresent) return;
    end.isPresent = false;
    room.ends.delete(end.peer);
    const { partner } = end;
    if (partner) {
      partner.partner = end.partner = null;
      if (room.used) this.#dismiss(room, partner, forPartner);
    }
    room.used = false;
    if (room.ends.size === 0) this.#rooms.delete(room.name);
  }
}
