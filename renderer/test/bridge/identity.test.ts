/*
 * Checks how the window gets its identity and its secure profile from the main process. A fake
 * storage starts with one old plain-text credential and one unrelated entry, so each test can tell
 * whether the old value was moved, kept or left behind.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { loadDesktopIdentity } from "../../src/bridge/desktopIdentity.js";
import { loadLocalSecureProfile } from "../../src/bridge/localSecureProfile.js";
import { MemoryStorage } from "../support/memoryStorage.js";

const IDENTITY = { version: 1, deviceCredential: "c".repeat(43), auxiliaryToken: "t".repeat(43) } as const;

let storage: MemoryStorage;
beforeEach(() => {
  storage = new MemoryStorage([
    ["nuvrel.desktopDeviceCredential", "old-credential"],
    ["nuvrel.other", "kept"],
  ]);
});

test("what earlier versions kept in plain text goes to the main process, whose answer counts", async () => {
  const getOrCreate = vi.fn(async () => IDENTITY);
  expect(await loadDesktopIdentity(storage, { getOrCreate })).toEqual(IDENTITY);
  // The storage has no old token, so that field is passed as undefined.
  expect(getOrCreate).toHaveBeenCalledWith({ deviceCredential: "old-credential", auxiliaryToken: undefined });
  expect([...storage.keys()]).toEqual(["nuvrel.other"]);
});

// Each row spoils one field of a valid identity. The token keeps its 43 characters, so it fails
// for their kind and not for their number.
test.each([
  ["another version", { ...IDENTITY, version: 2 }],
  ["a credential that is too short", { ...IDENTITY, deviceCredential: "c".repeat(31) }],
  ["a token with other characters", { ...IDENTITY, auxiliaryToken: "ü".repeat(43) }],
])("an identity with %s is refused, and the old values stay", async (_, answer) => {
  const bridge = { getOrCreate: async () => answer as typeof IDENTITY };
  await expect(loadDesktopIdentity(storage, bridge)).rejects.toThrow("response is invalid");
  // Both entries are still there: the old credential may go only after a valid answer, or it would
  // be lost.
  expect(storage.size).toBe(2);
});

test("plain text that can't be removed is a failure", async () => {
  // Removal that silently does nothing must be noticed by looking at the storage afterwards.
  storage.removeItem = () => {};
  await expect(loadDesktopIdentity(storage, { getOrCreate: async () => IDENTITY })).rejects.toThrow(
    "The legacy plaintext desktop identity could not be removed.",
  );
});

test("a profile of the main process is checked before anybody connects with it", async () => {
  const localProfile = async (roomCode: string) => ({ version: 2, roomCode }) as never;
  await expect(loadLocalSecureProfile("123456", { localProfile, summary: vi.fn() })).rejects.toThrow(
    "Invalid secure reconnect profile.",
  );
  await expect(loadLocalSecureProfile("123456", undefined)).rejects.toThrow("is unavailable");
});
