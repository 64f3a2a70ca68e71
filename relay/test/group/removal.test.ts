/*
 * Checks who belongs to a group after devices were removed, above all while only the relay ran and
 * the group was closed. `openWith` leaves an open group with the given phones and one pin. From
 * there `startRelay` brings the desktop to the state with a closed group, a test changes the room,
 * and `openGroup` has to bring room and group node into agreement.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTextHistory } from "../../src/merging/textHistory.js";
import { onListenerRemovalCommitted, performDeviceRemoval } from "../../src/removal/removeDevice.js";
import { revoke } from "../../src/rooms/members.js";
import { Desktop } from "../groupBridge/support/desktop.js";
import { Network } from "../groupBridge/support/network.js";

let desktop: Desktop;

/** A desktop whose group has these phones. */
async function openWith(...phoneIds: string[]): Promise<void> {
  desktop = new Desktop(0, new Network());
  // The fingerprints are the Base64 form of 16 bytes and differ in their first letter. There are
  // two such letters, so this works for at most two phones.
  desktop.phones = phoneIds.map((deviceId, index) => ({
    deviceId,
    fingerprintBase64: `${"PQ"[index]}${"A".repeat(20)}A==`,
  }));
  await desktop.startRelay();
  const { group } = desktop.room;
  const phones = phoneIds.map((deviceId) => ({
    deviceId,
    deviceKind: "mobile" as const,
    deviceName: deviceId,
    pairedAt: 2000,
  }));
  // The phones join the room's members before the group is opened, since the group takes its first
  // members from there.
  desktop.room.group = { ...group, members: [...group.members, ...phones] };
  await desktop.pin("Milk");
  await desktop.openGroup();
  expect(desktop.members).toEqual(["pc0", ...phoneIds]);
}

beforeEach(() => openWith("phone"));
afterEach(() => desktop.stop());

test("a device that was removed while the group was closed doesn't come back with it", async () => {
  await desktop.startRelay();
  performDeviceRemoval(desktop.relay, desktop.room, "phone", "phone", "window");
  await desktop.openGroup();
  expect([desktop.members, desktop.room.revokedDeviceIds.has("phone")]).toEqual([["pc0"], true]);
});

test("others are called when the group has all that was done while it was closed", async () => {
  const { network } = desktop;
  const { createMesh } = network;
  const known: unknown[] = [];
  // The mesh is wrapped to record what the node knows at the moment when others would be called.
  network.createMesh = (options) => {
    const mesh = createMesh(options);
    // The two methods must be taken out before `Object.assign` replaces them on the same object,
    // or the wrappers would call themselves.
    const { start, reconcileNodeChange } = mesh;
    const note = () => {
      const { document, group } = desktop.bridge.node.view;
      known.push([document.live.text, group.members.length]);
    };
    return Object.assign(mesh, {
      start() {
        note();
        return start();
      },
      reconcileNodeChange() {
        note();
        reconcileNodeChange();
      },
    });
  };
  await desktop.startRelay();
  performDeviceRemoval(desktop.relay, desktop.room, "phone", "phone", "window");
  await desktop.type("Eggs");
  await desktop.openGroup();
  // Only the first record counts: by then the typed text must be there, and the phone must be
  // gone, which leaves one member.
  expect(known[0]).toEqual(["Eggs", 1]);
});

test("a room that has forgotten who typed its letters knows it again, also when it has removed somebody", async () => {
  // The desktop from `beforeEach` has one phone. This test needs a second, so that somebody is
  // left after the removal.
  await desktop.stop();
  await openWith("phone", "tablet");
  await desktop.type("Eggs");
  const readNames = () => desktop.room.textHistory.letters.get(desktop.room.document.live.id)?.runs;
  const names = readNames();
  await desktop.startRelay();
  const { relay, room } = desktop;
  // A fresh history has lost the names of the authors, which must come back from the group.
  room.textHistory = createTextHistory(room.document);
  performDeviceRemoval(relay, room, "phone", "phone", "window");
  await desktop.openGroup();
  // Without this, two missing lists would count as equal and the next check would prove nothing.
  expect(names).toBeDefined();
  expect(readNames()).toEqual(names);
});

test("neither of two devices that were removed meanwhile comes back, after whichever write the disk is full", async () => {
  // Each round lets the opening get one write further before the disk is full, with a new desktop.
  // The loop ends with the first round in which the limit wasn't reached, as every point of
  // failure has been tried by then.
  for (let writes = 0, wasFull = true; wasFull; writes++) {
    await desktop.stop();
    await openWith("phone", "tablet");
    await desktop.startRelay();
    for (const id of ["phone", "tablet"]) performDeviceRemoval(desktop.relay, desktop.room, id, id, "window");
    const { disk } = desktop;
    const last = disk.writes + writes;
    wasFull = false;
    const fail = () => {
      // Once full, the disk stays full for the rest of this opening, even if nothing more is
      // written.
      wasFull ||= disk.writes >= last;
      return wasFull ? new Error("full") : undefined;
    };
    // The property must be configurable, or the second `defineProperty` couldn't take the getter
    // away again.
    Object.defineProperty(disk, "failure", { get: fail, configurable: true });
    // In the last round the opening succeeds, so an error is allowed here but not demanded.
    await desktop.openGroup().catch(({ message }) => expect(message).toBe("full"));
    Object.defineProperty(disk, "failure", { value: undefined });
    await desktop.openGroup();
    const { revokedDeviceIds } = desktop.room;
    expect([desktop.members, [...revokedDeviceIds].sort()]).toEqual([["pc0"], ["phone", "tablet"]]);
  }
});

test("a device that is back in the group stays there, though a power cut took that from the room", async () => {
  await desktop.bridge.node.rename("phone", "New phone");
  await desktop.startRelay();
  const { room } = desktop;
  const members = room.group.members.filter(({ deviceId }) => deviceId !== "phone");
  // The room is put back by hand: one revision behind the node, without the phone and with its id
  // among the revoked. The node's newer state must win over all three.
  room.group = { ...room.group, revision: room.group.revision - 1, members };
  revoke(room, "phone");
  await desktop.openGroup();
  expect([desktop.members, room.revokedDeviceIds.has("phone")]).toEqual([["pc0", "phone"], false]);
});

test.each([true, false])(
  "a phone that ends the pairing leaves the desktop its group and its notes (open: %s)",
  async (isOpen) => {
    if (!isOpen) await desktop.startRelay();
    onListenerRemovalCommitted(desktop.relay, "phone");
    if (!isOpen) await desktop.openGroup();
    // The removal goes on after the callback has returned, so the test waits for its result.
    await vi.waitFor(() => expect(desktop.members).toEqual(["pc0"]));
    await desktop.handle();
    expect(desktop.bridge.isStandalone).toBe(true);
    expect([desktop.members, desktop.pins, desktop.window.closed]).toEqual([["pc0"], ["Milk"], undefined]);
  },
);
