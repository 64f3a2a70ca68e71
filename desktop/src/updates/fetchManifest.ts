import { MAX_UPDATE_MANIFEST_BYTES } from "./updateManifest.js";

const MANIFEST_TIMEOUT_MS = 12_000;

export type HttpClient = (url: string, request: ManifestRequest) => Promise<Response>;

interface ManifestRequest {
  redirect: "error";
  cache: "no-store";
  headers: Record<string, string>;
  signal: AbortSignal;
}

/**
 * The manifest's bytes, not yet verified. Fails when the answer is a redirect or no success, takes too long as a
 * whole, or is larger than any manifest; then the rest of it is not read.
 */
export async function fetchManifest(
  fetch: HttpClient,
  manifestUrl: string,
  timeoutMs = MANIFEST_TIMEOUT_MS,
): Promise<Uint8Array> {
  const abort = new AbortController();
  const timer = setTimeout(() => abort.abort(), timeoutMs);
  try {
    const response = await fetch(manifestUrl, {
      redirect: "error",
      cache: "no-store",
      headers: { Accept: "application/json" },
      signal: abort.signal,
    });
    if (!response.ok) throw new Error(`Update manifest request failed with status ${response.status}.`);
    requireManifestSize(Number(response.headers.get("content-length")));
    // Once the headers are there, `fetch` itself may lose the signal to a garbage collection.
    const body = response.body?.pipeThrough(new TransformStream<Uint8Array, Uint8Array>(), {
      signal: abort.signal,
    });
    const pieces: Uint8Array[] = [];
    let size = 0;
    for await (const piece of body ?? []) {
      size += piece.length;
      requireManifestSize(size);
      pieces.push(piece);
    }
    return Buffer.concat(pieces);
  } finally {
    clearTimeout(timer);
    abort.abort(); // nothing more is wanted of an answer that was refused half way
  }
}

function requireManifestSize(bytes: number): void {
  if (bytes > MAX_UPDATE_MANIFEST_BYTES) throw new Error("Update manifest response is too large.");
}
