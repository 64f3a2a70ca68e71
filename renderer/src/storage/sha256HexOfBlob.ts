import { IncrementalSha256 } from "@vantorel/protocol";

/** Read at once; a large file never lies in memory as a whole. */
const SLICE_BYTES = 256 * 1024;

/** SHA-256 of a blob's bytes, in lower-case hexadecimal digits. */
export async function sha256HexOfBlob(blob: Blob, sliceBytes = SLICE_BYTES): Promise<string> {
  if (!Number.isSafeInteger(sliceBytes) || sliceBytes < 1) throw new Error("Invalid SHA-256 chunk size.");
  const hash = new IncrementalSha256();
  for (let start = 0; start < blob.size; start += sliceBytes)
    hash.update(new Uint8Array(await blob.slice(start, start + sliceBytes).arrayBuffer()));
  return hash.digestHex();
}
