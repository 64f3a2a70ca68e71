/*
 * Follows the removal of a device through its effects: what the sockets received, and what is left
 * in the room's group, credentials, submissions and revoked ids. One way in is
 * performDeviceRemoval for a single room; the other is onListenerRemovalCommitted, which goes
 * through the relay's rooms and relies on the rule tested last. Every test gets a fresh relay
 * whose peer store fails, so removals have to take effect in the room regardless.
 */
import { createPairingGroupState, type PairingGroupMember } from "@vantorel/protocol";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { RelayRoom } from "../../src/model/room.js";
import type { RelayState } from "../../src/relayState.js";
import { cloudListenerRemovalTransition } from "../../src/removal/cloudListenerRemoval.js";
import { onListenerRemovalCommitted, performDeviceRemoval } from "../../src/removal/removeDevice.js";
import { addClient, addRoom, createTestState } from "../support/context.js";

const member = (deviceId: string, deviceKind: "desktop" | "mobile"): PairingGroupMember => ({
  deviceId,
  deviceKind,
  deviceName: deviceId,
  pairedAt: 1,
});
const groupOf = (...members: PairingGroupMember[]) => ({ ...createPairingGroupState("group"), members });
const PC = member("pc", "desktop");
const PHONE = member("phone", "mobile");
/**
 * Codes from 4000 to 4999 are left to applications by the WebSocket standard.
 */
const CLOSED = [4002, "Device removed"];

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let relay: RelayState;
/**
 * Being async, it rejects instead of throwing, so the failure arrives after the caller has moved
 * on.
 */
const revokePeer = vi.fn(async () => {
  throw new Error("The peer store can't be written.");
});
beforeEach(async () => {
  folder = await temporaryFolder();
  relay = await createTestState({ assetDirectory: folder.path });
  relay.secureGateway = { revokePeer } as unknown as RelayState["secureGateway"];
  // Forgets the calls of the previous test but keeps the failing implementation.
  revokePeer.mockClear();
});
afterEach(() => folder.remove());

/**
 * A new map for each room, because removals delete from it and a shared one would carry that into
 * other rooms.
 */
const credentials = () =>
  new Map([
    ["pc", "hash"],
    ["phone", "hash"],
  ]);
const addPair = (code: string, ...members: PairingGroupMember[]): RelayRoom =>
  addRoom(relay, { code, group: groupOf(...members), deviceCredentials: credentials() });

test("a removed phone is told, closed and forgotten, and the others see the new group", () => {
  const room = addPair("123456", PC, PHONE);
  const { socket: desktop } = addClient(room, "pc-client", "pc");
  // Two clients on one device: the call below names only phone-1, yet both must be closed.
  const phones = ["phone-1", "phone-2"].map(
    (clientId) => addClient(room, clientId, "phone", { deviceKind: "mobile" }).socket,
  );
  // The expiry lies far in the future, so only the removal can explain that the invite is gone
  // afterwards.
  relay.pairingInvites.set("222222", { roomCode: "123456", ownerClientId: "pc-client", expiresAt: 9e15 });
  const submission = { document: room.document, originVersion: 1, letters: new Map(), renames: new Map() };
  room.submissions = new Map([
    ["pc-client", { ...submission, deviceId: "pc" }],
    ["phone-1", { ...submission, deviceId: "phone" }],
  ]);
  // Nothing is awaited, so everything checked below must be done by the time the call returns.
  performDeviceRemoval(relay, room, "phone", "phone-1", "pc-client");

  for (const phone of phones) expect([phone.types, phone.closed]).toEqual([["device:removed"], CLOSED]);
  // The order counts: the desktop hears of the removal first and gets the new group last.
  expect(desktop.types).toEqual(["device:removed", "pairing:invite:ready", "peers:updated", "group:updated"]);
  expect(desktop.received[0]).toEqual({
    type: "device:removed",
    targetClientId: "phone-1",
    targetDeviceId: "phone",
    removedBy: "pc-client",
    disposition: "revoked",
  });
  expect(room.group).toMatchObject({ revision: 1, members: [PC] });
  // The client ids are revoked along with the device id.
  expect([...room.revokedDeviceIds]).toEqual(["phone", "phone-1", "phone-2"]);
  expect([...room.submissions.keys()]).toEqual(["pc-client"]);
  expect([...room.deviceCredentials.keys(), ...room.clients.keys()]).toEqual(["pc", "pc-client"]);
  expect(relay.pairingInvites.size).toBe(0);
  expect(revokePeer).toHaveBeenCalledExactlyOnceWith("phone", "123456");
});

test("removing a device that is connected but no member changes no group", () => {
  const room = addPair("123456", PC);
  const { socket } = addClient(room, "guest", "guest-device");
  performDeviceRemoval(relay, room, "guest-device", "guest", "pc-client");
  // The socket is closed all the same, but the revision stays at 0 because the member list didn't
  // change.
  expect([socket.closed, room.group.revision]).toEqual([CLOSED, 0]);
});

test("a phone that ends the pairing dissolves every room of it and one desktop, and no other", async () => {
  // The members stand in opposite order in the two rooms, so the outcome can't depend on who is
  // listed first.
  const pairs = [addPair("111111", PC, PHONE), addPair("222222", PHONE, PC)];
  const shared = addPair("333333", PC, PHONE, member("tablet", "mobile"));
  const windows = pairs.map((room) => addClient(room, "window", "pc").socket);
  const other = addClient(shared, "window", "pc").socket;
  onListenerRemovalCommitted(relay, "phone");
  for (const [index, room] of pairs.entries()) {
    // The group keeps its id and moves up one revision; only its members go.
    expect(room.group).toMatchObject({ groupId: "group", revision: 1, members: [] });
    expect([room.deviceCredentials.size, [...room.revokedDeviceIds]]).toEqual([0, ["phone", "pc"]]);
    expect([windows[index]!.types, windows[index]!.closed]).toEqual([["device:removed"], CLOSED]);
  }
  // With a second phone in the room, one phone's leaving ends nothing: all three members stay and
  // the desktop hears nothing.
  expect([shared.group.members.length, other.received]).toEqual([3, []]);
});

// Null stands for "nothing to change". The rows lack, in turn, a desktop, a removed device that is
// a phone, and a removed device that is a member.
test.each([
  ["two phones", groupOf(PHONE, member("tablet", "mobile"))],
  ["a removed desktop", groupOf(member("phone", "desktop"), PC)],
  ["a stranger", groupOf(PC, member("tablet", "mobile"))],
])("a listener's removal means nothing in a group of %s", (_, group) => {
  expect(cloudListenerRemovalTransition(group, "phone")).toBeNull();
});
