/*
 * Drives a running relay through client connections and checks how it answers, forwards or refuses
 * each kind of message. Before each test a fresh relay starts with a fake gateway, and two
 * desktops join the same room with their first messages already cleared. Tests send raw requests
 * and wait for a reply by its type, or settle a client and look through all it has received. Where
 * the stored document matters, a further client joins and reads it from there.
 */
import { caretAt, type LiveDocument, type TextSelection } from "@vantorel/protocol";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createFakeGateway } from "../support/fakeGateway.js";
import { hello, startRelay, type TestClient, type TestRelay } from "../support/relay.js";

let relay: TestRelay;
let gateway: ReturnType<typeof createFakeGateway>;
let desktop: TestClient & { document: LiveDocument };
let other: typeof desktop;
beforeEach(async () => {
  gateway = createFakeGateway();
  // The cast lets this one field stand in for the whole transport.
  const secureTransport = { localBootstrap: { initiatorDeviceId: "device-one" } } as never;
  relay = await startRelay({ secureTransport, services: gateway.services });
  desktop = await relay.join("one");
  other = await relay.join("two");
  for (const client of [desktop, other]) {
    await client.settle();
    // Joining brings messages of its own. Emptying the list lets a test compare everything
    // received afterwards, as the one on writing does with its exact order.
    client.received.length = 0;
  }
});
afterEach(() => relay.close());

/**
 * Fills in the room code of the two desktops. Since "more" is spread last, it can also replace any
 * of the fields before it.
 */
const request = (clientId: string, type: string, more: object = {}) => ({
  type,
  code: "123456",
  clientId,
  ...more,
});

test("nobody speaks for another client or room", async () => {
  const name = { deviceName: "Mine" };
  // The first message names another client, the second another room's code. Both get the same
  // error, and the connection stays open for the next attempt.
  for (const message of [
    request("two", "device:name", name),
    { ...request("one", "device:name", name), code: "654321" },
  ]) {
    desktop.send(message);
    expect((await desktop.next("error")).message).toBe("Send hello before synchronizing.");
  }
});

test("writing shows who writes, before the text arrives; other changes don't", async () => {
  const { document } = desktop;
  const live = { ...document.live, text: "Milk" };
  desktop.send(request("one", "presence:update", { isEditing: true, selection: { start: 0, end: 1 } }));
  desktop.send(request("one", "document:update", { document: { ...document, live, active: live } }));
  // The text is the same as in the update before and only the color differs, so this one adds a
  // document:updated without a presence:updated in front.
  desktop.send(
    request("one", "document:update", {
      document: { ...document, live, active: live, defaultColor: "blue" },
    }),
  );
  await desktop.settle();
  const seen = desktop.received.map((message) => message.type);
  expect(seen).toEqual(["presence:updated", "presence:updated", "document:updated", "document:updated"]);
  // The second presence comes from the text update itself. It names the note, which the client's
  // own presence request left out, and keeps the selection sent there.
  expect(desktop.received[1]).toMatchObject({ activeNoteId: live.id, selection: { start: 0, end: 1 } });
});

test("a client may go on from its last confirmation without a base, however much others have written since", async () => {
  const write = (clientId: string, document: LiveDocument, text: string) => {
    const live = { ...document.live, text, updatedAt: Date.now() };
    return request(clientId, "document:update", { document: { ...document, active: live, live } });
  };
  desktop.send(write("one", desktop.document, "Milk and eggs"));
  const { document: confirmed } = await desktop.next("document:updated");
  // Takes the first update off the other's queue, so that each wait in the loop below gets the
  // answer to its own write.
  await other.next("document:updated");
  let { text } = confirmed.live;
  let seen = confirmed;
  // Each write builds on the answer to the previous one, so the room moves 100 updates past what
  // the desktop last confirmed.
  for (let count = 0; count < 100; count++) {
    text += "!";
    other.send(write("two", seen, text));
    seen = (await other.next("document:updated")).document;
  }
  // Against its old confirmation the desktop has deleted " and eggs". The relay must apply just
  // that deletion and keep the 100 exclamation marks added behind it.
  desktop.send(write("one", confirmed, "Milk"));
  await desktop.settle();
  const { document } = await relay.join("three");
  expect([document.live.text, document.pins]).toEqual([`Milk${"!".repeat(100)}`, []]);
});

test("the letter that two leave of a word is there once, when they have selected only the rest of it", async () => {
  const write = (clientId: string, document: LiveDocument, text: string, selected?: TextSelection) => {
    const live = { ...document.live, text, updatedAt: Date.now() };
    // With a selection from 1 to 4 the client first reports that range, then a caret at 1, then
    // the shorter text. Without one it reports only a caret at the end of the text.
    const carets = [selected, caretAt(selected?.start ?? text.length)].filter(Boolean);
    return [
      ...carets.map((selection) =>
        request(clientId, "presence:update", { isEditing: true, selection, activeNoteId: live.id }),
      ),
      request(clientId, "document:update", { document: { ...document, active: live, live } }),
    ];
  };
  for (const message of write("one", desktop.document, "Milk")) desktop.send(message);
  const { document } = await desktop.next("document:updated");
  await other.next("document:updated");
  // Both delete "ilk" from the same confirmed "Milk", and neither waits for the other. The second
  // deletion must find its letters already gone and leave the "M" alone.
  for (const client of [desktop, other])
    for (const message of write(client === other ? "two" : "one", document, "M", { start: 1, end: 4 }))
      client.send(message);
  await desktop.settle();
  await other.settle();
  expect((await relay.join("three")).document.live.text).toBe("M");
});

test("a document that can't be written back is refused, and the room works on", async () => {
  const { document } = desktop;
  // Such a text can be parsed, but no JSON can be made of its value again.
  const deep = `${"[".repeat(20_000)}${"]".repeat(20_000)}`;
  // The nested value is put into the finished JSON as text, because stringifying it here would
  // fail too. The quotes around the placeholder are replaced along with it, so an array arrives
  // and not a string.
  const message = JSON.stringify(
    request("one", "document:update", { document: { ...document, extra: "deep" } }),
  );
  desktop.send(message.replace('"deep"', deep));
  expect((await desktop.next("error")).code).toBe("invalid_message");
  // Joining again shows both that the room still answers and that nothing of the refused document
  // was stored.
  const again = await relay.join("one");
  expect(again.document).toEqual(document);
});

test("a renamed device keeps its name in the group, a named connection only for itself", async () => {
  // A rename by device id changes the group's member list. The later device:name is trimmed to
  // "Desk" and shows among the connected peers, where it takes precedence over the group's
  // "Laptop".
  desktop.send(request("one", "device:rename", { targetDeviceId: "device-two", deviceName: "Laptop" }));
  expect((await other.next("group:updated")).group.members[1]).toMatchObject({ deviceName: "Laptop" });
  other.send(request("two", "device:name", { deviceName: " Desk " }));
  await other.settle();
  const lists = other.received.filter((message) => message.type === "peers:updated");
  expect(lists.at(-1)?.peers.map((peer) => peer.deviceName)).toEqual(["Computer one", "Desk"]);
  desktop.send(request("one", "device:rename", { targetDeviceId: "stranger", deviceName: "Laptop" }));
  expect((await desktop.next("error")).message).toBe("Device rename is not valid for this pairing group.");
});

test("removing a device neither names nor revokes another device's client", async () => {
  // The two targets contradict each other: the device is the other's, the client id is the
  // sender's own. The device decides, so client "two" is reported and closed, and "one" can still
  // join afterwards.
  desktop.send(request("one", "device:remove", { targetDeviceId: "device-two", targetClientId: "one" }));
  expect(await desktop.next("device:removed")).toMatchObject({ targetClientId: "two" });
  expect(await other.closed).toEqual({ code: 4002, reason: "Device removed" });
  await relay.join("one");
});

test("an invitation belongs to one desktop, and both codes hold when the gateway changes it", async () => {
  const invite = (client: TestClient, clientId: string, inviteCode: string) => {
    client.send(request(clientId, "pairing:invite", { inviteCode }));
    return client.next("pairing:invite:ready");
  };
  // The room's own code can't serve as an invitation. After "222222" is accepted for the desktop,
  // the second desktop is refused the same code.
  expect(await invite(desktop, "one", "123456")).toMatchObject({ accepted: false });
  expect(await invite(desktop, "one", "222222")).toMatchObject({ accepted: true });
  expect(await invite(other, "two", "222222")).toMatchObject({ accepted: false });
  gateway.host.onManualPairingCodeChanged("123456", "222222", "333333");
  expect(await desktop.next("group:manual:code")).toMatchObject({ pairingCode: "333333" });
  // Nor does it matter that a phone leaves.
  for (const [clientId, code] of [
    ["phone", "222222"],
    ["tablet", "333333"],
  ] as const) {
    const phone = await relay.connectPhone(clientId);
    // The phone says hello with an invitation code, but the snapshot names the room's real code,
    // and its later requests use that one. The second round repeats this with the changed code
    // after the first phone has closed.
    phone.send(hello(clientId, { deviceKind: "mobile", code }));
    expect((await phone.next("snapshot")).code).toBe("123456");
    phone.send(request(clientId, "mobile:peers:request"));
    await phone.next("mobile:peers");
    phone.socket.close();
    await desktop.next("peers:updated");
  }
  // A desktop that has joined properly is still refused here, since the list is meant for phones.
  desktop.send(request("one", "mobile:peers:request"));
  expect((await desktop.next("error")).message).toBe("An authenticated phone is required.");
});

test("the desktop's main window is asked about six-digit pairings, nobody else", async () => {
  const { request: pending } = gateway.host.manualApproval!.begin("attempt", "Phone");
  expect(await desktop.next("group:manual:request")).toMatchObject({ pending });
  // Settling first gives a wrongly sent request time to arrive, otherwise the check for its
  // absence could pass too early.
  await other.settle();
  expect(other.received.map(({ type }) => type)).not.toContain("group:manual:request");
});
