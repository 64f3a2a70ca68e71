/** SHA-256 of FIPS 180-4; section numbers are the standard's. */

/** Section 4.2.2. */
const K = Int32Array.of(
  0x428a2f98,
  0x71374491,
  0xb5c0fbcf,
  0xe9b5dba5,
  0x3956c25b,
  0x59f111f1,
  0x923f82a4,
  0xab1c5ed5,
  0xd807aa98,
  0x12835b01,
  0x243185be,
  0x550c7dc3,
  0x72be5d74,
  0x80deb1fe,
  0x9bdc06a7,
  0xc19bf174,
  0xe49b69c1,
  0xefbe4786,
  0x0fc19dc6,
  0x240ca1cc,
  0x2de92c6f,
  0x4a7484aa,
  0x5cb0a9dc,
  0x76f988da,
  0x983e5152,
  0xa831c66d,
  0xb00327c8,
  0xbf597fc7,
  0xc6e00bf3,
  0xd5a79147,
  0x06ca6351,
  0x14292967,
  0x27b70a85,
  0x2e1b2138,
  0x4d2c6dfc,
  0x53380d13,
  0x650a7354,
  0x766a0abb,
  0x81c2c92e,
  0x92722c85,
  0xa2bfe8a1,
  0xa81a664b,
  0xc24b8b70,
  0xc76c51a3,
  0xd192e819,
  0xd6990624,
  0xf40e3585,
  0x106aa070,
  0x19a4c116,
  0x1e376c08,
  0x2748774c,
  0x34b0bcb5,
  0x391c0cb3,
  0x4ed8aa4a,
  0x5b9cca4f,
  0x682e6ff3,
  0x748f82ee,
  0x78a5636f,
  0x84c87814,
  0x8cc70208,
  0x90befffa,
  0xa4506ceb,
  0xbef9a3f7,
  0xc67178f2,
);

const BLOCK_BYTES = 64;
/** The last 8 bytes of the last block hold the message's length in bits. */
const LENGTH_OFFSET = 56;

const rotate = (word: number, bits: number): number => (word >>> bits) | (word << (32 - bits));

/** Hashes a message that arrives in pieces. Serves once: after `digestHex` both operations throw. */
export class IncrementalSha256 {
  /** Section 5.3.3. */
  readonly #state = Int32Array.of(
    0x6a09e667,
    0xbb67ae85,
    0x3c6ef372,
    0xa54ff53a,
    0x510e527f,
    0x9b05688c,
    0x1f83d9ab,
    0x5be0cd19,
  );
  readonly #block = new Uint8Array(BLOCK_BYTES);
  readonly #schedule = new Int32Array(64);
  #buffered = 0;
  #totalBytes = 0;
  #finished = false;

  /** Takes the next piece of the message, of any length. */
  update(bytes: Uint8Array): this {
    this.#assertOpen();
    this.#totalBytes += bytes.length;
    let offset = 0;
    while (offset < bytes.length) {
      const taken = Math.min(BLOCK_BYTES - this.#buffered, bytes.length - offset);
      this.#block.set(bytes.subarray(offset, offset + taken), this.#buffered);
      this.#buffered += taken;
      offset += taken;
      if (this.#buffered === BLOCK_BYTES) this.#compress();
    }
    return this;
  }

  /** The digest of all pieces: 64 lower-case hexadecimal digits. */
  digestHex(): string {
    this.#assertOpen();
    this.#finished = true;
    this.#block[this.#buffered++] = 0x80;
    if (this.#buffered > LENGTH_OFFSET) {
      this.#block.fill(0, this.#buffered);
      this.#compress();
    }
    this.#block.fill(0, this.#buffered, LENGTH_OFFSET);
    const length = new DataView(this.#block.buffer, LENGTH_OFFSET);
    length.setUint32(0, Math.floor(this.#totalBytes / 2 ** 29));
    length.setUint32(4, this.#totalBytes * 8);
    this.#compress();
    return Array.from(this.#state, (word) => (word >>> 0).toString(16).padStart(8, "0")).join("");
  }

  #assertOpen(): void {
    if (this.#finished) throw new Error("SHA-256 digest is already finalized.");
  }

  /** Section 6.2.2, over the full block buffer, which is empty afterwards. */
  #compress(): void {
    const block = this.#block;
    const w = this.#schedule;
    const state = this.#state;
    for (let t = 0; t < 16; t++) {
      const i = t * 4;
      w[t] = (block[i]! << 24) | (block[i + 1]! << 16) | (block[i + 2]! << 8) | block[i + 3]!;
    }
    for (let t = 16; t < 64; t++) {
      const w2 = w[t - 2]!;
      const w15 = w[t - 15]!;
      const sigma1 = rotate(w2, 17) ^ rotate(w2, 19) ^ (w2 >>> 10);
      const sigma0 = rotate(w15, 7) ^ rotate(w15, 18) ^ (w15 >>> 3);
      w[t] = sigma1 + w[t - 7]! + sigma0 + w[t - 16]!;
    }
    let a = state[0]!;
    let b = state[1]!;
    let c = state[2]!;
    let d = state[3]!;
    let e = state[4]!;
    let f = state[5]!;
    let g = state[6]!;
    let h = state[7]!;
    for (let t = 0; t < 64; t++) {
      const sum1 = rotate(e, 6) ^ rotate(e, 11) ^ rotate(e, 25);
      const choice = (e & f) ^ (~e & g);
      const t1 = (h + sum1 + choice + K[t]! + w[t]!) | 0;
      const sum0 = rotate(a, 2) ^ rotate(a, 13) ^ rotate(a, 22);
      const majority = (a & b) ^ (a & c) ^ (b & c);
      h = g;
      g = f;
      f = e;
      e = (d + t1) | 0;
      d = c;
      c = b;
      b = a;
      a = (t1 + sum0 + majority) | 0;
    }
    state[0]! += a;
    state[1]! += b;
    state[2]! += c;
    state[3]! += d;
    state[4]! += e;
    state[5]! += f;
    state[6]! += g;
    state[7]! += h;
    this.#buffered = 0;
  }
}

/** The digest of a text's UTF-8 bytes. */
export const sha256HexOfText = (text: string): string =>
  new IncrementalSha256().update(new TextEncoder().encode(text)).digestHex();

/** What the hash needs of a window's blob; named here because the protocol knows no page. */
export interface SliceableBlob {
  readonly size: number;
  slice(start: number, end: number): { arrayBuffer(): Promise<ArrayBuffer> };
}

/** The digest of a blob, which is read slice by slice and never held whole. */
export async function sha256HexOfBlob(blob: SliceableBlob, sliceBytes = 256 * 1024): Promise<string> {
  if (!Number.isSafeInteger(sliceBytes) || sliceBytes < 1) throw new Error("Invalid SHA-256 chunk size.");
  const hash = new IncrementalSha256();
  for (let start = 0; start < blob.size; start += sliceBytes) {
    const slice = blob.slice(start, Math.min(start + sliceBytes, blob.size));
    hash.update(new Uint8Array(await slice.arrayBuffer()));
  }
  return hash.digestHex();
}
