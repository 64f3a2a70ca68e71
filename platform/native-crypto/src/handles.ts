import { randomBytes } from "node:crypto";
import { NativeCryptoError } from "./nativeCryptoError.js";
import type { HandshakeState } from "./noise/handshakeState.js";
import type { ClientLogin, Invitation, PairingKeys, ServerLogin } from "./opaque.js";
import type { SecureChannel } from "./secureChannel.js";

/** What a handle can stand for. Each step takes its own kind only, so that none can be left out. */
export interface Held {
  invitation: Invitation;
  serverLogin: ServerLogin;
  clientLogin: ClientLogin;
  serverKeys: PairingKeys;
  clientKeys: PairingKeys;
  serverNoise: HandshakeState;
  clientNoise: HandshakeState;
  reconnectInitiator: HandshakeState;
  reconnectResponder: HandshakeState;
  channel: SecureChannel;
}

interface Entry {
  readonly kind: keyof Held;
  readonly value: Held[keyof Held];
}

/** The secrets of running exchanges, known outside by random names alone. */
export class Handles {
  readonly #entries = new Map<string, Entry>();

  add<Kind extends keyof Held>(kind: Kind, value: Held[Kind]): string {
    const handle = randomBytes(16).toString("base64url");
    this.#entries.set(handle, { kind, value });
    return handle;
  }

  /** What the handle stands for; it stays. */
  get<Kind extends keyof Held>(kind: Kind, handle: string): Held[Kind] {
    const entry = this.#entries.get(handle);
    if (entry?.kind !== kind) throw new NativeCryptoError("invalid_handle");
    return entry.value as Held[Kind];
  }

  /** What the handle stands for; it is used up from now on, whatever becomes of the step. */
  take<Kind extends keyof Held>(kind: Kind, handle: string): Held[Kind] {
    const value = this.get(kind, handle);
    this.#entries.delete(handle);
    return value;
  }

  /** Overwrites the keys and forgets the handle; false when there was none. */
  drop(handle: string): boolean {
    const entry = this.#entries.get(handle);
    if (entry && "wipe" in entry.value) entry.value.wipe();
    return this.#entries.delete(handle);
  }

  clear(): void {
    for (const handle of [...this.#entries.keys()]) this.drop(handle);
  }
}
