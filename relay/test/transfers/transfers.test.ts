/*
 * Sends attachments to and from a relay in the same process and checks what the clients hear, what
 * lies on the disk and what space stays reserved. Every test gets a fresh folder, clock, relay,
 * room and client; a test with limits calls start again, which replaces the last three over the
 * same folder. The relay's clock moves only when now is changed, so expiry takes no waiting. Where
 * the order of disk and messages matters, tests wrap the file system and hold back, watch or fail
 * single steps.
 */
import { link, readdir, truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { realFileSystem } from "@vantorel/files";
import { countAssetChunks, SECURE_ASSET_CHUNK_BYTES } from "@vantorel/protocol";
import { temporaryFolder } from "@vantorel/testing";
import { watchFileSystem } from "@vantorel/testing/watchedFileSystem";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { asset } from "../../../packages/protocol/test/note/samples.js";
import { noteHeldAssets } from "../../src/assets/abandonedAssets.js";
import { loadAssetUsage } from "../../src/assets/usage.js";
import { runInMutationScope } from "../../src/messages/mutationScope.js";
import type { GroupSyncBridge } from "../../src/model/group.js";
import type { RelayServerOptions } from "../../src/model/options.js";
import type { RelayRoom } from "../../src/model/room.js";
import type { RelayState } from "../../src/relayState.js";
import { SECURE_ASSET_RESUME_TTL_MS } from "../../src/transfers/uploads.js";
import { AssetClient, createContent, listOpenFiles, sha256 } from "../support/assetClient.js";
import { addRoom, createTestState } from "../support/context.js";

const CHUNK = SECURE_ASSET_CHUNK_BYTES;

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
/**
 * The relay reads this through a closure, so an assignment in a test takes effect at once.
 */
let now: number;
let relay: RelayState;
let room: RelayRoom;
let client: AssetClient;
beforeEach(async () => {
  folder = await temporaryFolder();
  now = 1_000_000;
  await start();
});
afterEach(async () => {
  await client.disconnect();
  await relay.assets.close();
  await folder.remove();
});

async function start(options: RelayServerOptions = {}) {
  // The options come last and may replace even the clock. What an earlier relay stored in the
  // folder is there for the new one.
  relay = await createTestState({ assetDirectory: folder.path, now: () => now, ...options });
  room = addRoom(relay);
  client = new AssetClient(relay, room);
}

const pathOf = (name: string) => join(folder.path, room.code, name);
/**
 * A room without a folder yet counts as one without files.
 */
const listFiles = () => readdir(pathOf("")).catch(() => []);
/**
 * Two things have to be over: work on the room's files, and reservations, the space set aside for
 * uploads that aren't stored yet.
 */
const isAtRest = () => !relay.assets.isWritingTo(room.code) && relay.assetStore.usage.reservations.size === 0;

// The lengths lie at the edges: empty, one byte, exactly one chunk, one byte into a second, and
// more chunks than the largest window of eight.
test.each([0, 1, CHUNK, CHUNK + 1, 20 * CHUNK])("%i bytes come back as they went", async (length) => {
  const content = createContent(length);
  const other = new AssetClient(relay, room, "other");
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
  expect(await client.upload("t", content)).toMatchObject({ created: false });
  expect(await listFiles()).toEqual(["asset.asset", "asset.json"]);
  expect(isAtRest()).toBe(true);
});

const PNG = Buffer.from("89504e470d0a1a0a0000000d49484452000000010000000108060000001f15c489", "hex");
const image = { kind: "image", mimeType: "image/png", assetId: "image" } as const;
const TEXT = Buffer.from("hello");

/** What ends an upload, its code and the one sentence that the user gets. */
const REFUSED: [string, () => Promise<unknown>, string][] = [
  [
    "what looks like a picture and isn't",
    () => client.upload("t", TEXT, image),
    "invalid_transfer: Image bytes do not identify a supported raster image.",
  ],
  [
    "a file that is not what it says",
    () => client.upload("t", PNG, { mimeType: "application/pdf", assetId: "new" }),
    "invalid_transfer: File Content-Type does not match its bytes.",
  ],
  [
    "an image that doesn't say so",
    () => client.start("t", PNG, { ...image, mimeType: "text/plain" }),
    "invalid_transfer: Image assets require an image Content-Type.",
  ],
  [
    "other content under a used id",
    () => client.upload("t", Buffer.from("other")),
    "integrity_failed: That attachment id is already used by different content.",
  ],
  [
    "a name that Windows gives to a device",
    () => client.start("t", TEXT, { assetId: "NUL" }),
    "invalid_transfer: Asset id is invalid.",
  ],
  [
    "a chunk too early",
    async () => {
      // The transfer starts at index 0, so a first chunk with index 1 is refused even though its
      // bytes are right.
      await client.start("t", createContent(3 * CHUNK), { assetId: "new" });
      client.sendChunk("t", createContent(3 * CHUNK), 1);
      await client.next("asset:upload:ack");
    },
    "invalid_transfer: Attachment chunk is out of sequence.",
  ],
  [
    "a chunk too short",
    async () => {
      // Only the last chunk may be shorter than the others. With one byte more than a chunk in
      // all, index 0 has to be full, and five bytes are too few.
      await client.start("t", createContent(CHUNK + 1), { assetId: "new" });
      client.sendChunk("t", TEXT, 0);
      await client.next("asset:upload:ack");
    },
    "invalid_transfer: Attachment chunk size is invalid.",
  ],
  [
    "a chunk in another form than all others have",
    async () => {
      await client.start("t", Buffer.from("A"), { assetId: "new" });
      // QR== decodes to the same A as QQ==, since the bits in which R and Q differ are dropped.
      // Taking it would allow several spellings of one chunk.
      client.send({ type: "asset:upload:chunk", transferId: "t", index: 0, dataBase64: "QR==" });
      await client.next("asset:upload:ack");
    },
    "invalid_transfer: Attachment chunk is not canonical base64.",
  ],
  [
    "an end too early",
    async () => {
      await client.start("t", TEXT, { assetId: "new" });
      client.send({ type: "asset:upload:finish", transferId: "t" });
      await client.next("asset:upload:complete");
    },
    "invalid_transfer: Attachment transfer is incomplete.",
  ],
  [
    "a second start of one transfer",
    async () => {
      await client.start("t", TEXT, { assetId: "new" });
      await client.start("t", TEXT, { assetId: "new" });
    },
    "integrity_failed: Attachment transfer already exists.",
  ],
];

test.each(REFUSED)("refuses %s with one sentence, and nothing is left behind", async (_, act, message) => {
  // Takes the default id asset, which makes it the used id that one of the cases runs into. Its
  // two files are also what has to remain after each refusal.
  await client.upload("first", TEXT);
  await expect(act()).rejects.toThrow(new Error(message));
  expect(await listFiles()).toEqual(["asset.asset", "asset.json"]);
  expect(isAtRest()).toBe(true);
  // The refusal has ended the transfer, so a chunk under its id finds nothing, not even where the
  // start had been accepted.
  client.sendChunk("t", TEXT, 0);
  await expect(client.next("asset:upload:ack")).rejects.toThrow("Attachment transfer was not started.");
});

test.each<[RelayServerOptions, string]>([
  [{ maxAssetSizeBytes: 9 }, "invalid_transfer: Asset exceeds the maximum local asset size."],
  [
    { maxRoomAssetBytes: 14 },
    "storage_unavailable: This Vantorel group has reached its local asset storage limit.",
  ],
  [{ maxGlobalAssetBytes: 14 }, "storage_unavailable: Vantorel has reached its local asset storage limit."],
  [
    { maxAssetsPerRoom: 1 },
    "storage_unavailable: This Vantorel group has reached its local asset count limit.",
  ],
  [{ maxAssetsGlobal: 1 }, "storage_unavailable: Vantorel has reached its local asset count limit."],
  [
    { minFreeAssetBytes: Number.MAX_SAFE_INTEGER },
    "storage_unavailable: There is not enough local disk space to store this asset safely.",
  ],
])("with %j, what no longer fits is refused and what does is not", async (limit, message) => {
  // These five bytes are stored without a limit. With ten more it would be 15, one above the 14
  // allowed, and one asset already fills a limit of one.
  await client.upload("first", TEXT);
  await start(limit);
  await expect(client.start("t", createContent(10), { assetId: "new" })).rejects.toThrow(new Error(message));
  expect(isAtRest()).toBe(true);
  // Content that is stored already needs no further place, so the full store takes it. The row
  // about free disk space is left out of this.
  if (!limit.minFreeAssetBytes) expect(await client.upload("again", TEXT)).toMatchObject({ created: false });
});

test("where there is no more room, files go that no note has held for a month", async () => {
  now = Date.UTC(2027, 0); // file systems know no time before 1970
  await start({ maxAssetsPerRoom: 3 });
  // Puts these assets, and no others, into the live note and has the relay record which files
  // notes hold at this moment.
  const hold = (...ids: string[]) => {
    room.document.live.attachments = ids.map((assetId) => asset({ assetId }));
    return noteHeldAssets(relay.assetStore);
  };
  const add = (assetId: string) => client.upload(assetId, TEXT, { assetId });
  const list = async () => (await listFiles()).filter((name) => name.endsWith(".asset")).sort();
  for (const assetId of ["held", "former", "never"]) await add(assetId);
  await hold("held", "former");
  // At this moment nothing may go, not even never, which no note has held. A minute later it gives
  // way to next.
  await expect(add("next")).rejects.toThrow("local asset count limit");
  now += 60_000;
  await add("next");
  // former leaves the note here, and its month counts from now: after 29 days it still blocks the
  // place, after 30 it makes room.
  await hold("held", "next");
  expect(await list()).toEqual(["former.asset", "held.asset", "next.asset"]);

  now += 29 * 24 * 60 * 60_000;
  await expect(add("last")).rejects.toThrow("local asset count limit");
  now += 24 * 60 * 60_000;
  await add("last");
  expect(await list()).toEqual(["held.asset", "last.asset", "next.asset"]);
  expect(relay.assetStore.usage).toEqual(await loadAssetUsage(folder.path));
});

test("who floods the store with files of no note takes nobody else's place", async () => {
  now = Date.UTC(2027, 0);
  const limit = 260;
  await start({ maxAssetsPerRoom: limit });
  // Each upload is one millisecond later by the relay's clock, so even the oldest is not a minute
  // old when photo comes.
  for (let index = 0; index < limit; index++, now++) {
    const assetId = `flood-${index}`;
    await client.upload(assetId, TEXT, { assetId });
    // Nor does it help to ask for them.
    if (index < 4) client.send({ type: "asset:head", requestId: assetId, assetId });
  }
  await client.upload("photo", TEXT, { assetId: "photo" });
  const assets = (await listFiles()).filter((name) => name.endsWith(".asset"));
  // Of 260 files four went and photo came, which makes 257; the newest of the flood is still
  // there.
  expect([assets.length, assets.includes("photo.asset"), assets.includes("flood-259.asset")]).toEqual([
    257,
    true,
    true,
  ]);
});

test("a file that comes back into a note while others make room stays", async () => {
  now = Date.UTC(2027, 0);
  await start({ maxAssetsPerRoom: 2 });
  for (const assetId of ["a", "b"]) await client.upload(assetId, TEXT, { assetId });
  now += 60_000;
  const { fileSystem } = relay.assetStore;
  relay.assetStore.fileSystem = {
    ...fileSystem,
    // As soon as a deletion begins, the note holds both a and b. One is lost to it, the other has
    // to stay, and with next that makes two; without another look at the note both could go.
    rm(path, options) {
      room.document.live.attachments = [asset({ assetId: "a" }), asset({ assetId: "b" })];
      return fileSystem.rm(path, options);
    },
  };
  await client.upload("next", TEXT, { assetId: "next" });
  expect((await listFiles()).filter((name) => name.endsWith(".asset"))).toHaveLength(2);
});

test.each([
  [
    "is asked for",
    async () => {
      client.send({ type: "asset:head", requestId: "r", assetId: "a" });
      expect(await client.next("asset:head:result")).toMatchObject({ exists: true });
    },
  ],
  ["is sent again", () => client.upload("again", TEXT, { assetId: "a" })],
])("a former file that %s stays while its note is on the way", async (_, want) => {
  now = Date.UTC(2027, 0);
  await start({ maxAssetsPerRoom: 2 });
  for (const assetId of ["a", "b"]) await client.upload(assetId, TEXT, { assetId });
  now += 60_000;
  // Both files are now old enough to give way. The wish for a starts its time anew, so b goes.
  await want();
  await client.upload("next", TEXT, { assetId: "next" });
  expect((await listFiles()).filter((name) => name.endsWith(".asset"))).toEqual(["a.asset", "next.asset"]);
});

test("of two uploads at once, both count before either is stored", async () => {
  await start({ maxAssetsPerRoom: 1 });
  await client.start("t", TEXT);
  await expect(client.start("u", TEXT, { assetId: "b" })).rejects.toThrow("local asset count limit");
});

test("a connection runs two uploads, and nobody else can upload what it does", async () => {
  const other = new AssetClient(relay, room, "other");
  await client.start("t", TEXT);
  // Differs from asset only in case and is taken for the same id, as both would be one file on
  // some disks.
  await expect(other.start("u", TEXT, { assetId: "ASSET" })).rejects.toThrow("already being transferred");
  await client.start("u", TEXT, { assetId: "b" });
  await expect(client.start("v", TEXT, { assetId: "c" })).rejects.toThrow("Too many attachment transfers");
  // The cancel frees one of the connection's two places, so the third upload can begin, at chunk
  // 0.
  client.send({ type: "asset:transfer:cancel", transferId: "t" });
  expect(await client.start("v", TEXT, { assetId: "c" })).toBe(0);
  // Without resumable, nothing waits for a return: the disconnect ends both uploads.
  await client.disconnect();
  expect([await listFiles(), isAtRest()]).toEqual([[], true]);
});

test("an upload goes on after a cut, and nothing on the dead connection can end it", async () => {
  const content = createContent(8 * CHUNK);
  const resumable = { resumable: true, assetId: "new" } as const;
  await client.start("t", content, resumable);
  for (let index = 0; index < 5; index++) client.sendChunk("t", content, index);
  await client.next("asset:upload:ack");
  // Still waiting for their turn while the client is back already.
  const next = new AssetClient(relay, room, "client");
  // Chunk 7 is out of sequence, which ends an upload, and so does a cancel. Both come over the old
  // connection and must not count once the new one has taken over.
  client.sendChunk("t", content, 7);
  client.send({ type: "asset:transfer:cancel", transferId: "t" });
  // Another name makes it a different upload, so it can't take this one over.
  await expect(next.start("t", content, { ...resumable, name: "other" })).rejects.toThrow(
    "integrity_failed: That attachment is already being transferred.",
  );
  const first = await next.start("t", content, resumable);
  expect(first).toBeGreaterThan(0);
  await client.disconnect();
  for (let index = first; index < 6; index++) {
    next.sendChunk("t", content, index);
    await next.next("asset:upload:ack");
  }

  await next.disconnect();
  const last = new AssetClient(relay, room, "client");
  // Here each chunk up to index 5 was acknowledged before the cut, so the place is known exactly.
  expect(await last.start("t", content, resumable)).toBe(6);
  expect(await last.upload("t", content, resumable)).toMatchObject({ sha256: sha256(content) });
  expect(isAtRest()).toBe(true);
});

test("who goes on with an upload has it alone, from the first chunk that isn't on its way to the disk", async () => {
  const content = createContent(3 * CHUNK);
  let write = () => {};
  const written = new Promise<void>((resolve) => {
    write = resolve;
  });
  relay.assetStore.fileSystem = {
    ...realFileSystem,
    async open(...path) {
      const file = await realFileSystem.open(...path);
      // Kept before it is replaced, as the wrapper has to call the original on the same file
      // handle.
      const { writeFile } = file;
      file.writeFile = (...data) => written.then(() => writeFile.apply(file, data));
      return file;
    },
  };
  await client.start("t", content, { resumable: true });
  client.sendChunk("t", content, 0);
  // Gives the chunk time to reach the held write, so that the takeover meets it halfway to the
  // disk.
  await setTimeout(20);
  // The relay may not know yet that the earlier connection is dead.
  const next = new AssetClient(relay, room, "next", "device-client");
  const resumed = next.start("t", content, { resumable: true });
  await setTimeout(20);
  write();
  // The takeover waits for that write and goes on after it, at 1; at 0 the chunk would come twice.
  expect(await resumed).toBe(1);
  await client.next("asset:upload:ack");

  // The earlier connection got its acknowledgement but has lost the transfer: neither its cancel
  // nor its chunk reaches the upload.
  client.send({ type: "asset:transfer:cancel", transferId: "t" });
  client.sendChunk("t", content, 0);
  await expect(client.next("asset:upload:ack")).rejects.toThrow("Attachment transfer was not started.");
  next.sendChunk("t", content, 1);
  expect(await next.next("asset:upload:ack")).toMatchObject({ nextIndex: 2 });
});

test("an upload whose file has half a chunk is begun anew, also by who has just taken it over", async () => {
  const content = createContent(3 * CHUNK);
  const { fileSystem, failing } = watchFileSystem();
  let fail = () => {};
  const failed = new Promise<void>((resolve) => {
    fail = resolve;
  });
  relay.assetStore.fileSystem = {
    ...fileSystem,
    async open(...path) {
      const file = await fileSystem.open(...path);
      const { writeFile } = file;
      file.writeFile = (...data) => failed.then(() => writeFile.apply(file, data));
      return file;
    },
  };
  await client.start("t", content, { resumable: true });
  // Writes fail from here on, but the gate above holds this one until the second client has asked
  // to take over.
  failing.step = "write";
  client.sendChunk("t", content, 0);
  await setTimeout(20);
  const next = new AssetClient(relay, room, "next", "device-client");
  const resumed = next.start("t", content, { resumable: true });
  await setTimeout(20);
  fail();
  await expect(client.next("asset:upload:ack")).rejects.toThrow("storage_unavailable");
  failing.step = undefined;
  // The failed write may have left part of a chunk in the file, so the new owner starts at 0
  // rather than behind it.
  expect(await resumed).toBe(0);
  expect(await next.upload("t", content, { resumable: true })).toMatchObject({ sha256: sha256(content) });
  expect(isAtRest()).toBe(true);
});

test.each(["device-client", "device-other"])(
  "who closes a window in the middle of an upload leaves it to whoever comes next (%s)",
  async (deviceId) => {
    const content = createContent(3 * CHUNK);
    await client.start("t", content, { resumable: true });
    client.sendChunk("t", content, 0);
    await client.next("asset:upload:ack");
    await client.disconnect();
    // The transfer id differs from the first one too: what identifies the upload is the device and
    // the asset, so the same device goes on at 1 and another begins at 0.
    const next = new AssetClient(relay, room, "next", deviceId);
    // Another device may have other content.
    expect(await next.start("u", content, { resumable: true })).toBe(deviceId === "device-client" ? 1 : 0);
    expect(await next.upload("u", content, { resumable: true })).toMatchObject({ sha256: sha256(content) });
    expect(isAtRest()).toBe(true);
  },
);

test("a device that comes and goes leaves no more than a few uploads behind", async () => {
  for (let index = 0; index < 20; index++) {
    // Each round leaves a resumable upload of a new asset behind, 20 in all; fewer than seven open
    // files means that earlier ones were given up.
    await client.start("t", TEXT, { resumable: true, assetId: `a${index}` });
    await client.disconnect();
    client = new AssetClient(relay, room);
  }
  expect((await listOpenFiles(folder.path)).length).toBeLessThan(7);
});

test("who announces a large file and hardly sends any of it keeps nobody else from sending", async () => {
  await start({ maxRoomAssetBytes: 100_000_000 });
  // Declares nearly the whole limit without sending a byte; 1,000 bytes are left, too few for the
  // other's two chunks.
  const large = { byteLength: 99_999_000, chunkCount: countAssetChunks(99_999_000) };
  await client.start("t", TEXT, large);
  const other = new AssetClient(relay, room, "other");
  const content = createContent(2 * CHUNK);
  await expect(other.upload("t", content, { assetId: "new" })).rejects.toThrow("storage limit");
  // After a minute without a chunk the reservation gives way, and the same upload fits.
  now += 60_000;
  expect(await other.upload("t", content, { assetId: "new" })).toMatchObject({ created: true });
});

test("an upload that waits to be gone on with gives way at once where another needs its space", async () => {
  await start({ maxRoomAssetBytes: 3 * CHUNK });
  const content = createContent(2 * CHUNK);
  await client.start("t", content, { resumable: true });
  // Two chunks stay reserved of three. The other upload needs two as well, so it fits only if this
  // one goes, and the clock doesn't move before that.
  await client.disconnect();
  const other = new AssetClient(relay, room, "other");
  expect(await other.upload("t", content, { assetId: "new" })).toMatchObject({ created: true });
});

test("an upload for which space was sought for long is refused where there is none", async () => {
  // Each look at the clock moves it on by a minute, so the upload seems old while space is still
  // being sought. It has to end with a refusal all the same.
  await start({ maxRoomAssetBytes: 5, now: () => (now += 60_000) });
  const large = { byteLength: 99_999_000, chunkCount: countAssetChunks(99_999_000) };
  await expect(client.start("t", TEXT, large)).rejects.toThrow("storage limit");
});

test("an upload that nobody goes on with is given up after ten minutes", async () => {
  await client.start("t", createContent(2 * CHUNK), { resumable: true });
  await client.disconnect();
  now += SECURE_ASSET_RESUME_TTL_MS - 1;
  relay.assets.cleanUp();
  expect(relay.assets.isWritingTo(room.code)).toBe(true);
  now++;
  relay.assets.cleanUp();
  await expect.poll(isAtRest).toBe(true);
  expect(await listFiles()).toEqual([]);
});

test("a download goes on where it was cut, and only in turn", async () => {
  const content = createContent(20 * CHUNK);
  await client.upload("t", content);
  // Resuming at 19 brings the last chunk. 20 is the end and brings nothing, which is valid, and 21
  // lies behind it.
  expect(content.subarray(19 * CHUNK).equals(await client.download("asset", 8, 19))).toBe(true);
  expect((await client.download("asset", 8, 20)).length).toBe(0);
  await expect(client.download("asset", 8, 21)).rejects.toThrow("Attachment resume position is invalid.");
  await expect(client.download("other", 8)).rejects.toThrow("not_found: Attachment not found.");

  const start = { type: "asset:download:start", requestId: "r", assetId: "asset" } as const;
  client.send({ ...start, acknowledgedChunks: true, windowChunks: 8 });
  const { transferId } = await client.next("asset:download:meta");
  for (let index = 0; index < 8; index++) await client.next("asset:download:chunk");
  // The first acknowledgement has to say 1. Skipping to 2 ends the download, so that the right one
  // comes too late afterwards.
  client.send({ type: "asset:download:ack", requestId: "r", transferId, nextIndex: 2 });
  await expect(client.next("asset:download:complete")).rejects.toThrow(
    "Attachment acknowledgement is out of sequence.",
  );
  expect(client.socket.types).not.toContain("asset:download:chunk");
  client.send({ type: "asset:download:ack", requestId: "r", transferId, nextIndex: 1 });
  await expect(client.next("asset:download:complete")).rejects.toThrow(
    "Attachment transfer was not started.",
  );
});

test("downloads that nobody goes on with hold no file open", async () => {
  await client.upload("t", createContent(2 * CHUNK));
  const start = { type: "asset:download:start", assetId: "asset", acknowledgedChunks: true } as const;
  // None of the 50 is acknowledged or finished by the client, yet the file must not be held open
  // for them.
  for (let index = 0; index < 50; index++) {
    client.send({ ...start, requestId: `r${index}` });
    await client.next("asset:download:chunk");
  }
  expect(await listOpenFiles(folder.path)).toEqual([]);
});

test("sending waits for who reads slowly, and a cancel is heard meanwhile", async () => {
  const content = createContent(20 * CHUNK);
  await client.upload("t", content);
  const { socket } = client;
  // Pretends that this much is still unsent on the socket, which makes the relay hold chunks back
  // until the value falls.
  socket.bufferedAmount = 512 * 1024;
  const loading = client.download("asset");
  await setTimeout(50);
  expect(socket.types).not.toContain("asset:download:chunk");
  socket.bufferedAmount = 0;
  expect(content.equals(await loading)).toBe(true);

  socket.bufferedAmount = 512 * 1024;
  client.send({ type: "asset:download:start", requestId: "r", assetId: "asset" });
  await client.next("asset:download:meta");
  // The download is cancelled under its request id. The answer to the head request then shows that
  // the relay has come past the cancel, so the check for chunks comes after it.
  client.send({ type: "asset:transfer:cancel", transferId: "r" });
  socket.bufferedAmount = 0;
  client.send({ type: "asset:head", requestId: "h", assetId: "asset" });
  expect(await client.next("asset:head:result")).toMatchObject({ exists: true });
  expect(socket.types).not.toContain("asset:download:chunk");
});

test("news of an attachment outlive a change that fails in the group meanwhile", async () => {
  const other = new AssetClient(relay, room, "other");
  const fail = async () => {
    throw new Error("Sync storage is full.");
  };
  // The function returned here throws, so the whole change is rejected, though the upload inside
  // it has gone through and others still need to hear of it.
  const bridge = { beginLegacyMutation: () => fail } as unknown as GroupSyncBridge;
  room.sharing = { bridge };
  const change = runInMutationScope(relay, room, async () => void (await client.upload("t", TEXT)));
  await expect(change).rejects.toThrow("Sync storage is full.");
  expect(await other.next("asset:available")).toMatchObject({ assetId: "asset" });
});

test("a damaged asset is served to nobody, and the same content mends it", async () => {
  await client.upload("t", TEXT);
  // As long as hello, so the size gives nothing away and only the hash does.
  await writeFile(pathOf("asset.asset"), "jello");
  client.send({ type: "asset:head", requestId: "h", assetId: "asset" });
  expect(await client.next("asset:head:result")).toMatchObject({ exists: false });
  await expect(client.download("asset")).rejects.toThrow(
    "integrity_failed: Stored attachment failed its integrity check.",
  );
  // Even the bytes that now lie on the disk are refused, since the recorded hash decides. The
  // original content is taken and repairs the file, but with created false.
  await expect(client.upload("u", Buffer.from("jello"))).rejects.toThrow("already used by different content");
  expect(await client.upload("u", TEXT)).toMatchObject({ created: false });
  expect(TEXT.equals(await client.download("asset"))).toBe(true);
});

test("what can't be read now is neither missing nor free to be replaced", async () => {
  await client.upload("t", TEXT);
  // More than can be read at once: the plainest error that any account and any disk gives.
  await truncate(pathOf("asset.json"), 2 ** 31);
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  // Both get the general error instead of not found or a replacement, with one warning each, and
  // the two files stay.
  for (const attempt of [() => client.upload("u", Buffer.from("other")), () => client.download("asset")])
    await expect(attempt()).rejects.toThrow("invalid_transfer: Attachment transfer failed.");
  expect(warn).toHaveBeenCalledTimes(2);
  warn.mockRestore();
  expect(await listFiles()).toEqual(["asset.asset", "asset.json"]);
  expect(isAtRest()).toBe(true);
});

test("on a disk that ignores case, one asset isn't taken for another", async () => {
  await client.upload("t", TEXT, { assetId: "A" });
  // What such a disk would find under the other name.
  for (const ending of ["asset", "json"]) await link(pathOf(`A.${ending}`), pathOf(`a.${ending}`));
  // The name a now leads to the files of A. Even equal content must not pass as already stored
  // there, since a download of a finds no asset with that id.
  for (const content of [TEXT, PNG])
    await expect(client.upload("u", content, { assetId: "a" })).rejects.toThrow(
      "already used by different content",
    );
  await expect(client.download("a")).rejects.toThrow("Attachment not found.");
});
