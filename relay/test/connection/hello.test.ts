/*
 * Covers how a connection is let into a room: what the hello must contain, which code leads where,
 * and who is refused, replaced or removed. Each test gets a new relay with a fake gateway, which
 * records the devices whose pairing the relay ends. Desktops connect directly, while phones use a
 * connection that already names their device. The helpers build hellos that would be accepted, and
 * a test changes just the field it is about.
 */
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { createFakeGateway } from "../support/fakeGateway.js";
import { hello, startRelay, type TestClient, type TestRelay } from "../support/relay.js";

const INVITE = "222222";
const phone = (clientId: string, more: object = {}) =>
  hello(clientId, { deviceKind: "mobile", deviceName: `Phone ${clientId}`, code: INVITE, ...more });
/**
 * The second window names device-one, the device of client "one", and shows that it belongs there
 * by the token that the main window gave in its own hello.
 */
const board = (more: object = {}) =>
  hello("board", { deviceId: "device-one", deviceName: "Windows Pin Board", auxiliaryToken: TOKEN, ...more });
const TOKEN = "t".repeat(40);

/**
 * The relay reads this variable at each call, so a test can move the time of a running relay. It
 * isn't set back between tests and only goes forward.
 */
let now = 1_000_000;
let relay: TestRelay;
let gateway: ReturnType<typeof createFakeGateway>;
beforeEach(async () => {
  gateway = createFakeGateway();
  relay = await startRelay({ now: () => now, secureTransport: {} as never, services: gateway.services });
});
afterEach(() => relay.close());

const refusal = async (client: TestClient, message: object) => {
  client.send(message);
  const { code, message: text } = await client.next("error");
  return [code, text];
};

/** The desktop shows a code and phones come in with it. */
async function pair(desktop: TestClient, clientId: string, more?: object) {
  desktop.send({ type: "pairing:invite", code: "123456", clientId: "one", inviteCode: INVITE });
  expect(await desktop.next("pairing:invite:ready")).toMatchObject({ inviteCode: INVITE, accepted: true });
  const client = await relay.connectPhone(clientId);
  client.send(phone(clientId, more));
  const snapshot = await client.next("snapshot");
  // The second notice, with accepted false, tells the desktop that the code has been used up.
  // Taking it here also keeps it from being mistaken for the answer to a later invitation.
  expect(await desktop.next("pairing:invite:ready")).toMatchObject({ inviteCode: INVITE, accepted: false });
  return Object.assign(client, { snapshot });
}

test("only the desktop's own windows share documents with the relay", async () => {
  const sharing = { sharesDocuments: true };
  const desktop = await relay.connect();
  desktop.send(hello("one", sharing));
  expect(await desktop.next("snapshot")).toMatchObject(sharing);
  // The phone asks for the same as the desktop did, so the difference in the snapshots comes from
  // who is asking.
  const client = await pair(desktop, "phone", sharing);
  expect(client.snapshot).not.toMatchObject(sharing);
});

test("a new desktop gets a room of its own with an empty document", async () => {
  const client = await relay.connect();
  client.send(hello("one"));
  const snapshot = await client.next("snapshot");
  expect(snapshot).toMatchObject({
    code: "123456",
    sandboxPairingRequired: false,
    autoClearRemainingMs: null,
  });
  expect(snapshot.document).toMatchObject({ version: 0, pins: [], live: { text: "" } });
  expect(snapshot.group).toMatchObject({ revision: 1, members: [{ deviceId: "device-one" }] });
  // The token has 43 characters of the URL-safe alphabet, the length of 32 bytes in base64url
  // without padding.
  expect(snapshot.assetToken).toMatch(/^[\w-]{43}$/);
});

test("messages before and around the hello get their own answers", async () => {
  const client = await relay.connect();
  client.send({ type: "ping" });
  await client.next("pong");
  expect(await refusal(client, "no json" as never)).toEqual([
    "invalid_message",
    "Message is not valid JSON.",
  ]);
  // These values are all valid JSON, so they get past the parser. Even null and a bare number must
  // end in a normal refusal and not in an exception.
  for (const value of [null, 7, [], { type: "unknown" }])
    expect(await refusal(client, value as never)).toEqual(["invalid_message", "Unknown message type."]);
  const early = { type: "history:delete", code: "123456", clientId: "one", historyId: "x" };
  expect(await refusal(client, early)).toEqual(["invalid_message", "Send hello before synchronizing."]);
  const revokedDeviceIds = Array.from({ length: 257 }, (_, index) => `id-${index}`);
  expect(await refusal(client, hello("one", { revokedDeviceIds }))).toContain("Pairing identity is invalid.");

  // None of the refusals so far has closed the connection or used up its hello. Only a second
  // hello after a successful one closes it.
  client.send(hello("one"));
  await client.next("snapshot");
  expect(await refusal(client, hello("one"))).toContain("This connection is already authenticated.");
  expect(await client.closed).toEqual({ code: 4409, reason: "Already authenticated" });
});

test("who says no hello in time is closed", async () => {
  // This relay is separate from the shared one because it needs a short time limit, 20 ms, and
  // must be closed here.
  const impatient = await startRelay({ helloTimeoutMs: 20 });
  const client = await impatient.connect();
  expect(await client.closed).toEqual({ code: 4408, reason: "Hello required" });
  await impatient.close();
});

describe("a room refuses", () => {
  test.each([
    ["a code that leads nowhere", phone("two", { code: "999999" }), "room_not_found"],
    ["a main client without a credential", hello("two", { deviceCredential: undefined }), "invalid_message"],
    ["a member with another credential", hello("x", { deviceId: "device-one" }), "device_already_connected"],
    [
      "a client id that another device holds",
      hello("one", { deviceId: "device-x" }),
      "device_already_connected",
    ],
    ["the second window with a wrong token", board({ auxiliaryToken: "w".repeat(40) }), "invalid_message"],
    ["a second window under another name", hello("two", { clientRole: "auxiliary" }), "invalid_message"],
  ])("%s", async (_, message, code) => {
    // Each row meets a room that already has client "one" on device-one with a known token, and
    // breaks one rule against it.
    const desktop = await relay.join("one", { auxiliaryToken: TOKEN });
    expect(await refusal(await relay.connect(), message)).toContain(code);
    // A refused newcomer must not disturb the one already inside, not even when it claimed the
    // same client id or device.
    await desktop.settle();
    expect(desktop.socket.readyState).toBe(desktop.socket.OPEN);
  });

  test("a sixth device, but not a member that comes back", async () => {
    const clients = [];
    for (const id of ["one", "two", "three", "four", "five"]) clients.push(await relay.join(id));
    expect(await refusal(await relay.connect(), hello("six"))).toContain("device_limit_reached");
    // Waiting for the close makes the next join a return and not a takeover of an open connection.
    clients[4]!.socket.close();
    await clients[4]!.closed;
    await relay.join("five");
  });
});

test("a device takes over its own connection", async () => {
  const old = await relay.join("one");
  const other = await relay.join("two");
  await relay.join("one");
  expect(await old.closed).toEqual({ code: 4001, reason: "Connection replaced" });
  // A list sent for the departure of the old socket would come late, so everything under way has
  // to arrive before the count.
  await other.settle();
  // Its own admission and the takeover; the departure of the replaced socket is none.
  const lists = other.received.filter(({ type }) => type === "peers:updated");
  expect(lists).toHaveLength(2);
});

test("a phone that calls itself like a window that is away gives way to it", async () => {
  const desktop = await relay.join("one");
  // The array is built before the loop runs, so the phone is paired while the desktop is still
  // open. Only then are both closed, the phone first.
  for (const client of [await pair(desktop, "phone"), desktop]) {
    client.socket.close();
    await client.closed;
  }
  const client = await relay.connectPhone("phone");
  // Only the client id is borrowed from the window; the device is still the paired phone. The
  // invitation is used up, so the phone returns with the room's own code.
  client.send(phone("phone", { clientId: "one", code: "123456" }));
  await client.next("snapshot");
  await relay.join("one");
  expect(await client.closed).toEqual({ code: 4001, reason: "Connection replaced" });
});

test("the second window belongs to its desktop's main window", async () => {
  await relay.join("one", { auxiliaryToken: TOKEN });
  const client = await relay.connect();
  client.send(board());
  const { peers, group } = await client.next("snapshot");
  expect(peers.map((peer) => [peer.clientId, peer.clientRole])).toEqual([
    ["one", "primary"],
    ["board", "auxiliary"],
  ]);
  // Two clients are connected but the group has one member, since members are counted by device
  // and both windows are on device-one.
  expect(group.members).toHaveLength(1);
});

test("a removed client comes back with its device, and with no other", async () => {
  // These are the client ids of the second window and of a client that isn't there yet, not names
  // such as device-one.
  const revokedDeviceIds = ["board", "old"];
  await relay.join("one", { auxiliaryToken: TOKEN, revokedDeviceIds });
  expect(await refusal(await relay.connect(), hello("old"))).toContain("device_removed");
  const window = await relay.connect();
  // The client id "board" is on the list, but its device is that of the main window, which is a
  // member, so it gets in.
  window.send(board());
  await window.next("snapshot");

  const second = await relay.join("two");
  second.socket.close();
  await second.closed;
  const again = await relay.connect();
  // The device of "two" is a member since its first join. It may therefore use the client id
  // "old", with which an unknown device was refused above.
  again.send({ ...hello("two"), clientId: "old" });
  await again.next("snapshot");
});

test("a phone comes in with the code that the desktop shows, once", async () => {
  const desktop = await relay.join("one");
  // Takes the notice of the desktop's own admission first, so that the next one read is the one
  // caused by the pairing.
  await desktop.next("group:updated");
  await pair(desktop, "phone");
  expect((await desktop.next("group:updated")).group.members).toHaveLength(2);
  // The late phone uses the same digits as the one before. One admission has used them up.
  expect(await refusal(await relay.connectPhone("late"), phone("late"))).toContain("room_not_found");
});

test("a phone that has just paired comes in by its invitation's code, and ends its pairing with another", async () => {
  await relay.join("one");
  // The device and the digits of its invitation travel in the requested subprotocol, so the relay
  // knows both before the hello. The desktop has sent no pairing:invite in this test.
  const connect = (id: string) => relay.connect("/sync/v2", [`device.device-${id}.${INVITE}`]);
  const guest = await connect("guest");
  // The room exists, but 123456 isn't the code this phone was invited with. That costs it the
  // connection and its pairing, as the gateway's list shows.
  expect(await refusal(guest, phone("guest", { code: "123456" }))).toContain("room_not_found");
  expect(await guest.closed).toEqual({ code: 4002, reason: "Device removed" });
  expect(gateway.removedPeers).toEqual(["device-guest"]);
  // Also when the desktop shows other digits by now.
  const client = await connect("phone");
  // This hello carries the invitation's digits, the same as in the handshake, and that is enough
  // to be let in.
  client.send(phone("phone"));
  await client.next("snapshot");
});

test("a paired phone's wrong codes block no other phone", async () => {
  await relay.join("one");
  const client = await relay.connectPhone("lost");
  // At 13 guesses this goes past the 12 that block an unpaired address in the last test, yet the
  // second phone still gets in.
  for (let guess = 0; guess < 13; guess++)
    expect(await refusal(client, phone("lost", { code: "999999" }))).toContain("room_not_found");
  const other = await relay.connectPhone("phone");
  other.send(phone("phone", { code: "123456" }));
  await other.next("snapshot");
});

test("a phone must be the device that its handshake proved", async () => {
  const client = await relay.connectPhone("phone");
  // The handshake was made for the device of "phone", while this hello names that of "impostor".
  // The mismatch is answered and then closes the connection.
  expect(await refusal(client, phone("impostor"))).toContain(
    "The encrypted device identity does not match this session.",
  );
  expect(await client.closed).toEqual({ code: 4403, reason: "Secure identity mismatch" });
});

test("a desktop is led to the room that it shares, whatever code it remembers", async () => {
  const desktop = await relay.join("one");
  await pair(desktop, "phone");
  desktop.socket.close();
  await desktop.closed;
  const again = await relay.connect();
  // The remembered code leads to no room. Since the device shares 123456 with a phone, the relay
  // goes by that membership.
  again.send(hello("one", { code: "777777" }));
  expect((await again.next("snapshot")).code).toBe("123456");
  const invite = { type: "pairing:invite", clientId: "one", inviteCode: "333333" };
  // Later messages may keep the outdated code as well: the invitation is accepted although it
  // names 777777.
  again.send({ ...invite, code: "777777" });
  expect(await again.next("pairing:invite:ready")).toMatchObject({ accepted: true });
});

test("guessing codes blocks the address for correct ones too", async () => {
  const client = await relay.connect();
  // Twelve different codes, 300000 to 300011, all get the ordinary refusal.
  for (let guess = 0; guess < 12; guess++)
    expect(await refusal(client, phone("two", { code: `${300000 + guess}` }))).toContain("room_not_found");
  // This hello would open a room on a fresh relay, as the join below does. The block gives the
  // same answer as a wrong code.
  expect(await refusal(client, hello("one"))).toContain("room_not_found");
  // Moving the clock by 60 seconds is enough to lift the block, without any real waiting.
  now += 60_000;
  await relay.join("one");
});
