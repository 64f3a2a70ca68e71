/*
 * Tests the store that keeps a 32-byte key in the data folder by way of a secret store. Each test
 * gets a fresh folder and each `open` makes a new store, so a key loaded after a save has to come
 * from the disk. An empty folder gives null; a damaged file, a lost key and missing protection are
 * errors told apart by their code.
 */
import { readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createCryptoIdentityStore } from "../../src/storage/cryptoIdentityStore.js";
import { CRYPTO_IDENTITY_FILE_NAME } from "../../src/storage/dataFiles.js";
import { plainStore } from "../support/secretStore.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
beforeEach(async () => {
  folder = await temporaryFolder();
});
afterEach(() => folder.remove());

/**
 * The bytes count from 0 to 31, so a shifted or reordered key would show.
 */
const key = Buffer.from(Array.from({ length: 32 }, (_, index) => index));
const open = (changes = {}) =>
  createCryptoIdentityStore({ secretStore: plainStore, userData: folder.path, ...changes });

test("the saved key comes back in memory of its own, and the caller's bytes stay as they are", async () => {
  expect(await open().load()).toBeNull();
  // The store gets a copy, so that wiping or changing it would show against `key`.
  const given = Buffer.from(key);
  await open().save(given);
  expect(given).toEqual(key);
  const loaded = await open().load();
  expect(Buffer.from(loaded!)).toEqual(key);
  // Node often places small buffers in a shared pool. A backing buffer of exactly 32 bytes proves
  // that the key doesn't lie in one.
  expect(loaded!.buffer.byteLength).toBe(32);
});

test("a key of another length is refused before anything is written", async () => {
  await expect(open().save(key.subarray(1))).rejects.toMatchObject({ code: "CRYPTO_IDENTITY_INVALID" });
  expect(await readdir(folder.path)).toEqual([]);
});

test("a missing key beside saved state is an error, not a new installation", async () => {
  await writeFile(join(folder.path, "group-sync-v1.json"), "{}");
  await expect(open().load()).rejects.toMatchObject({ code: "CRYPTO_IDENTITY_MISSING_WITH_SAVED_STATE" });
});

// The last text holds the whole key, 44 characters of Base64, followed by spaces, so it is refused
// for its length.
test.each([
  ["empty", ""],
  ["a short key", key.subarray(1).toString("base64")],
  ["4,097 bytes long", key.toString("base64").padEnd(4097)],
])("a file that is %s is reported as damaged", async (_name, text) => {
  await writeFile(join(folder.path, CRYPTO_IDENTITY_FILE_NAME), text);
  await expect(open().load()).rejects.toMatchObject({ code: "CRYPTO_IDENTITY_CORRUPT" });
});

test("without protected storage nothing is read or written", async () => {
  // On Linux an available secret store isn't enough if it isn't marked as bound to the account.
  const store = open({ secretStore: { ...plainStore, accountBound: undefined }, platform: "linux" });
  const unavailable = { code: "CRYPTO_IDENTITY_STORAGE_UNAVAILABLE" };
  await expect(store.load()).rejects.toMatchObject(unavailable);
  await expect(store.save(key)).rejects.toMatchObject(unavailable);
  expect(() => open({ userData: "" })).toThrow(new TypeError("A desktop userData path is required."));
});
