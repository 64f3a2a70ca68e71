import { createCipheriv, createDecipheriv, getCiphers } from "node:crypto";
import { chacha20poly1305 } from "@noble/ciphers/chacha.js";

export const TAG_BYTES = 16;

/** ChaCha20-Poly1305 of RFC 8439. `open` throws when anything was changed. */
export interface Aead {
  seal(key: Uint8Array, nonce: Uint8Array, ad: Uint8Array, plaintext: Uint8Array): Uint8Array;
  open(key: Uint8Array, nonce: Uint8Array, ad: Uint8Array, ciphertext: Uint8Array): Uint8Array;
}

const OPTIONS = { authTagLength: TAG_BYTES } as const;

export const nodeAead: Aead = {
  seal(key, nonce, ad, plaintext) {
    const cipher = createCipheriv("chacha20-poly1305", key, nonce, OPTIONS);
    cipher.setAAD(ad, { plaintextLength: plaintext.length });
    const out = new Uint8Array(plaintext.length + TAG_BYTES);
    out.set(cipher.update(plaintext));
    cipher.final();
    out.set(cipher.getAuthTag(), plaintext.length);
    return out;
  },
  open(key, nonce, ad, ciphertext) {
    const size = ciphertext.length - TAG_BYTES;
    if (size < 0) throw new Error("Too short for its tag.");
    const decipher = createDecipheriv("chacha20-poly1305", key, nonce, OPTIONS);
    decipher.setAAD(ad, { plaintextLength: size });
    decipher.setAuthTag(ciphertext.subarray(size));
    const plaintext = decipher.update(ciphertext.subarray(0, size));
    decipher.final(); // throws when the tag is wrong
    return new Uint8Array(plaintext.buffer, plaintext.byteOffset, plaintext.length);
  },
};

export const nobleAead: Aead = {
  seal: (key, nonce, ad, plaintext) => chacha20poly1305(key, nonce, ad).encrypt(plaintext),
  open: (key, nonce, ad, ciphertext) => chacha20poly1305(key, nonce, ad).decrypt(ciphertext),
};

/** A runtime built on BoringSSL lists no chacha20-poly1305. */
const hasNodeCipher = getCiphers().includes("chacha20-poly1305");

/** Node's cipher is nine times as fast with a full record, but it takes 10 to 30 us to begin with any. */
const SMALL_BYTES = 6000;

const fastest = ({ length }: Uint8Array) => (hasNodeCipher && length > SMALL_BYTES ? nodeAead : nobleAead);

export const aead: Aead = {
  seal: (key, nonce, ad, plaintext) => fastest(plaintext).seal(key, nonce, ad, plaintext),
  open: (key, nonce, ad, ciphertext) => fastest(ciphertext).open(key, nonce, ad, ciphertext),
};
