/*
 * Checks how device names are kept: in the list of known devices, and in an outbox of renames that
 * the pairing group hasn't confirmed yet. A rename enters the outbox, holds off the group's older
 * name while it waits, and is pruned once the group shows the new one. Several of these functions
 * return the object they were given when nothing changes, which the tests check with `toBe`.
 */
import type { PairingGroupState, RoomPeer } from "@vantorel/protocol";
import { expect, test } from "vitest";
import {
  groupDeviceNameToAdopt,
  parseDeviceRenameOutbox,
  pruneConfirmedDeviceRenames,
  readDeviceRenameOutbox,
  removeDeviceNameOverride,
  setDeviceNameOverride,
  writeDeviceRenameOutbox,
} from "../../../src/sync/devices/deviceRenames.js";
import {
  type KnownDevice,
  mergeKnownDevices,
  renamePairedDevice,
} from "../../../src/sync/devices/knownDevices.js";
import { MemoryStorage } from "../../support/memoryStorage.js";

const peer = (deviceId: string, deviceName: string): RoomPeer => ({
  clientId: `client-${deviceId}`,
  deviceId,
  clientRole: "primary",
  deviceKind: "mobile",
  deviceName,
  appActive: true,
  isEditing: false,
});
const phone: KnownDevice = {
  clientId: "client-phone",
  deviceId: "phone",
  deviceKind: "mobile",
  deviceName: "Phone",
  nameOverride: false,
};

test("devices are known once they were seen, but neither this one nor its pin board", () => {
  // The helper gives each peer the same role and kind, so the pin board can be told here by
  // nothing but its id or name.
  const peers = [peer("desk", "Desk"), peer("board", "Windows Pin Board"), peer(" phone ", "Phone")];
  const known = mergeKnownDevices([], peers, "desk");
  // The device id is trimmed, while the client id stays as the peer sent it: the helper built it
  // from the untrimmed " phone ".
  expect(known).toEqual([{ ...phone, clientId: "client- phone " }]);
  // The same array comes back, so a caller can see by reference that there is nothing to store or
  // draw.
  expect(mergeKnownDevices(known, peers, "desk")).toBe(known);
  // The override mark goes once the peer itself reports the name that was given.
  const stored = [{ ...phone, nameOverride: true }];
  expect(mergeKnownDevices(stored, [peer("phone", "Phone")], "desk")).toEqual([phone]);
});

test("a device gets the name that the user gives, cut to forty characters", () => {
  const known = [phone];
  // A blank name trims to nothing and " Phone " trims to the present name, so neither is a change.
  expect(renamePairedDevice(known, phone, " ")).toBe(known);
  expect(renamePairedDevice(known, phone, " Phone ")).toBe(known);
  expect(renamePairedDevice(known, phone, "x".repeat(50))[0]?.deviceName).toBe("x".repeat(40));
  // A device that isn't in the list yet is added with its new name.
  expect(renamePairedDevice([], phone, "New")).toEqual([{ ...phone, deviceName: "New" }]);
});

const group = (deviceName: string): PairingGroupState => ({
  schemaVersion: 1,
  groupId: "group",
  revision: 1,
  members: [{ deviceId: "desk", deviceKind: "desktop", deviceName, pairedAt: 1 }],
});

test("a name that was given waits until the group has it", () => {
  // Id and name are both trimmed on the way in, which is why the same rename without blanks
  // changes nothing in the next step.
  const names = setDeviceNameOverride(new Map(), " desk ", " Study ");
  expect(setDeviceNameOverride(names, "desk", "Study")).toBe(names);
  expect(pruneConfirmedDeviceRenames(names, group("Old"))).toBe(names);
  // "Old" differs from the present "Study", but adopting it would undo the rename that still
  // waits, so there is nothing to adopt.
  expect(groupDeviceNameToAdopt(group("Old"), "desk", "Study", names)).toBeNull();
  expect(pruneConfirmedDeviceRenames(names, group("Study")).size).toBe(0);
  // With nothing waiting, the group's name wins over the device's own "Old". For "other", which is
  // no member, the group has no name to give.
  expect(groupDeviceNameToAdopt(group("Study"), "desk", "Old", new Map())).toBe("Study");
  expect(groupDeviceNameToAdopt(group("Study"), "other", "Old", new Map())).toBeNull();
  expect(removeDeviceNameOverride(names, "desk").size).toBe(0);
});

test("names are stored while there are any, and what can't be read counts as none", () => {
  const storage = new MemoryStorage();
  // Of four pairs one is left: " a " and " A " are trimmed, while the blank name, the number and
  // the empty id are dropped.
  const names = parseDeviceRenameOutbox('{" a ":" A ","b":" ","c":5,"":"D"}');
  expect([...names]).toEqual([["a", "A"]]);
  expect(writeDeviceRenameOutbox(storage, "key", names)).toBe(true);
  expect(readDeviceRenameOutbox(storage, "key")).toEqual(names);
  // An empty outbox removes its key instead of storing an empty object.
  writeDeviceRenameOutbox(storage, "key", new Map());
  expect(storage.size).toBe(0);
  expect(["[1]", "{", null].map((text) => parseDeviceRenameOutbox(text).size)).toEqual([0, 0, 0]);
});
