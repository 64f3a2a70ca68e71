import { timingSafeEqual } from "node:crypto";
import { type Admission, digest } from "./admission.js";
import type { Limits } from "./limits.js";
import type { Shelf } from "./shelf.js";

interface Registration {
  readonly room: string;
  /** The peer token of the listener that the secret removes. */
  readonly peer: string;
  readonly secretDigest: string;
  readonly origin: string;
  readonly isCommitted: boolean;
}

/** Digests have one length, so the comparison tells nothing about the secret. */
const matches = (registration: Registration, secret: string) =>
  timingSafeEqual(Buffer.from(registration.secretDigest), Buffer.from(digest(secret)));

/** Remembers for good who may remove which listener, and which ones are removed. */
export class Removals {
  /** By room, then by the listener's peer token. */
  readonly #rooms = new Map<string, Map<string, Registration>>();
  readonly #countByOrigin = new Map<string, number>();
  #lastChange: Promise<unknown> = Promise.resolve();

  constructor(
    readonly limits: Limits,
    readonly shelf: Shelf,
  ) {}

  async load(): Promise<void> {
    for await (const { content } of this.shelf.entries()) {
      try {
        this.#set(JSON.parse(content.toString()));
      } catch {
        // Not one of ours.
      }
    }
  }

  isCommitted({ room, peer }: Admission): boolean {
    return this.#rooms.get(room)?.get(peer)?.isCommitted ?? false;
  }

  /** Binds a secret to the listener that registers it. The same secret again succeeds, removed or not. */
  register(
    { room, peer }: Admission,
    secret: string,
    origin: string,
  ): Promise<"registered" | "conflict" | "too-many"> {
    return this.#inTurn(async () => {
      const known = this.#rooms.get(room)?.get(peer);
      if (known) return matches(known, secret) ? "registered" : "conflict";
      if ((this.#countByOrigin.get(origin) ?? 0) >= this.limits.registrationsPerAddress) return "too-many";
      await this.#save({ room, peer, secretDigest: digest(secret), origin, isCommitted: false });
      return "registered";
    });
  }

  /** Commits the removal of the room's listener that the secret belongs to; resolves to its peer token. */
  commit(room: string, secret: string): Promise<{ peer: string } | "unknown" | "refused"> {
    return this.#inTurn(async () => {
      const registrations = [...(this.#rooms.get(room)?.values() ?? [])];
      if (registrations.length === 0) return "unknown";
      const registration = registrations.find((one) => matches(one, secret));
      if (!registration) return "refused";
      if (!registration.isCommitted) await this.#save({ ...registration, isCommitted: true });
      return { peer: registration.peer };
    });
  }

  /** One change at a time: nobody is told of a registration that is still being written. */
  #inTurn<T>(change: () => Promise<T>): Promise<T> {
    const done = this.#lastChange.then(change);
    this.#lastChange = done.catch(() => {});
    return done;
  }

  async #save(registration: Registration): Promise<void> {
    const name = Buffer.from(digest(registration.room, registration.peer), "base64url").toString("hex");
    await this.shelf.put(Buffer.from(JSON.stringify(registration)), name);
    this.#set(registration);
  }

  #set(registration: Registration): void {
    const { room, peer, origin } = registration;
    const listeners = this.#rooms.get(room) ?? new Map<string, Registration>();
    this.#rooms.set(room, listeners);
    if (!listeners.has(peer)) this.#countByOrigin.set(origin, (this.#countByOrigin.get(origin) ?? 0) + 1);
    listeners.set(peer, registration);
  }
}
