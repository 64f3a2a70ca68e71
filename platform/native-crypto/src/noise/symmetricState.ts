/*
 * Keeps the running state of a Noise handshake: a chaining key, a transcript hash and, once a key
 * has been mixed in, a cipher. Key material goes through HKDF into the next chaining key and
 * cipher, while handshake data is hashed, and the current hash is the associated data of the next
 * encryption. Both ends must therefore make matching calls in the same order, and split comes
 * last.
 */
import { createHash, createHmac } from "node:crypto";
import type { Aead } from "./aead.js";
import { CipherState } from "./cipherState.js";

const HASH_BYTES = 32;
const EMPTY = new Uint8Array(0);

function hash(...pieces: Uint8Array[]): Uint8Array {
  const sha256 = createHash("sha256");
  for (const piece of pieces) sha256.update(piece);
  return new Uint8Array(sha256.digest());
}

function hmac(key: Uint8Array, ...pieces: Uint8Array[]): Uint8Array {
  const mac = createHmac("sha256", key);
  for (const piece of pieces) mac.update(piece);
  return mac.digest(); // no copy, which nobody would overwrite
}

/** Section 4.3: two keys, or three. */
function hkdf(chainingKey: Uint8Array, input: Uint8Array): [Uint8Array, Uint8Array, Uint8Array] {
  const temporary = hmac(chainingKey, input);
  const first = hmac(temporary, Uint8Array.of(1));
  const second = hmac(temporary, first, Uint8Array.of(2));
  const third = hmac(temporary, second, Uint8Array.of(3));
  temporary.fill(0);
  return [first, second, third];
}

/** Section 5.2 of the Noise protocol framework. Keys are overwritten as soon as the next ones replace them. */
export class SymmetricState {
  #ck: Uint8Array;
  #h: Uint8Array;
  #cipher: CipherState | null = null;

  constructor(
    protocolName: string,
    readonly aead: Aead,
  ) {
    const name = Buffer.from(protocolName);
    // A name of up to 32 bytes is padded with zeros, a longer one hashed:
    // "Noise_XX_25519_ChaChaPoly_SHA256" has exactly 32 and is used as it stands, the psk3 name
    // has 36.
    if (name.length > HASH_BYTES) this.#h = hash(name);
    else {
      this.#h = new Uint8Array(HASH_BYTES);
      this.#h.set(name);
    }
    // A copy, since wipe zeroes the chaining key in place and would otherwise erase the hash too.
    this.#ck = new Uint8Array(this.#h);
  }

  get handshakeHash(): Uint8Array {
    return this.#h;
  }

  get hasKey(): boolean {
    return this.#cipher !== null;
  }

  mixHash(data: Uint8Array): void {
    this.#h = hash(this.#h, data);
  }

  mixKey(input: Uint8Array): void {
    const [chainingKey, key, unused] = hkdf(this.#ck, input);
    unused.fill(0);
    this.#replaceKeys(chainingKey, key);
  }

  mixKeyAndHash(input: Uint8Array): void {
    const [chainingKey, forHash, key] = hkdf(this.#ck, input);
    this.mixHash(forHash);
    forHash.fill(0);
    this.#replaceKeys(chainingKey, key);
  }

  encryptAndHash(plaintext: Uint8Array): Uint8Array {
    const ciphertext = this.#cipher ? this.#cipher.encryptWithAd(this.#h, plaintext) : plaintext;
    this.mixHash(ciphertext);
    return ciphertext;
  }

  decryptAndHash(ciphertext: Uint8Array): Uint8Array {
    const plaintext = this.#cipher ? this.#cipher.decryptWithAd(this.#h, ciphertext) : ciphertext;
    // Both ends hash the ciphertext, never the plaintext, or their hashes would part. When
    // decryption throws, the hash stays as it was.
    this.mixHash(ciphertext);
    return plaintext;
  }

  /** The initiator's sending key and the responder's. The state can't be used afterwards. */
  split(): [CipherState, CipherState] {
    const [first, second, unused] = hkdf(this.#ck, EMPTY);
    unused.fill(0);
    this.wipe();
    return [new CipherState(first, this.aead), new CipherState(second, this.aead)];
  }

  wipe(): void {
    this.#ck.fill(0);
    this.#cipher?.wipe();
  }

  #replaceKeys(chainingKey: Uint8Array, key: Uint8Array): void {
    // Wiping comes first: after the assignments it would zero the new chaining key instead of the
    // old.
    this.wipe();
    this.#ck = chainingKey;
    this.#cipher = new CipherState(key, this.aead);
  }
}
