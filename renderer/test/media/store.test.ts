/*
 * Tests the parts that keep media in a window: the database and memory behind a room store, the
 * moving of attachments between rooms, the object URLs of shown pictures, the views and the
 * transfer progress. The room tests write to the database or memory directly and then look through
 * a store made anew over both. Time comes from a manual clock where pauses matter, while database
 * work and microtasks still run in real time and have to be awaited.
 */
import "fake-indexeddb/auto";
import { ManualClock } from "@vantorel/testing";
import { IDBFactory } from "fake-indexeddb";
import { beforeEach, expect, test } from "vitest";
import { createWindowMedia } from "../../src/media/createWindowMedia.js";
import { MediaMemoryCache } from "../../src/media/store/MediaMemoryCache.js";
import { createMediaRoomStore } from "../../src/media/store/MediaRoomStore.js";
import { MAX_MEDIA_OBJECT_URLS, MediaStates, PENDING } from "../../src/media/store/MediaStates.js";
import { MediaDatabase } from "../../src/media/store/mediaDatabase.js";
import { copyMediaToCanonicalRoom, moveMediaToCanonicalRoom } from "../../src/media/store/relocateMedia.js";
import { TransferProgressRegistry } from "../../src/media/transfers/transferProgress.js";
import { pictureAttachment } from "./testWindow.js";

const OLD = "111111";
const NEW = "222222";
const text = async (blob: Blob | null) => blob && (await blob.text());

let database: MediaDatabase;
let memory: MediaMemoryCache;
/**
 * Made anew at each call over the same database and memory, so nothing that a test reads can come
 * from an earlier store object.
 */
const store = () => createMediaRoomStore(database, memory);
const relocation = (...assetIds: string[]) => ({ previousCode: OLD, canonicalCode: NEW, assetIds });
// A new factory is an empty database, so rooms and assets with the same names don't meet across
// tests.
beforeEach(() => {
  database = new MediaDatabase(new IDBFactory());
  memory = new MediaMemoryCache();
});

test("a move takes every attachment along, also what only the memory holds, and empties the old room", async () => {
  await database.putStoredMediaBlob(OLD, "a", new Blob(["A"]));
  await database.putStoredMediaBlob(OLD, "same", new Blob(["S"]));
  await database.putStoredMediaBlob(NEW, "same", new Blob(["S"]));
  // Memory has one flat key for room and asset, here 111111:b.
  memory.rememberMediaBlob(`${OLD}:b`, new Blob(["B"]));
  await copyMediaToCanonicalRoom(relocation("a", "b", "same", "none"), store());
  // Copying has also written the old room's memory-only blob to the database, under the old code.
  expect(await text(await database.readStoredMediaBlob(OLD, "b"))).toBe("B");
  // By now the new room holds all three blobs. Equal content there is no collision, and an asset
  // that neither room has is passed over.
  await moveMediaToCanonicalRoom(relocation("a", "b", "same", "none"), store());
  const rooms = [OLD, NEW].map((code) =>
    Promise.all(["a", "b", "same", "none"].map(async (id) => text(await store().read(code, id)))),
  );
  expect(await Promise.all(rooms)).toEqual([
    [null, null, null, null],
    ["A", "B", "S", null],
  ]);
});

test("a move stops before it loses anything", async () => {
  await database.putStoredMediaBlob(OLD, "a", new Blob(["old"]));
  await database.putStoredMediaBlob(NEW, "a", new Blob(["new"]));
  // The same asset with other bytes in the new room stops the move, and the old room keeps its
  // blob.
  await expect(moveMediaToCanonicalRoom(relocation("a"), store())).rejects.toMatchObject({
    name: "MediaRoomBlobCollisionError",
    message: "Stored media differs in the destination room for asset a.",
  });
  expect(await text(await database.readStoredMediaBlob(OLD, "a"))).toBe("old");
  const changing = store();
  // Taken out before it is replaced, so that the replacement can still call it; it is called
  // without its object.
  const { writeIfAbsent } = changing;
  await database.putStoredMediaBlob(OLD, "b", new Blob(["b"]));
  changing.writeIfAbsent = async (...written) => {
    // This happens after the move has read the blob and before it writes. The memory copy goes
    // too, so that another look at the old room meets the changed bytes.
    memory.delete(`${OLD}:b`);
    await database.putStoredMediaBlob(OLD, "b", new Blob(["changed"]));
    return writeIfAbsent(...written);
  };
  await expect(moveMediaToCanonicalRoom(relocation("b"), changing)).rejects.toThrow(
    "Stored media changed during room relocation for asset b.",
  );
  const tooMany = Array.from({ length: 8193 }, (_, index) => `a${index}`);
  // The first list fails by its length, the second by the form of its one id.
  for (const ids of [tooMany, ["../a"]])
    await expect(copyMediaToCanonicalRoom(relocation(...ids), store())).rejects.toThrow(
      "Media room relocation asset list is invalid or exceeds its safe bound.",
    );
});

test("memory holds the newest 24 blobs and 150 MiB", () => {
  // The cache is given nothing but a size, which spares the test from filling 150 MiB.
  const sized = (size: number) => ({ size }) as Blob;
  // Blobs 0 to 24 are 25, one too many, so the oldest goes and blob 1 stays.
  for (let index = 0; index < 25; index++) memory.rememberMediaBlob(`${index}`, sized(1));
  expect([memory.get("0"), memory.get("1")]).toEqual([null, sized(1)]);
  // Exactly 150 MiB is still accepted, but leaves no room for even a single byte beside it, so
  // blob 24 goes as well.
  memory.rememberMediaBlob("large", sized(150 * 2 ** 20));
  expect([memory.get("24"), memory.get("large")?.size]).toEqual([null, 150 * 2 ** 20]);
  // A blob above the limit by itself isn't kept at all.
  memory.rememberMediaBlob("larger", sized(200 * 2 ** 20));
  expect(memory.get("larger")).toBeNull();
});

test("a picture that is shown keeps its address, however many there are, also while its view changes its list", async () => {
  const addresses = new Set<string>();
  // The set stands for the browser's list of live addresses: creating adds one and revoking
  // removes it.
  const states = new MediaStates({
    createObjectURL() {
      const url = `blob:${Math.random()}`;
      addresses.add(url);
      return url;
    },
    revokeObjectURL: (url) => addresses.delete(url),
  });
  const keys = Array.from({ length: 60 }, (_, index) => `key-${index}`);
  // Held before they are shown, so all 60 keep their addresses although that is above the limit.
  const release = states.hold(keys);
  const show = (key: string) => states.showBlob(key, new Blob(), { status: "ready" });
  keys.forEach(show);
  expect([addresses.size, states.get("key-0").status]).toEqual([60, "ready"]);
  // A view that changes its list lets go and holds again in the same turn. The clearing waits for
  // a microtask and finds the keys held once more.
  release();
  const releaseLater = states.hold(keys);
  await Promise.resolve();
  expect(addresses.size).toBe(60);
  releaseLater();
  await Promise.resolve();
  // Now nobody holds them, and the oldest go first: key-0 to key-19 lose their addresses, which
  // leaves 40.
  expect([addresses.size, states.get("key-19"), states.get("key-20").status]).toEqual([
    MAX_MEDIA_OBJECT_URLS,
    PENDING,
    "ready",
  ]);
  // A key that nobody holds counts against the limit at once, so key-60 pushes out key-20.
  show("key-60");
  expect([addresses.size, states.get("key-20")]).toEqual([MAX_MEDIA_OBJECT_URLS, PENDING]);
});

test("a view tells of many pictures together, reloads nothing that it has, and gives up only the source that failed", async () => {
  const clock = new ManualClock();
  const events = new EventTarget();
  const media = createWindowMedia({ clock, events, indexedDB: new IDBFactory() });
  const pictures = Array.from({ length: 50 }, (_, index) => pictureAttachment(`picture-${index}`));
  // There is no token and no relay here; the content comes from the shares below.
  const access = { clientId: "window", assetToken: null };
  const views = [1, 2].map(() => media.createView({ code: OLD, access, attachments: pictures, eager: true }));
  const closes = views.map((view) => view.open());
  const [view] = views as [(typeof views)[0]];
  let news = 0;
  closes.push(view.subscribe(() => news++));
  for (const picture of pictures) await media.shareNewAttachment(OLD, access, picture, new Blob(["x"]));
  // However many changes the fifty shares make, the listener has been called once before the clock
  // moves and once more after it.
  expect(news).toBe(1);
  clock.advance(100);
  expect(news).toBe(2);
  const shown = view.read();
  expect(Object.values(shown).every(({ status, url }) => status === "ready" && url)).toBe(true);
  clock.advance(10_000);
  // The manual clock doesn't drive the database, so a reload that was wrongly begun gets real time
  // to show itself.
  await new Promise((resolve) => setTimeout(resolve, 20));
  // The very same object, not just an equal one: without a change, read gives back its last
  // result.
  expect(view.read()).toBe(shown);

  const [broken] = pictures as [(typeof pictures)[0]];
  const detail = { attachmentId: broken.id, assetId: broken.assetId };
  events.dispatchEvent(new CustomEvent("nuvrel-media-render-error", { detail }));
  await expect.poll(() => view.read()[broken.id]).toEqual({ status: "error", error: "Could not load media" });
  // The state of the neighbouring picture is still the same object, so the failure touched one
  // entry.
  expect(view.read()[pictures[1]!.id]).toBe(shown[pictures[1]!.id]);
  for (const close of closes) close();
});

test("progress is that of the slowest transfer, full for a moment, and gone when nothing is heard", () => {
  const clock = new ManualClock();
  const progress = new TransferProgressRegistry(clock);
  progress.reportTransferProgress("a", "upload", 50, 100);
  // This is 99.9 percent, so the upload at 50 is the slower one and gives the figure. An asset and
  // its preview share it.
  progress.reportTransferProgress("a-preview", "download", 999, 1000);
  expect(progress.transferProgressPercent("a")).toBe(50);
  progress.reportTransferProgress("a", "upload", 100, 100, true);
  // The finished upload no longer holds the figure back. The 99.9 that remains is rounded down, so
  // 100 isn't shown too early.
  expect(progress.transferProgressPercent("a")).toBe(99);
  clock.advance(800);
  // Nothing out of nothing counts as full when it is done, instead of dividing by zero.
  progress.reportTransferProgress("a", "download", 0, 0, true);
  expect(progress.transferProgressPercent("a-preview")).toBe(100);
  clock.advance(60_000);
  expect(progress.transferProgressPercent("a")).toBeUndefined();
});
