import { constants, open } from "node:fs/promises";
import { extname } from "node:path";

const CONTENT_TYPES: Record<string, string> = {
  ".css": "text/css; charset=utf-8",
  ".gif": "image/gif",
  ".html": "text/html; charset=utf-8",
  ".ico": "image/x-icon",
  ".jpg": "image/jpeg",
  ".js": "text/javascript; charset=utf-8",
  ".json": "application/json",
  ".map": "application/json",
  ".mjs": "text/javascript; charset=utf-8",
  ".mp3": "audio/mpeg",
  ".otf": "font/otf",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".ttf": "font/ttf",
  ".txt": "text/plain; charset=utf-8",
  ".wasm": "application/wasm",
  ".wav": "audio/wav",
  ".webp": "image/webp",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
};

/** The file's bytes with the content type of its kind. Fails when it can't be read or is no regular file. */
export async function fileResponse(path: string): Promise<Response> {
  const file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)); // a named pipe must not hold us up
  try {
    if (!(await file.stat()).isFile()) throw new Error("Not a regular file.");
    const type = CONTENT_TYPES[extname(path).toLowerCase()] ?? "application/octet-stream";
    return new Response(await file.readFile(), { headers: { "content-type": type } });
  } finally {
    await file.close();
  }
}
