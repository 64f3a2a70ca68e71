/*
 * Checks the list of devices that is made from the pairing group's members, the peers present in
 * the room, and the names given locally. Members decide who is listed and in which order; peers
 * add whether a device is there and what it is doing.
 */
import type { RoomPeer } from "@vantorel/protocol";
import { expect, it } from "vitest";
import { listConnectedDevices } from "../../../src/sync/devices/listConnectedDevices.js";

const member = (deviceId: string, deviceKind: "desktop" | "mobile") => ({
  deviceId,
  deviceKind,
  deviceName: deviceId,
  pairedAt: 1,
});
const peer = (deviceId: string, change: Partial<RoomPeer> = {}): RoomPeer => ({
  clientId: deviceId,
  deviceId,
  clientRole: "primary",
  deviceKind: "mobile",
  deviceName: deviceId,
  appActive: true,
  isEditing: false,
  ...change,
});

it("shows the other members of the group, and which of them are there", () => {
  const members = [member("own", "desktop"), member("phone", "mobile"), member("idle", "mobile")];
  const sources = {
    group: {
      schemaVersion: 1 as const,
      groupId: "group",
      revision: 1,
      members: [...members, member("away", "desktop")],
    },
    peers: [
      peer("phone", { clientRole: "auxiliary", clientId: "second window" }),
      peer("phone", { isEditing: true, activeNoteId: "note", selection: { start: 1, end: 2 } }),
      peer("idle", { appActive: false }),
    ],
    ownDeviceId: "own",
    isConnected: true,
    names: new Map([["away", "Study"]]),
    known: [],
  };
  const devices = listConnectedDevices(sources);
  // "own" is left out, "idle" counts as live though its app isn't active, and "away" has no peer
  // but shows its local name.
  expect(devices.map(({ deviceName, isLive }) => [deviceName, isLive])).toEqual([
    ["phone", true],
    ["idle", true],
    ["Study", false],
  ]);
  // These details come from the phone's primary peer, not from the first one found.
  expect(devices[0]).toMatchObject({
    isEditing: true,
    activeNoteId: "note",
    selection: { start: 1, end: 2 },
  });
  // Without a connection the peers say nothing reliable, so no device may count as live.
  expect(listConnectedDevices({ ...sources, isConnected: false }).some(({ isLive }) => isLive)).toBe(false);
});
