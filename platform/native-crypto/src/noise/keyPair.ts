import { createPrivateKey, createPublicKey, diffieHellman, type KeyObject, randomBytes } from "node:crypto";

export const KEY_BYTES = 32;

// What stands before the 32 raw bytes of an X25519 key in the standard containers (RFC 8410).
const PKCS8 = Buffer.from("302e020100300506032b656e04220420", "hex");
const SPKI = Buffer.from("302a300506032b656e032100", "hex");

/** An X25519 key pair. The private half is held prepared: importing it costs ten times a key agreement. */
export interface KeyPair {
  readonly private: KeyObject;
  readonly public: Uint8Array;
}

/** The pair of a raw private key, which stays the caller's to overwrite. */
export function keyPairOf(rawPrivateKey: Uint8Array): KeyPair {
  const container = Buffer.concat([PKCS8, rawPrivateKey]);
  try {
    const key = createPrivateKey({ key: container, format: "der", type: "pkcs8" });
    const spki = createPublicKey(key).export({ format: "der", type: "spki" });
    return { private: key, public: new Uint8Array(spki.subarray(-KEY_BYTES)) };
  } finally {
    container.fill(0);
  }
}

export function generateKeyPair(): KeyPair {
  const raw = randomBytes(KEY_BYTES);
  try {
    return keyPairOf(raw);
  } finally {
    raw.fill(0);
  }
}

/** Throws for the public keys that would make the result known to everybody. */
export function dh(own: KeyPair, peerPublic: Uint8Array): Uint8Array {
  const key = Buffer.concat([SPKI, peerPublic]);
  const publicKey = createPublicKey({ key, format: "der", type: "spki" });
  return diffieHellman({ privateKey: own.private, publicKey });
}
