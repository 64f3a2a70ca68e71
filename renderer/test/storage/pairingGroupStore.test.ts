/*
 * Checks the rules for the members of a pairing group, its reading and writing with a fallback,
 * and a hash that is computed in slices. Groups are values: an operation that changes nothing
 * returns the object it was given, which the tests compare by identity.
 */
import { expect, test } from "vitest";
import {
  createLocalPairingGroup,
  keepOnlyLocalMember,
  pairingGroupAddDecision,
  readPairingGroup,
  removePairingGroupMember,
  upsertPairingGroupMember,
  writePairingGroup,
} from "../../src/storage/pairingGroupStore.js";
import { sha256HexOfBlob } from "../../src/storage/sha256HexOfBlob.js";
import { MemoryStorage } from "../support/memoryStorage.js";

const alone = createLocalPairingGroup("desk", "Desk", "desktop", 1);
const join = (group: typeof alone, id: string) => upsertPairingGroupMember(group, id, id, "mobile", 2);

test("a group has five devices; a known one keeps its name and gets its kind", () => {
  // The local device and four others make five, so the next one meets the limit.
  const full = ["a", "b", "c", "d"].reduce(join, alone);
  expect([alone, full].map(pairingGroupAddDecision)).toEqual(["allow", "device-limit"]);
  expect(join(full, "e")).toBe(full);
  expect(join(full, "a")).toBe(full);
  // The kind is replaced, while the name "a" and the pairing time 2 stay.
  expect(upsertPairingGroupMember(full, "a", "other", "desktop").members[1]).toEqual({
    deviceId: "a",
    deviceKind: "desktop",
    deviceName: "a",
    pairedAt: 2,
  });
  expect(removePairingGroupMember(full, "e")).toBe(full);
  expect(keepOnlyLocalMember(full, "desk")).toEqual({ group: alone, removedDeviceIds: ["a", "b", "c", "d"] });
});

test("a group that can't be read or stored is no obstacle", () => {
  const storage = new MemoryStorage([["key", '{"schemaVersion":1}']]);
  expect(readPairingGroup(storage, "key", alone)).toBe(alone);
  expect(writePairingGroup(storage, "key", join(alone, "a"))).toBe(true);
  expect(readPairingGroup(storage, "key", alone).members).toHaveLength(2);
  // Even an unchanged group doesn't fit now; the write answers false and doesn't throw.
  storage.capacity = 0;
  expect(writePairingGroup(storage, "key", alone)).toBe(false);
});

test("a file's hash doesn't depend on the slices in which it is read", async () => {
  const blob = new Blob(["abcdefghij"]);
  const whole = await sha256HexOfBlob(blob);
  expect(whole).toBe("72399361da6a7754fec986dca5b7cbaf1c810a28ded4abaf56b2106d06cb78b0");
  // Ten bytes in slices of 3, 3, 3 and 1. A slice of 0 would make no progress, so it is refused.
  expect(await sha256HexOfBlob(blob, 3)).toBe(whole);
  await expect(sha256HexOfBlob(blob, 0)).rejects.toThrow("Invalid SHA-256 chunk size.");
});
