import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { onListenerRemovalCommitted, performDeviceRemoval } from "../../src/removal/removeDevice.js";
import { Desktop } from "../groupBridge/support/desktop.js";
import { Network } from "../groupBridge/support/network.js";

const PHONE = { deviceId: "phone", deviceKind: "mobile", deviceName: "Phone", pairedAt: 2000 } as const;

let desktop: Desktop;
beforeEach(async () => {
  desktop = new Desktop(0, new Network());
  desktop.phones = [{ deviceId: "phone", fingerprintBase64: `P${"A".repeat(20)}A==` }];
  await desktop.startRelay();
  const { group } = desktop.room;
  desktop.room.group = { ...group, members: [...group.members, PHONE] };
  await desktop.pin("Milk");
  await desktop.openGroup();
  expect(desktop.members).toEqual(["pc0", "phone"]);
});
afterEach(() => desktop.stop());

test("a device that was removed while the group was closed doesn't come back with it", async () => {
  await desktop.startRelay();
  performDeviceRemoval(desktop.relay, desktop.room, "phone", "phone", "window");
  await desktop.openGroup();
  expect([desktop.members, desktop.room.revokedDeviceIds.has("phone")]).toEqual([["pc0"], true]);
});

test("a device that is back in the group stays there, though a power cut took that from the room", async () => {
  await desktop.bridge.node.rename("phone", "New phone");
  await desktop.startRelay();
  const { room } = desktop;
  const members = room.group.members.filter(({ deviceId }) => deviceId !== "phone");
  room.group = { ...room.group, revision: room.group.revision - 1, members };
  room.revokedDeviceIds.add("phone");
  await desktop.openGroup();
  expect([desktop.members, room.revokedDeviceIds.has("phone")]).toEqual([["pc0", "phone"], false]);
});

test.each([true, false])(
  "a phone that ends the pairing leaves the desktop its group and its notes (open: %s)",
  async (isOpen) => {
    if (!isOpen) await desktop.startRelay();
    onListenerRemovalCommitted(desktop.relay, "phone");
    if (!isOpen) await desktop.openGroup();
    await vi.waitFor(() => expect(desktop.bridge.isStandalone).toBe(true));
    expect([desktop.members, desktop.pins, desktop.window.closed]).toEqual([["pc0"], ["Milk"], undefined]);
  },
);
