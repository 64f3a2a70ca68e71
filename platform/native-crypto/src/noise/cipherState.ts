import type { Aead } from "./aead.js";

/** Section 5.1 of the Noise protocol framework: a key and the number of messages it has been used for. */
export class CipherState {
  #n = 0;
  readonly #nonce = new Uint8Array(12);

  /** Takes the key over and overwrites it when it is wiped. */
  constructor(
    readonly k: Uint8Array,
    readonly aead: Aead,
  ) {}

  encryptWithAd(ad: Uint8Array, plaintext: Uint8Array): Uint8Array {
    const ciphertext = this.aead.seal(this.k, this.#nextNonce(), ad, plaintext);
    this.#n++;
    return ciphertext;
  }

  /** Throws when anything was changed, left out, repeated or reordered; the count then stays. */
  decryptWithAd(ad: Uint8Array, ciphertext: Uint8Array): Uint8Array {
    const plaintext = this.aead.open(this.k, this.#nextNonce(), ad, ciphertext);
    this.#n++;
    return plaintext;
  }

  wipe(): void {
    this.k.fill(0);
  }

  /** Section 12.3: 32 zero bits, then the count in little-endian order. */
  #nextNonce(): Uint8Array {
    if (this.#n >= Number.MAX_SAFE_INTEGER) throw new Error("The key is used up.");
    const view = new DataView(this.#nonce.buffer);
    view.setUint32(4, this.#n >>> 0, true);
    view.setUint32(8, Math.floor(this.#n / 2 ** 32), true);
    return this.#nonce;
  }
}
