/*
 * Checks the parts of the asset store directly on a temporary folder, without a relay or a client.
 * Most tests store a good asset first and then damage its files by hand, so that cleanup, usage
 * counting and verification meet the states that a crash or a foreign change can leave. An asset
 * counts only when its data file and its JSON file are both there and fit together. The last tests
 * cover the verification cache, the room folder and the quota options.
 */
import { mkdir, readdir, rm, symlink, truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { realFileSystem } from "@vantorel/files";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test } from "vitest";
import { cleanupInterruptedAssetWrites } from "../../src/assets/folders.js";
import { resolveAssetQuotaPolicy } from "../../src/assets/quota.js";
import { ensureAssetRoomDirectory } from "../../src/assets/storedAsset.js";
import { loadAssetUsage } from "../../src/assets/usage.js";
import {
  type AssetVerificationCache,
  MAX_VERIFICATION_CACHE_ENTRIES,
  rememberVerifiedAsset,
  setVerificationCache,
  verifyStoredAsset,
} from "../../src/assets/verification.js";
import { resolveRelayOptions } from "../../src/model/options.js";
import { storeAsset } from "../support/storeAsset.js";

const ROOM = "123456";
let folder: Awaited<ReturnType<typeof temporaryFolder>>;
beforeEach(async () => {
  folder = await temporaryFolder();
});
afterEach(() => folder.remove());

const pathOf = (name: string) => join(folder.path, ROOM, name);

test("interrupted writes go, complete assets stay and are counted", async () => {
  // Each asset begins complete, as a pair of files. The names tell what is done to them next:
  // short loses 3 of its 7 bytes, lonely its metadata and headless its data.
  for (const assetId of ["whole", "short", "lonely", "headless"])
    await storeAsset(folder.path, ROOM, assetId, "content");
  await writeFile(pathOf("short.asset"), "cont");
  await rm(pathOf("lonely.json"));
  await rm(pathOf("headless.asset"));
  await writeFile(pathOf("whole.asset.12-0123456789abcdef.tmp"), "x");
  // A folder stays even if its name ends like that of a temporary file.
  await mkdir(pathOf("folder.tmp"));
  // The name notes is no room code, so the cleanup must leave even a .tmp file in it alone.
  await mkdir(join(folder.path, "notes"));
  await writeFile(join(folder.path, "notes", "mine.tmp"), "x");

  await cleanupInterruptedAssetWrites(folder.path);
  expect(await readdir(join(folder.path, ROOM))).toEqual(["folder.tmp", "whole.asset", "whole.json"]);
  expect(await readdir(join(folder.path, "notes"))).toEqual(["mine.tmp"]);
  // Only whole is counted, with the 7 bytes of "content". Sizes are bigints, while the number of
  // assets is a plain number.
  expect(await loadAssetUsage(folder.path)).toEqual({
    assetsByRoom: new Map([[ROOM, new Map([["whole", 7n]])]]),
    bytesByRoom: new Map([[ROOM, 7n]]),
    totalBytes: 7n,
    totalAssets: 1,
    reservations: new Set(),
  });
  // A directory that doesn't exist yet is no error: the call has to resolve, or the test fails
  // here.
  await cleanupInterruptedAssetWrites(join(folder.path, "missing"));
});

test("an asset that the disk doesn't let be read is neither deleted nor in the way", async () => {
  await storeAsset(folder.path, ROOM, "whole", "content");
  await storeAsset(folder.path, ROOM, "unread", "content");
  // More than can be read at once: the plainest error that any account and any disk gives.
  await truncate(pathOf("unread.json"), 2 ** 31);
  await cleanupInterruptedAssetWrites(folder.path);
  // Both pairs are still there, 2 data files and 2 metadata files. An error while reading is no
  // proof that an asset is damaged, so it must not lead to deletion.
  expect((await readdir(join(folder.path, ROOM))).length).toBe(4);
  expect((await loadAssetUsage(folder.path)).totalAssets).toBe(1);
});

test("a file that can't be deleted at the moment doesn't keep the relay from starting", async () => {
  await storeAsset(folder.path, ROOM, "short", "content");
  await writeFile(pathOf("short.asset"), "cont");
  await writeFile(pathOf("a.asset.12-0123456789abcdef.tmp"), "x");
  // Replaces only the deletion and lets the other operations work on the real disk, so the cleanup
  // finds the leftovers but can't remove them.
  const rm = () => Promise.reject(Object.assign(new Error("busy"), { code: "EBUSY" }));
  await cleanupInterruptedAssetWrites(folder.path, { ...realFileSystem, rm });
  // The leftovers are still on disk at this point, yet the cut asset isn't counted. The next
  // cleanup, with a working rm, removes them.
  expect((await loadAssetUsage(folder.path)).totalAssets).toBe(0);
  await cleanupInterruptedAssetWrites(folder.path);
  expect(await readdir(join(folder.path, ROOM))).toEqual([]);
});

test("an asset is read again only when its file has changed", async () => {
  const cache: AssetVerificationCache = new Map();
  const metadata = await storeAsset(folder.path, ROOM, "a", "content");
  const path = pathOf("a.asset");
  expect(await verifyStoredAsset(path, metadata, cache)).toBe(true);
  // Turns the remembered verdict around while the file stays good. The false that follows can only
  // come from the cache, which shows that the file wasn't read again.
  cache.get(path)!.valid = false;
  expect(await verifyStoredAsset(path, metadata, cache)).toBe(false);

  // "changed" has 7 bytes like "content", so the size alone can't give the change away.
  await writeFile(path, "changed");
  expect(await verifyStoredAsset(path, metadata, cache)).toBe(false);
  // The remembered verdict is false by now, so the true that follows needs a fresh look at the
  // file.
  await writeFile(path, "content");
  expect(await verifyStoredAsset(path, metadata, cache)).toBe(true);

  // The link leads to a file that has just been found valid, so it is refused for being a link and
  // not for its content.
  await symlink(path, pathOf("link"));
  expect(await verifyStoredAsset(pathOf("link"), metadata, cache)).toBe(false);
  await writeFile(path, "longer than that");
  await expect(rememberVerifiedAsset(path, metadata, cache)).rejects.toThrow(
    "Committed asset size does not match its metadata.",
  );
  // The entry that path had is gone as well, and neither the link nor the file of the wrong size
  // has left one.
  expect(cache.size).toBe(0);
});

test("verdicts are forgotten by last use", () => {
  const cache: AssetVerificationCache = new Map();
  const entry = { size: 1, modifiedAtNs: 1n, changedAtNs: 1n, sha256: "", valid: true };
  for (let index = 0; index < MAX_VERIFICATION_CACHE_ENTRIES; index++)
    setVerificationCache(cache, `${index}`, entry);
  // Setting "0" again makes it the newest entry and leaves "1" as the oldest. The cache is full,
  // so "new" pushes out "1" and the size stays at the maximum.
  setVerificationCache(cache, "0", entry);
  setVerificationCache(cache, "new", entry);
  expect([cache.size, cache.has("0"), cache.has("1")]).toEqual([MAX_VERIFICATION_CACHE_ENTRIES, true, false]);
});

test("a room's folder is made when missing, and never followed elsewhere", async () => {
  expect(await ensureAssetRoomDirectory(folder.path, ROOM)).toBe(join(folder.path, ROOM));
  // The link leads to an existing directory, so a check that follows links would accept it. The
  // other code, 333333, is taken by a plain file.
  await symlink(folder.path, join(folder.path, "222222"));
  await writeFile(join(folder.path, "333333"), "");
  for (const code of ["222222", "333333"])
    await expect(ensureAssetRoomDirectory(folder.path, code)).rejects.toMatchObject({ status: 500 });
});

test.each([-1, 1.5, "9"])("a limit of %s stops the start", (maxAssetsPerRoom) => {
  // The cast gets the string "9" past the type check: a numeric string is refused like a negative
  // or broken number. Resolving the options must not throw yet, since the error is expected from
  // the quota policy.
  const options = resolveRelayOptions({ maxAssetsPerRoom: maxAssetsPerRoom as number });
  expect(() => resolveAssetQuotaPolicy(options)).toThrow(
    new RangeError("maxAssetsPerRoom must be a non-negative safe integer."),
  );
});
