import { type Aead, aead, TAG_BYTES } from "./aead.js";
import type { CipherState } from "./cipherState.js";
import { dh, generateKeyPair, KEY_BYTES, type KeyPair } from "./keyPair.js";
import { SymmetricState } from "./symmetricState.js";

const EMPTY = new Uint8Array(0);

type Token = "e" | "s" | "ee" | "es" | "se" | "psk";

/** Sections 7.5 and 9.4: what each of the three messages does, in order. */
const PATTERNS = {
  Noise_XX_25519_ChaChaPoly_SHA256: [["e"], ["e", "ee", "s", "es"], ["s", "se"]],
  Noise_XXpsk3_25519_ChaChaPoly_SHA256: [["e"], ["e", "ee", "s", "es"], ["s", "se", "psk"]],
} as const satisfies Record<string, readonly (readonly Token[])[]>;

export interface HandshakeOptions {
  readonly pattern: keyof typeof PATTERNS;
  readonly initiator: boolean;
  readonly prologue: Uint8Array;
  /** The own long-term key. */
  readonly s: KeyPair;
  /** Only, and always, for the pattern with "psk". */
  readonly psk?: Uint8Array;
  /** Fixed by the test vectors alone; a fresh one otherwise. */
  readonly e?: KeyPair;
  readonly aead?: Aead;
}

/** Section 5.3 of the Noise protocol framework. A failed step ends the handshake. */
export class HandshakeState {
  readonly #symmetric: SymmetricState;
  readonly #messages: readonly (readonly Token[])[];
  readonly #e: KeyPair;
  #re: Uint8Array = EMPTY;
  #rs: Uint8Array = EMPTY;
  #next = 0;

  constructor(readonly options: HandshakeOptions) {
    this.#messages = PATTERNS[options.pattern];
    this.#symmetric = new SymmetricState(options.pattern, options.aead ?? aead);
    this.#e = options.e ?? generateKeyPair();
    this.#symmetric.mixHash(options.prologue);
  }

  get handshakeHash(): Uint8Array {
    return this.#symmetric.handshakeHash;
  }

  /** The other end's long-term key, once its message has been read. */
  get remoteStatic(): Uint8Array {
    return this.#rs;
  }

  writeMessage(payload: Uint8Array = EMPTY): Uint8Array {
    const pieces: Uint8Array[] = [];
    for (const token of this.#tokens()) {
      if (token === "e") pieces.push(this.#mixEphemeral(this.#e.public));
      else if (token === "s") pieces.push(this.#symmetric.encryptAndHash(this.options.s.public));
      else this.#mixSecret(token);
    }
    pieces.push(this.#symmetric.encryptAndHash(payload));
    return new Uint8Array(Buffer.concat(pieces));
  }

  /** Returns the payload; throws when the other end used another prologue, psk or key, or anything was changed. */
  readMessage(message: Uint8Array): Uint8Array {
    let at = 0;
    const take = (size: number) => {
      if (message.length < at + size) throw new Error("The message is too short.");
      at += size;
      return message.slice(at - size, at);
    };
    for (const token of this.#tokens()) {
      if (token === "e") this.#re = this.#mixEphemeral(take(KEY_BYTES));
      else if (token === "s")
        this.#rs = this.#symmetric.decryptAndHash(take(KEY_BYTES + (this.#symmetric.hasKey ? TAG_BYTES : 0)));
      else this.#mixSecret(token);
    }
    return this.#symmetric.decryptAndHash(message.subarray(at));
  }

  /** The keys of the two directions, once all messages have passed. */
  split(): { send: CipherState; receive: CipherState } {
    if (this.#next !== this.#messages.length) throw new Error("The handshake isn't complete.");
    const [first, second] = this.#symmetric.split();
    return this.options.initiator ? { send: first, receive: second } : { send: second, receive: first };
  }

  wipe(): void {
    this.#symmetric.wipe();
    this.options.psk?.fill(0);
  }

  #tokens(): readonly Token[] {
    const tokens = this.#messages[this.#next++];
    if (!tokens) throw new Error("The handshake has no further message.");
    return tokens;
  }

  #mixEphemeral(key: Uint8Array): Uint8Array {
    this.#symmetric.mixHash(key);
    if (this.options.psk) this.#symmetric.mixKey(key);
    return key;
  }

  #mixSecret(token: Exclude<Token, "e" | "s">): void {
    const { initiator, s, psk } = this.options;
    if (token === "psk") {
      if (!psk) throw new Error("The pattern needs a pre-shared key.");
      this.#symmetric.mixKeyAndHash(psk);
      return;
    }
    // "es" is the initiator's ephemeral with the responder's static key, "se" the reverse.
    const own = token === "ee" || (token === "es") === initiator ? this.#e : s;
    const remote = token === "ee" || (token === "se") === initiator ? this.#re : this.#rs;
    const secret = dh(own, remote);
    this.#symmetric.mixKey(secret);
    secret.fill(0);
  }
}
