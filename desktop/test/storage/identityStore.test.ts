/*
 * Tests the store of the desktop's identity, a device credential and an auxiliary token in one
 * file. `getOrCreate` returns what the file holds; without a file it makes an identity, takes over
 * usable legacy values, writes it and checks that it reads back the same. The tests follow both
 * paths and the failures on the way, several of them also checking that the folder stays as it
 * was. Most calls open a new store, so that nothing comes from an earlier one's memory.
 */
import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { inspect } from "node:util";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { DESKTOP_IDENTITY_FILE_NAME } from "../../src/storage/dataFiles.js";
import { createDesktopIdentityStore } from "../../src/storage/identityStore.js";
import { accountStore, plainStore } from "../support/secretStore.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
beforeEach(async () => {
  folder = await temporaryFolder();
});
afterEach(() => folder.remove());

const open = (changes = {}) =>
  createDesktopIdentityStore({ secretStore: plainStore, userData: folder.path, ...changes });
const store = (text: string) => writeFile(join(folder.path, DESKTOP_IDENTITY_FILE_NAME), text);
const stored = { version: 1, deviceCredential: "c".repeat(43), auxiliaryToken: "t".repeat(43) };

test("a new installation gets one identity, which later starts find again", async () => {
  const userData = join(folder.path, "new", "profile");
  const secretStore = accountStore();
  const first = open({ userData, secretStore });
  // Two calls at once must share one creation. The second brings a credential far too short to be
  // taken over, and still gets the identity of the first instead of an error.
  const [one, other] = await Promise.all([first.getOrCreate(), first.getOrCreate({ deviceCredential: "x" })]);
  expect(one).toEqual({
    version: 1,
    deviceCredential: expect.stringMatching(/^[\w-]{43}$/),
    auxiliaryToken: expect.stringMatching(/^[\w-]{43}$/),
  });
  expect(other).toEqual(one);
  // The missing folders are created, and no temporary file stays behind.
  expect(await readdir(userData)).toEqual([DESKTOP_IDENTITY_FILE_NAME]);
  // Latin-1 turns each byte into one character, so encrypted bytes can be searched as text.
  expect(await readFile(first.identityPath, "latin1")).not.toContain(one.deviceCredential);

  const original = { ...one };
  // The caller may change what it got; neither the store's memory nor the file may follow.
  one.deviceCredential = "changed by its caller";
  expect(await first.getOrCreate()).toEqual(original);
  expect(await open({ userData, secretStore }).getOrCreate()).toEqual(original);
});

describe("values of an earlier version", () => {
  test("are taken over on a new installation only", async () => {
    // An empty legacy value counts as absent and is replaced by a new one of 43 characters, while
    // a token of 32 characters is kept.
    const legacy = { deviceCredential: "", auxiliaryToken: "l".repeat(32) };
    const identity = await open().getOrCreate(legacy);
    expect(identity.auxiliaryToken).toBe(legacy.auxiliaryToken);
    expect(identity.deviceCredential).toHaveLength(43);
    // With an identity on the disk legacy values aren't even checked, so a number as token does no
    // harm.
    expect(await open().getOrCreate({ auxiliaryToken: 5 })).toEqual(identity);
  });

  // A credential of 31 characters is one short of the 32 accepted above for a token. Nothing may
  // be written when one value is refused.
  test.each([
    [{ deviceCredential: "a".repeat(31) }, "The legacy device credential is invalid and cannot be migrated."],
    [{ auxiliaryToken: "a".repeat(129) }, "The legacy Pin Board token is invalid and cannot be migrated."],
  ])("are refused when malformed", async (legacy, message) => {
    await expect(open().getOrCreate(legacy)).rejects.toMatchObject({
      code: "IDENTITY_MIGRATION_INVALID",
      message,
    });
    expect(await readdir(folder.path)).toEqual([]);
  });
});

test("a store may be used on Windows and macOS, and elsewhere only with a key of the account", async () => {
  // `accountBound` is what tells a store with a key of the account from a weaker one.
  const weak = { ...plainStore, accountBound: undefined };
  const unavailable = { code: "IDENTITY_ENCRYPTION_UNAVAILABLE" };
  await expect(open({ secretStore: weak, platform: "linux" }).getOrCreate()).rejects.toMatchObject(
    unavailable,
  );
  // When encryption isn't available, no platform makes up for it.
  for (const platform of ["win32", "darwin", "linux"]) {
    const secretStore = { ...plainStore, isEncryptionAvailable: () => false };
    await expect(open({ secretStore, platform }).getOrCreate()).rejects.toMatchObject(unavailable);
  }
  expect(await readdir(folder.path)).toEqual([]);
  // Neither call may throw: macOS accepts the weak store, and Linux accepts `plainStore` because
  // it is marked as bound to the account. The second call finds the identity of the first.
  await open({ secretStore: weak, platform: "darwin" }).getOrCreate();
  await open({ platform: "linux" }).getOrCreate();
});

// The version must be the number 1, not the text "1". The last case is a valid identity with
// spaces up to 65,537 bytes, one more than the limit.
test.each([
  ["empty", ""],
  ["no JSON", "{"],
  ["null", "null"],
  ["of another version", JSON.stringify({ ...stored, version: "1" })],
  ["with a short credential", JSON.stringify({ ...stored, deviceCredential: "c".repeat(31) })],
  ["one byte too long", JSON.stringify(stored).padEnd(65_537)],
])("a stored identity that is %s is reported and never replaced", async (_name, text) => {
  await store(text);
  await expect(open().getOrCreate()).rejects.toMatchObject({ code: "IDENTITY_CORRUPT" });
  expect(await readFile(join(folder.path, DESKTOP_IDENTITY_FILE_NAME), "utf8")).toBe(text);
});

test("what is logged of a mixed-up file shows nothing of the key in it", async () => {
  // Base64 isn't JSON, and the message of a failed `JSON.parse` can quote the start of its input,
  // which here would be the key.
  const key = Buffer.alloc(32, "key").toString("base64");
  await store(key);
  // The depth makes `inspect` show nested causes too, where such a message could hide.
  const failure = await open()
    .getOrCreate()
    .catch((error) => inspect(error, { depth: 9 }));
  expect(failure).toContain("IDENTITY_CORRUPT");
  expect(failure).not.toContain(key.slice(0, 4));
});

test("a stored identity may be as long as the limit and carry further keys", async () => {
  // Exactly 65,536 bytes are still accepted. The further key is tolerated in the file but left out
  // of the result.
  await store(JSON.stringify({ ...stored, later: true }).padEnd(65_536));
  expect(await open().getOrCreate()).toEqual(stored);
});

test("no new identity is made beside saved pins or pairings", async () => {
  await writeFile(join(folder.path, "relay-state.json"), "{}");
  await expect(open().getOrCreate()).rejects.toMatchObject({ code: "IDENTITY_MISSING_WITH_SAVED_STATE" });
  expect(await readdir(folder.path)).toEqual(["relay-state.json"]);
});

test("copies and backups are no saved state", async () => {
  // The name merely begins like that of a state file, so it must not block a new installation.
  await writeFile(join(folder.path, "relay-state.json.unsupported-1.backup"), "{}");
  expect(await open().getOrCreate()).toMatchObject({ version: 1 });
});

test("an identity that reads back differently is reported", async () => {
  // Decryption gives a fixed identity whatever was encrypted, so the check after writing finds
  // other values than the ones just made.
  const secretStore = { ...plainStore, decryptString: () => JSON.stringify(stored) };
  await expect(open({ secretStore }).getOrCreate()).rejects.toMatchObject({ code: "IDENTITY_VERIFY_FAILED" });
});
