/*
 * Stores and serves the attachments of a room over HTTP: PUT takes one in, GET and HEAD give it
 * out. A request has its address checked, waits for a change of its room that is under way, then
 * must prove its live connection; the store is not touched before that. An upload runs under the
 * asset's write lock, where space is reserved, the headers are checked and the body is streamed
 * into a temporary writing that is committed at the end. Refusals are thrown as AssetHttpError and
 * left to the caller to answer.
 */
import { createReadStream } from "node:fs";
import type { IncomingMessage, ServerResponse } from "node:http";
import { pipeline } from "node:stream/promises";
import {
  encodeContentDispositionFilename,
  isAttachmentKind,
  isInlineSafeRasterMimeType,
  isSixDigits,
  isValidMediaAssetId,
  isValidMediaMimeType,
  sanitizeAttachmentFilename,
} from "@vantorel/protocol";
import { reserveAssetSpace } from "../assets/abandonedAssets.js";
import { type AssetStore, getAssetLockKey, withAssetWriteLock } from "../assets/store.js";
import type { StoredAssetMetadata } from "../assets/storedAsset.js";
import { findStoredAsset } from "../assets/verification.js";
import {
  type AssetDescription,
  type AssetWriter,
  appendAssetBytes,
  beginAssetWriting,
  commitAssetWriting,
  discardAssetWriting,
  type StoredAsset,
} from "../assets/writing.js";
import { singleHeader } from "../http/origins.js";
import { json } from "../http/responses.js";
import { AssetHttpError } from "../model/assets.js";
import { constantTimeEqual } from "../model/credentials.js";
import type { RelayRoom } from "../model/room.js";

const WRITER: AssetWriter = {
  temporaryEnding: ".tmp",
  conflictMessage: "That asset id is already used by different content.",
};

/** What a request needs of the relay. */
export interface AssetApi {
  store: AssetStore;
  rooms: ReadonlyMap<string, RelayRoom>;
  roomMutationBarriers: ReadonlyMap<string, Promise<void>>;
  announce(room: RelayRoom, metadata: StoredAssetMetadata): void;
}

/** Answers "/api/assets/" and an asset id; everything else is not found. Throws what it refuses. */
export async function handleAssetRequest(
  { store, rooms, roomMutationBarriers, announce }: AssetApi,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const { assetId, roomCode } = readAddress(request);
  // The room is looked up after this wait, so what follows sees the outcome of the change, even if
  // that has removed the room. Without a barrier the request simply goes on.
  await roomMutationBarriers.get(roomCode);
  const room = rooms.get(roomCode);
  if (!room) throw new AssetHttpError(404, "Room not found.");
  authorizeAssetRequest(request, room);

  const { method = "" } = request;
  if (method === "GET" || method === "HEAD") return serveAsset(store, method, response, roomCode, assetId);
  if (method !== "PUT") {
    response.setHeader("Allow", "PUT, GET, HEAD, OPTIONS");
    throw new AssetHttpError(405, "Method not allowed.");
  }
  const stored = await withAssetWriteLock(store.assetWriteLocks, getAssetLockKey(roomCode, assetId), () =>
    storeAsset(store, request, roomCode, assetId),
  );
  announce(room, stored);
  const { kind, mimeType, size, sha256, created } = stored;
  json(response, created ? 201 : 200, { assetId, kind, mimeType, size, sha256, created });
}

function readAddress({ url = "/" }: IncomingMessage): { assetId: string; roomCode: string } {
  // The base just makes the relative url parse; its host is not read.
  // "/api/assets/abc?code=123456" gives the segment "abc" and the code "123456", while
  // "/api/assets/a/b" has a segment too many and ends as 404.
  const { pathname, searchParams } = new URL(url, "http://relay.invalid");
  const segment = /^\/api\/assets\/([^/]+)$/.exec(pathname)?.[1];
  if (segment === undefined) throw new AssetHttpError(404, "Not found");
  const assetId = decodeSegment(segment);
  if (!isValidMediaAssetId(assetId)) throw new AssetHttpError(400, "Asset id is invalid.");
  const roomCode = searchParams.get("code");
  if (!isSixDigits(roomCode)) throw new AssetHttpError(401, "A valid room code is required.");
  return { assetId, roomCode };
}

/**
 * A broken escape such as "%zz" makes decodeURIComponent throw. The null returned instead fails
 * the id check of readAddress, so the client gets a 400 and not an unexpected error.
 */
function decodeSegment(segment: string): string | null {
  try {
    return decodeURIComponent(segment);
  } catch {
    return null;
  }
}

/** Only who is connected to the room at this moment may ask, with the token that the connection was given. */
function authorizeAssetRequest(request: IncomingMessage, { clients, revokedDeviceIds }: RelayRoom): void {
  const clientId = singleHeader(request, "x-nuvrel-client-id") ?? "";
  const token = singleHeader(request, "x-nuvrel-asset-token") ?? "";
  const client = clients.get(clientId);
  // A missing client has to be ruled out first, since later conditions read from it. Revocation
  // counts under the client id as well as the device id, even while the connection is still
  // listed. The token is compared in constant time, so the duration doesn't tell how much of it
  // matched.
  const isAllowed =
    client !== undefined &&
    !revokedDeviceIds.has(clientId) &&
    !revokedDeviceIds.has(client.deviceId) &&
    constantTimeEqual(token, client.assetToken);
  if (!isAllowed) throw new AssetHttpError(401, "An authenticated live device session is required.");
}

async function serveAsset(
  store: AssetStore,
  method: "GET" | "HEAD",
  response: ServerResponse,
  roomCode: string,
  assetId: string,
): Promise<void> {
  const asset = await findStoredAsset(store, roomCode, assetId);
  if (asset === "missing") throw new AssetHttpError(404, "Asset not found.");
  if (asset === "damaged") throw new AssetHttpError(409, "Stored asset failed its integrity check.");
  const { metadata, path } = asset;
  // Even a raster image is offered as a download when it was stored as kind "file": kind and type
  // must both allow inline. Whatever is not inline also gets the sandbox policy, in case a browser
  // opens it as a page.
  const isInline = metadata.kind === "image" && isInlineSafeRasterMimeType(metadata.mimeType);
  const fileName = encodeContentDispositionFilename(sanitizeAttachmentFilename(metadata.name, assetId));
  // The status is settled from here on, so both refusals have to come earlier. Caches may keep the
  // answer for 31536000 seconds, 365 days, which requires that an asset id keeps its content.
  response.writeHead(200, {
    "Content-Type": metadata.mimeType,
    "Content-Length": metadata.size,
    "Content-Disposition": `${isInline ? "inline" : "attachment"}; filename*=UTF-8''${fileName}`,
    ...(isInline ? {} : { "Content-Security-Policy": "sandbox; default-src 'none'" }),
    ETag: `"${metadata.sha256}"`,
    "Cache-Control": "private, max-age=31536000, immutable",
  });
  if (method === "HEAD") response.end();
  else await pipeline(createReadStream(path), response);
}

/** Room is made for the declared size before anything else of the request counts. */
async function storeAsset(
  store: AssetStore,
  request: IncomingMessage,
  roomCode: string,
  assetId: string,
): Promise<StoredAsset> {
  const byteLength = readDeclaredAssetSize(request);
  const reservation = await reserveAssetSpace(store, roomCode, assetId, byteLength);
  try {
    const description = { roomCode, assetId, byteLength, ...readDescription(request, assetId, byteLength) };
    const stored = await receiveAsset(store, request, description);
    // Books what was really stored, and must come before the finally, whose release also runs
    // after a success.
    reservation.commit(stored.size);
    return stored;
  } finally {
    reservation.release();
  }
}

function readDeclaredAssetSize(request: IncomingMessage): number {
  const digits = singleHeader(request, "x-nuvrel-asset-size") ?? "";
  // Number alone would take "1e3" or "-5" too; the pattern leaves nothing but digits, and a
  // missing header fails it as well.
  if (!/^[0-9]+$/.test(digits)) throw new AssetHttpError(411, "X-Nuvrel-Asset-Size is required.");
  const size = Number(digits);
  if (!Number.isSafeInteger(size)) throw new AssetHttpError(400, "Declared asset size is invalid.");
  return size;
}

function readDescription(
  request: IncomingMessage,
  assetId: string,
  byteLength: number,
): Pick<AssetDescription, "kind" | "name" | "mimeType"> {
  const kind = singleHeader(request, "x-nuvrel-asset-kind");
  if (!isAttachmentKind(kind)) throw new AssetHttpError(400, "X-Nuvrel-Asset-Kind must be image or file.");
  const mimeType = (singleHeader(request, "content-type") ?? "").trim().toLowerCase();
  if (!isValidMediaMimeType(mimeType)) throw new AssetHttpError(400, "Content-Type is invalid.");
  if (kind === "image" && !mimeType.startsWith("image/"))
    throw new AssetHttpError(400, "Image assets require an image Content-Type.");
  // May be missing, as with a chunked body; receiveAsset still counts the bytes then. Where it is
  // given, a mismatch is refused before a file is begun.
  const contentLength = singleHeader(request, "content-length");
  if (contentLength !== undefined && Number(contentLength) !== byteLength)
    throw new AssetHttpError(400, "Content-Length does not match X-Nuvrel-Asset-Size.");
  const name = sanitizeAttachmentFilename(singleHeader(request, "x-nuvrel-asset-name"), assetId);
  return { kind, name, mimeType };
}

async function receiveAsset(
  store: AssetStore,
  request: IncomingMessage,
  description: AssetDescription,
): Promise<StoredAsset> {
  const writing = await beginAssetWriting(store, description, WRITER);
  try {
    // The request outlives its reading, or nobody could be told why that has ended.
    const body: AsyncIterable<Buffer> = request.iterator({ destroyOnReturn: false });
    for await (const piece of body) {
      // Checked before writing: with 10 bytes declared and 8 received, a piece of 3 is refused
      // whole and none of it reaches the file.
      if (writing.received + piece.length > description.byteLength)
        throw new AssetHttpError(400, "Asset body exceeds its declared size.");
      await appendAssetBytes(writing, piece);
    }
    if (writing.received !== description.byteLength)
      throw new AssetHttpError(400, "Asset body does not match its declared size.");
    return await commitAssetWriting(store, writing);
  } catch (error) {
    if (request.destroyed && !request.complete)
      throw new AssetHttpError(400, "Asset upload was interrupted.");
    // Reads the rest of the body to nowhere, so that a client still sending gets as far as reading
    // the refusal.
    request.resume();
    throw error;
  } finally {
    await discardAssetWriting(store, writing);
  }
}
