/*
 * Uploads assets through one client and downloads them through another in the same room, comparing
 * the bytes, the announcement and the files on disk. Every test gets a new folder, context and
 * room, and a clock that stands at a fixed time.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { SECURE_ASSET_CHUNK_BYTES } from "@vantorel/protocol";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { RelayContext } from "../../src/context.js";
import type { RelayRoom } from "../../src/rooms/room.js";
import { AssetClient, createContent, sha256 } from "../support/assetClient.js";
import { addRoom, createTestContext } from "../support/context.js";

const CHUNK = SECURE_ASSET_CHUNK_BYTES;

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let now: number;
let context: RelayContext;
let room: RelayRoom;
let client: AssetClient;
beforeEach(async () => {
  folder = await temporaryFolder();
  now = 1_000_000;
  context = await createTestContext({ assetDirectory: folder.path, now: () => now });
  room = addRoom(context);
  client = new AssetClient(context, room);
});
afterEach(() => folder.remove());

const listFiles = () => readdir(join(folder.path, room.code)).catch(() => []);

// The lengths lie at the edges of chunking: nothing at all, a single byte, exactly one full chunk,
// one byte more, which needs a second chunk, and many chunks.
test.each([0, 1, CHUNK, CHUNK + 1, 20 * CHUNK])("%i bytes come back as they went", async (length) => {
  const content = createContent(length);
  // The second client has to be in the room before the upload, or it would miss the announcement.
  const other = new AssetClient(context, room, "other");
  expect(await client.upload("t", content)).toMatchObject({ sha256: sha256(content), created: true });
  expect(await other.next("asset:available")).toEqual({
    type: "asset:available",
    assetId: "asset",
    size: length,
    mimeType: "application/octet-stream",
    kind: "file",
  });
  for (const window of [undefined, 1, 8])
    expect(content.equals(await other.download("asset", window))).toBe(true);
  // Sending the same content again succeeds but creates nothing, and the folder still holds one
  // pair of files.
  expect(await client.upload("t", content)).toMatchObject({ created: false });
  expect(await listFiles()).toEqual(["asset.asset", "asset.json"]);
  expect(context.assets.isWritingTo(room.code)).toBe(false);
});
