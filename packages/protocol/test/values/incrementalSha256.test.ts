/*
 * Compares IncrementalSha256 and sha256HexOfBlob with Node's own SHA-256, over lengths around the
 * block size and over different ways of cutting the message into pieces.
 */
import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { IncrementalSha256, sha256HexOfBlob } from "../../src/index.js";

/**
 * The typed array keeps each product modulo 256, so index 37 holds 259 - 256 = 3.
 */
const bytes = (length: number) => Uint8Array.from({ length }, (_, index) => index * 7);
const reference = (message: Uint8Array) => createHash("sha256").update(message).digest("hex");

// SHA-256 works on blocks of 64 bytes and appends at least 9 bytes of padding, so 55 bytes still
// fit one block while 56 need a second.
test.each([0, 3, 55, 56, 63, 64, 65, 1000])("%i bytes hash alike in every split", (length) => {
  const message = bytes(length);
  // The last size passes the whole message in one update; with length 0 the loop below doesn't run
  // at all.
  for (const size of [1, 13, 64, length + 1]) {
    // An empty update must leave the state as it was.
    const hash = new IncrementalSha256().update(new Uint8Array());
    for (let start = 0; start < length; start += size) hash.update(message.subarray(start, start + size));
    expect(hash.digestHex()).toBe(reference(message));
  }
});

test("a finished hash refuses both operations", () => {
  const hash = new IncrementalSha256();
  hash.digestHex();
  expect(() => hash.update(bytes(1))).toThrow("SHA-256 digest is already finalized.");
  expect(() => hash.digestHex()).toThrow("SHA-256 digest is already finalized.");
});

test("a blob is read in slices that cover it once", async () => {
  const message = bytes(262_145);
  // One byte more than 262,144, so that a second slice of a single byte is needed.
  const slices: [number, number][] = [];
  const blob = {
    size: message.length,
    slice(start: number, end: number) {
      slices.push([start, end]);
      return new Blob([message]).slice(start, end);
    },
  };
  expect(await sha256HexOfBlob(blob)).toBe(reference(message));
  expect(slices).toEqual([
    [0, 262_144],
    [262_144, 262_145],
  ]);
  await expect(sha256HexOfBlob(blob, 0)).rejects.toThrow("Invalid SHA-256 chunk size.");
});
