import { createHash, timingSafeEqual } from "node:crypto";
import { failingAs, NativeCryptoError } from "./nativeCryptoError.js";
import { TAG_BYTES } from "./noise/aead.js";
import type { CipherState } from "./noise/cipherState.js";
import type { HandshakeState } from "./noise/handshakeState.js";

/** 48 KiB: a sealed record then fits a socket message of 64 KiB together with its address. */
const MAX_CHANNEL_PLAINTEXT_BYTES = 49_152;

const EMPTY = new Uint8Array(0);

/** The 16 bytes by which a device is known. */
export const fingerprintOf = (publicKey: Uint8Array): Uint8Array =>
  new Uint8Array(createHash("sha256").update(publicKey).digest().subarray(0, 16));

/** Throws unless the key that the other end has proved is the expected device's. */
export function requirePeer(handshake: HandshakeState, expectedFingerprint: Uint8Array): void {
  const actual = fingerprintOf(handshake.remoteStatic);
  if (expectedFingerprint.length !== actual.length || !timingSafeEqual(actual, expectedFingerprint))
    throw new NativeCryptoError("unexpected_peer");
}

/** The keys that a finished handshake leaves. */
export class SecureChannel {
  readonly peerFingerprint: Uint8Array;
  readonly #send: CipherState;
  readonly #receive: CipherState;

  constructor(handshake: HandshakeState) {
    this.peerFingerprint = fingerprintOf(handshake.remoteStatic);
    const { send, receive } = handshake.split();
    this.#send = send;
    this.#receive = receive;
  }

  seal(plaintext: Uint8Array): Uint8Array {
    if (plaintext.length > MAX_CHANNEL_PLAINTEXT_BYTES) throw new NativeCryptoError("record_too_large");
    return failingAs("seal_failed", () => this.#send.encryptWithAd(EMPTY, plaintext));
  }

  /** Opens records in the order of their sealing; any other is refused and changes nothing. */
  open(record: Uint8Array): Uint8Array {
    if (record.length > MAX_CHANNEL_PLAINTEXT_BYTES + TAG_BYTES)
      throw new NativeCryptoError("record_too_large");
    return failingAs("invalid_record", () => this.#receive.decryptWithAd(EMPTY, record));
  }

  wipe(): void {
    this.#send.wipe();
    this.#receive.wipe();
  }
}
