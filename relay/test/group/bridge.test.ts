/*
 * Drives a relay through real client connections while the group behind it and the gateway are
 * fakes. Requests go in through the clients "one" and "two", and the tests read what reaches the
 * fake bridge's view; or they change the bridge or call its callbacks, and read what the clients
 * are told. Before each test the fakes, the relay and both clients are made anew, and what the
 * joining itself caused is forgotten, so a test sees only its own messages. A failure has to be
 * set on the bridge before the request that is to meet it.
 */
import { type LiveDocument, type NuvrelNote, newNoteIds } from "@vantorel/protocol";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createFakeGateway } from "../support/fakeGateway.js";
import { createFakeGroup } from "../support/fakeGroup.js";
import { hello, startRelay, type TestClient, type TestRelay } from "../support/relay.js";

/**
 * The credential is the one that hello("one") sends, which makes "one" the local desktop that may
 * invite, join groups and prepare the sandbox. "two" is refused all of these.
 */
const groupSync = {
  localDeviceCredential: hello("one").deviceCredential,
  localFingerprintBase64: "",
  stateFile: "",
};

let group: ReturnType<typeof createFakeGroup>;
let gateway: ReturnType<typeof createFakeGateway>;
/**
 * Tests that need other options close this relay and assign a new one here. It must be this
 * variable, because afterEach closes whatever it holds by then.
 */
let relay: TestRelay;
let desktop: TestClient & { document: LiveDocument };
let other: typeof desktop;
beforeEach(async () => {
  group = createFakeGroup();
  gateway = createFakeGateway();
  relay = await startRelay({
    groupSync,
    secureTransport: {} as never,
    services: { ...gateway.services, group: group.service },
  });
  // The order of the two joins matters: the test about online members expects "two" before "one"
  // among the peers.
  other = await relay.join("two");
  desktop = await relay.join("one");
  await settle();
});
afterEach(() => relay.close());

/** Waits until everything has been answered and forgets it. */
async function settle(): Promise<void> {
  for (const client of [desktop, other]) {
    await client.settle();
    // Empties the array in place instead of replacing it, so that the client goes on collecting in
    // the same one.
    client.received.length = 0;
  }
}
const typesOf = (client: TestClient) => client.received.map(({ type }) => type);
/**
 * The code is the room that the clients join unless a test names another. Fields in more are
 * spread last, so they would win over the ones above.
 */
const request = (clientId: string, type: string, more: object = {}) => ({
  type,
  code: "123456",
  clientId,
  ...more,
});

/**
 * Sends the client's document with another live text, and the document as the client knows it as
 * the base. live and active have to be the same note. The client's own document isn't touched
 * here, so a second call before any update arrives is an edit of the same base.
 */
function write(client: typeof desktop, clientId: string, text: string): void {
  const live = { ...client.document.live, text };
  const document = { ...client.document, live, active: live };
  client.send(request(clientId, "document:update", { document, baseDocument: client.document }));
}

test("an edit is told once the group has it, together with what others changed meanwhile", async () => {
  // Stands for another desktop's change that lands while the edit is on its way to the group. It
  // reads the view only when it is called, so it adds the pin to what the group holds at that
  // moment.
  group.bridge.meanwhile = () => {
    const { document } = group.bridge.view;
    const pin = { ...document.live, id: "theirs", text: "Theirs" };
    group.bridge.change({ document: { ...document, pins: [pin], version: 7 } });
  };
  write(desktop, "one", "Milk");
  const { document, updatedBy } = await other.next("document:updated");
  expect(updatedBy).toBe("one");
  expect([document.live.text, document.pins[0]?.text]).toEqual(["Milk", "Theirs"]);
});

test("an edit without its base takes nothing back, whatever version another desktop gave to its own", async () => {
  const { document } = group.bridge.view;
  const theirs = { ...document.live, id: "theirs", text: "Theirs" };
  // Both desktops wrote at the same time, so both documents are the next one.
  group.bridge.change({ document: { ...document, pins: [theirs] } });
  const live = { ...document.live, text: "Milk" };
  // Nothing is awaited since the group got its pin, so the desktop's document can't have it yet.
  // Without a base, a pin that is absent could be a deleted one or one never seen; the relay must
  // take it for the latter and keep it.
  const written = { ...desktop.document, live, active: live };
  desktop.send(request("one", "document:update", { document: written }));
  await vi.waitFor(() => expect(group.bridge.view.document.live.text).toBe("Milk"));
  expect(group.bridge.view.document.pins).toMatchObject([{ text: "Theirs" }]);
});

test("an edit that the group refuses is told to nobody and leaves the room as it was", async () => {
  group.bridge.failure = new Error("Sync storage is full. Your data was kept.");
  write(desktop, "one", "Milk");
  // The group's own reason, the full storage, isn't passed on to the window; it reads this general
  // sentence instead.
  expect((await desktop.next("error")).message).toBe(
    "Vantorel could not safely process that request. No pairing data was changed.",
  );
  await other.settle();
  // The other window may well be sent the document again, so only an update in the name of "one"
  // counts as a mistake.
  expect(other.received.filter((message) => message.type === "document:updated")).not.toContainEqual(
    expect.objectContaining({ updatedBy: "one" }),
  );
  // Sent again, it must not count as something that the room has seen already.
  write(desktop, "one", "Milk");
  // The failure is never reset, so this relies on the fake bridge using it up with the first
  // attempt. The same holds for the other tests that send something again after an error.
  await vi.waitFor(() => expect(group.bridge.view.document.live.text).toBe("Milk"));
});

// The pin goes from "Milk" to "Milk and"; then "Milk and bread" is refused and "two" deletes the
// pin. When the refused words come again they are still new to the group, so they outweigh the
// deletion and the pin returns with all of them. Had the relay noted them as seen at the refusal,
// they would be lost.
test("words that the group has refused are in their pin also when others delete that before they come again", async () => {
  const { document } = desktop;
  const pins = [{ ...document.live, id: "pin", text: "Milk" }];
  const change = { document: { ...document, pins }, baseDocument: document };
  other.send(request("two", "document:update", change));
  const { document: baseDocument } = await desktop.next("document:updated");
  // Hides the outer write. The base stays the document with "Milk" for all three calls, as with a
  // window that has not taken in any later state.
  const write = (text: string) => {
    const written = { ...baseDocument, pins: [{ ...pins[0], text }] };
    desktop.send(request("one", "document:update", { document: written, baseDocument }));
  };
  write("Milk and");
  await desktop.next("document:updated");
  group.bridge.failure = new Error("refused");
  write("Milk and bread");
  await desktop.next("error");
  // Taken from the group and not from the window of "two", which may lag behind. The base has to
  // contain the pin, or leaving it out would not count as deleting it.
  const shown = group.bridge.view.document;
  other.send(request("two", "document:update", { document: { ...shown, pins: [] }, baseDocument: shown }));
  await vi.waitFor(() => expect(group.bridge.view.document.pins).toEqual([]));
  write("Milk and bread");
  await vi.waitFor(() => expect(group.bridge.view.document.pins).toMatchObject([{ text: "Milk and bread" }]));
});

test("of a full board, people read what is in its history when the group has put it there, and not before", async () => {
  const { document } = desktop;
  // Every call starts from the document without pins that was read at the beginning. So the change
  // of "one" only adds "more", and isn't read as deleting the 2000 pins of "two".
  const pin = (client: typeof desktop, clientId: string, ...ids: string[]) => {
    const pins = ids.map((id) => ({ ...document.live, id, text: id }));
    client.send(
      request(clientId, "document:update", { document: { ...document, pins }, baseDocument: document }),
    );
  };
  // 2000 pins are still accepted and fill the board; the next one goes to the history.
  pin(other, "two", ...Array.from({ length: 2000 }, (_, index) => `pin ${index}`));
  await other.next("document:updated");
  group.bridge.failure = new Error("Sync storage is full. Your data was kept.");
  pin(desktop, "one", "more");
  // The group has refused the whole change here, so a sentence about the history would promise a
  // note that is kept nowhere. Only the second attempt, which the group takes, may say so.
  expect((await desktop.next("error")).message).toContain("could not safely process");
  pin(desktop, "one", "more");
  expect((await desktop.next("error")).message).toContain("is in its history");
  expect(group.bridge.view.history).toMatchObject([{ note: { text: "more" } }]);
});

test("of what goes wrong in the group people are told sentences, never codes or what the system says", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  for (const message of [
    "secure_handshake_failed",
    "ENOSPC: no space left on device, write",
    "These groups exceed the sync limit. Both groups were kept.",
  ])
    group.bridge.callbacks.onError(new Error(message));
  warn.mockRestore();
  await other.settle();
  // Three errors make two messages: the code and the system's text come down to one general
  // sentence, told once, while the third is a sentence already and passes unchanged. Anything
  // received that isn't an error would show up as false and fail the comparison too.
  expect(other.received.map((told) => told.type === "error" && told.message)).toEqual([
    "One of your computers can’t save changes at the moment. Check its storage.",
    "These groups exceed the sync limit. Both groups were kept.",
  ]);
});

test("who is removed by another desktop loses connection, credential and peer", async () => {
  const { group: members } = group.bridge.view;
  const kept = members.members.filter((member) => member.deviceId === "device-one");
  // The group only shows a list without "device-two"; no client has asked for a removal. The relay
  // has to find out by comparison who is gone, and names "group:mesh" as the remover.
  group.bridge.change({ group: { ...members, members: kept } });
  expect(await other.closed).toEqual({ code: 4002, reason: "Device removed" });
  expect(await desktop.next("device:removed")).toMatchObject({
    targetDeviceId: "device-two",
    removedBy: "group:mesh",
  });
  expect((await desktop.next("group:updated")).group.members).toHaveLength(1);
  expect((await desktop.next("peers:updated")).peers).toHaveLength(1);
  expect(gateway.removedPeers).toEqual(["device-two"]);
  // A new connection with the same hello shows that the removal outlasts the closed socket.
  const again = await relay.connect();
  again.send(hello("two"));
  expect((await again.next("error")).code).toBe("device_removed");
});

test("a phone that isn't in the group sees none of its notes", async () => {
  const phone = await relay.connectPhone("phone");
  phone.send(hello("phone", { deviceKind: "mobile" }));
  expect((await phone.next("error")).code).toBe("device_removed");
  expect(await phone.closed).toEqual({ code: 4002, reason: "Device removed" });
  // next has taken the error out of what was received, so the empty list proves that no snapshot
  // or other message came with it.
  expect([typesOf(phone), gateway.removedPeers]).toEqual([[], ["device-phone"]]);
});

test("a desktop that was removed itself is told with its next message", async () => {
  const { group: members } = group.bridge.view;
  // Keeps the first member only, and the test counts on that not being the desktop. The desktop's
  // connection stays open at this point, and ends only after its next message has been answered
  // with the error.
  group.bridge.change({ group: { ...members, members: members.members.slice(0, 1) } });
  await desktop.next("device:removed");
  desktop.send(request("one", "presence:update", { isEditing: true }));
  expect((await desktop.next("error")).message).toBe("This device was removed from the group.");
  expect((await desktop.closed).code).toBe(4002);
});

test("a desktop that left its group takes a bridge of its own into its next room", async () => {
  // Held on to because group.bridge is another object once the desktop has joined its next room.
  // The last lines check the old one for being closed and the new one for its room.
  const { bridge } = group;
  const { group: members } = bridge.view;
  bridge.change({ group: { ...members, members: members.members.slice(0, 1) } });
  desktop.socket.close();
  await desktop.closed;
  await relay.join("one", { code: "555555" });
  expect(bridge.isClosed).toBe(true);
  expect(group.bridge.roomCode).toBe("555555");
});

test("removing a device through the group names no other device's client", async () => {
  // The two targets contradict each other: the device belongs to "two", the client id to the
  // asking window. The answer must name "two", the client found by the device.
  const remove = { targetDeviceId: "device-two", targetClientId: "one" };
  group.bridge.failure = new Error("Device membership changed. Try removing it again.");
  desktop.send(request("one", "device:remove", remove));
  expect(await desktop.next("error")).toMatchObject({
    code: "removal_verification_required",
    message: "Device membership changed. Try removing it again.",
  });
  desktop.send(request("one", "device:remove", remove));
  await vi.waitFor(() =>
    expect(desktop.received).toContainEqual(
      expect.objectContaining({ type: "device:removed", removedBy: "one", targetClientId: "two" }),
    ),
  );
});

test("the live pin's time is the group's, not that of the desktop that set it", async () => {
  const { document } = group.bridge.view;
  const live = { ...document.live, text: "Milk" };
  // The document brings a deadline of 1, long past, from the clock of the desktop that set it,
  // while the group's is 60 seconds ahead. More than 50,000 ms left can therefore only come from
  // the group, with 10 seconds to spare for a slow run.
  group.bridge.autoClearPresentationDeadline = Date.now() + 60_000;
  group.bridge.change({
    document: { ...document, live, active: live, autoClearSeconds: 30, autoClearDeadline: 1, version: 9 },
  });
  const { autoClearRemainingMs } = await desktop.next("document:updated");
  expect(autoClearRemainingMs).toBeGreaterThan(50_000);
  group.bridge.autoClearPresentationDeadline = Date.now() + 10_000;
  // The document itself hasn't changed since; the new deadline alone must make the relay send it
  // again, now with at most 10,000 ms left.
  group.bridge.callbacks.onPresentationChange();
  expect((await desktop.next("document:updated")).autoClearRemainingMs).toBeLessThan(11_000);
});

test("presence reaches the group, and its online members are among the peers", async () => {
  desktop.send(request("one", "presence:update", { isEditing: true, activeNoteId: "live" }));
  expect(await other.next("presence:updated")).toMatchObject({ clientId: "one", activeNoteId: "live" });
  expect(group.bridge.presence).toEqual([{ isEditing: true, activeNoteId: "live" }]);
  const remote = { ...(await peerOf("two")), clientId: "device-far", deviceId: "device-far" };
  // "device-one" is online in the group and connected here as well. It must be listed once, as the
  // local client "one", and only "device-far" is added.
  group.bridge.onlinePeers = [remote, { ...remote, clientId: "device-one", deviceId: "device-one" }];
  group.bridge.callbacks.onPeers();
  const { peers } = await other.next("peers:updated");
  expect(peers.map((peer) => peer.clientId)).toEqual(["two", "one", "device-far"]);
});

test("the group doesn't see a window writing that has gone", async () => {
  desktop.send(request("one", "presence:update", { isEditing: true }));
  await other.next("presence:updated");
  // Cuts the connection without a closing message, so the window can't say that it has stopped.
  // The relay has to tell the group in its place.
  desktop.socket.terminate();
  await other.next("peers:updated");
  expect(group.bridge.presence).toEqual([{ isEditing: true }, { isEditing: false }]);
});

async function peerOf(clientId: string) {
  // Giving a name makes the relay send the peers anew, which is how the test gets a complete peer
  // to copy.
  other.send(request("two", "device:name", { deviceName: "Other" }));
  return (await other.next("peers:updated")).peers.find((peer) => peer.clientId === clientId)!;
}

test("the local desktop's code is hosted by the mesh, and a failure of that has its own text", async () => {
  const invite = request("one", "pairing:invite", { inviteCode: "222222" });
  desktop.send(invite);
  expect(await desktop.next("pairing:invite:ready")).toMatchObject({ inviteCode: "222222", accepted: true });
  group.bridge.callbacks.onManualPairingCodeChanged("333333");
  expect(await desktop.next("group:manual:code")).toMatchObject({ pairingCode: "333333" });
  // The code changed from "222222" to "333333" meanwhile, so the answer that it is used up has to
  // carry the newer one.
  group.bridge.callbacks.onPaired();
  expect(await desktop.next("pairing:invite:ready")).toMatchObject({ inviteCode: "333333", accepted: false });

  // A phone that came in by the code and got no further has used it up as well.
  desktop.send(invite);
  expect(await desktop.next("pairing:invite:ready")).toMatchObject({ inviteCode: "222222", accepted: true });
  group.bridge.callbacks.onPairingEnded("attempt");
  expect(await desktop.next("pairing:invite:ready")).toMatchObject({ inviteCode: "222222", accepted: false });

  group.bridge.failure = new Error("The relay is away.");
  desktop.send(invite);
  expect(await desktop.next("pairing:invite:ready")).toMatchObject({
    inviteCode: "222222",
    accepted: false,
    reason: "The relay is away.",
  });
});

test("who can't let others into the group hears that at once", async () => {
  other.send(request("two", "pairing:invite", { inviteCode: "222222" }));
  expect(await other.next("pairing:invite:ready")).toMatchObject({
    accepted: false,
    reason: "Group connection is available from the main desktop window.",
  });
});

test("a window joins one group at a time, and hears nothing of a join that it cancelled", async () => {
  const join = (requestId: string) => request("one", "group:join", { requestId, pairingCode: "444444" });
  let refuse = (_error: Error) => {};
  // This join never succeeds by itself and ends only when cancelJoin rejects it. That keeps
  // "first" pending while "second" arrives.
  group.bridge.join = () =>
    new Promise((_, reject) => {
      refuse = reject;
    });
  group.bridge.cancelJoin = () => refuse(new Error("Cancelled."));
  other.send(request("two", "group:join", { requestId: "x", pairingCode: "444444" }));
  expect((await other.next("group:join:result")).accepted).toBe(false);

  desktop.send(join("first"));
  desktop.send(join("second"));
  expect(await desktop.next("group:join:result")).toMatchObject({
    requestId: "second",
    message: "Another device connection is already being completed.",
  });
  desktop.send(request("one", "group:manual:cancel", { requestId: "first" }));
  await desktop.settle();
  // From here on a join succeeds at once. That "third" is accepted shows that the cancelled one no
  // longer blocks the window.
  group.bridge.join = async () => {};
  desktop.send(join("third"));
  expect(await desktop.next("group:join:result")).toMatchObject({ requestId: "third", accepted: true });
  // next has taken out the results of "second" and "third", so one that is left over could only
  // belong to "first".
  expect(typesOf(desktop)).not.toContain("group:join:result");
});

test("a group that can't be opened keeps nobody from his notes, is told once, and opened by the next hello", async () => {
  await relay.close();
  relay = await startRelay({ groupSync, services: { group: group.service } });
  const openFailure = new Error("The saved group belongs to a different desktop session.");
  const heard: string[][] = [];
  // The window says hello three times: twice the group can't be opened, then it can. The failure
  // is told in the first round only, though the second meets it again.
  for (const failure of [openFailure, openFailure, undefined]) {
    group.openFailure = failure;
    desktop = await relay.join("one");
    await desktop.settle();
    heard.push(desktop.received.flatMap((message) => (message.type === "error" ? [message.message] : [])));
    write(desktop, "one", `${desktop.document.live.text}x`);
    await desktop.next("document:updated");
  }
  expect(heard).toEqual([[openFailure.message], [], []]);
  // Each round adds one x, two of them while the group was closed. All three must be there, so
  // what was written without the group is carried into it when it opens.
  expect(group.bridge.view.document.live.text).toBe("xxx");
});

test("what goes wrong while a window is let in isn't told to it as if that were refused", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  await relay.close();
  const create: typeof group.service.create = (...values) => {
    const [, , , { onError }] = values;
    // Reports the error before the bridge even exists, while the window's hello is still being
    // answered. An error message at that moment would read as a refusal of the hello.
    onError(new Error("ENOSPC: no space left on device, write"));
    return group.service.create(...values);
  };
  relay = await startRelay({ groupSync, services: { group: { ...group.service, create } } });
  desktop = await relay.join("one");
  warn.mockRestore();
  expect(typesOf(desktop)).not.toContain("error");
});

test("where the group can't be opened, a reset is not refused, and who wants to join another group reads why", async () => {
  await relay.close();
  const localBootstrap = { initiatorDeviceId: groupSync.localDeviceCredential };
  relay = await startRelay({
    groupSync,
    secureTransport: { localBootstrap } as never,
    services: { ...gateway.services, group: group.service },
  });
  const reason = "The saved group belongs to a different desktop session.";
  group.openFailure = new Error(reason);
  desktop = await relay.join("one");
  await relay.join("two");
  desktop.send(request("one", "group:join", { requestId: "r", pairingCode: "654321" }));
  expect((await desktop.next("group:join:result")).message).toBe(reason);
  // "two" is connected, which makes a reset wait where the group is open. Here it never opened, so
  // the call must resolve.
  await relay.prepareForDataReset();
});

test("the sandbox is prepared for the saved connection only", async () => {
  await relay.close();
  relay = await startRelay({ groupSync, environment: "sandbox", services: { group: group.service } });
  await relay.join("one");
  expect(await relay.sandboxPairingRequired("123456", "device-one")).toBe(false);
  await expect(relay.prepareSandboxPairing("123456", "device-one")).rejects.toThrow(
    "This connection does not require sandbox preparation.",
  );
  group.sandboxState = "pairingRequired";
  group.bridge.sandboxPairingRequired = true;
  expect(await relay.sandboxPairingRequired("123456", "device-one")).toBe(true);
  await relay.prepareSandboxPairing("123456", "device-one");
  expect(group.bridge.sandboxPairingRequired).toBe(false);
  // The text differs from that of the earlier refusal: here the room is unknown, whereas there the
  // connection was known and needed nothing.
  await expect(relay.prepareSandboxPairing("999999", "device-one")).rejects.toThrow(
    "The saved local connection is unavailable. Existing data was kept.",
  );
});

test("only the desktop's main window prepares the sandbox", async () => {
  group.bridge.sandboxPairingRequired = true;
  const prepare = (clientId: string) => request(clientId, "sandbox:pairing:prepare", { requestId: "r" });
  other.send(prepare("two"));
  expect((await other.next("error")).message).toBe("Connect is available from the main desktop window.");
  desktop.send(prepare("one"));
  expect(await desktop.next("sandbox:pairing:prepared")).toMatchObject({
    requestId: "r",
    accepted: true,
    sandboxPairingRequired: false,
  });
});

test("a reset waits until a shared group can be left", async () => {
  for (const options of [{}, { groupSync }]) {
    await relay.close();
    relay = await startRelay(options);
    await relay.join("one");
    await relay.prepareForDataReset();
    await relay.join("two");
    const prepared = relay.prepareForDataReset();
    // With "one" alone both relays allow the reset; once "two" is there, only the one with a group
    // refuses. The promise gets its handler in the same turn in which it is made, so the rejection
    // can't go unhandled.
    if ("groupSync" in options) await expect(prepared).rejects.toThrow("Wait for your connected devices");
    else await prepared;
  }
});

test.each<[string, string, string]>([
  ["in the group's live note", "theirs", ""],
  ["in the live note that follows there, too", newNoteIds("present").next().value, ""],
  // Its first words came here just before the groups were joined.
  ["in the pin that it has become", "theirs", "Milk"],
])(
  "what follows a note that the timer cleared before its group joined another is there once: %s",
  async (_, liveId, known) => {
    const note = (id: string, text: string) => ({ ...desktop.document.live, id, text });
    const next = newNoteIds("former").next().value;
    // Joining gave the note "former" the id "present", but the desktop still writes under the old
    // one. The id that follows a note is derived from that note's id, so the one that follows
    // "former" isn't the one that follows "present", and the relay has to match them.
    group.bridge.findNoteId = (id) => (id === "former" ? "present" : id);
    const pins = [note("present", "Tea"), ...(known ? [note(next, known)] : [])];
    const live = note(liveId, "");
    group.bridge.change({ document: { ...desktop.document, live, active: live, pins } });
    await settle();

    const { version } = group.bridge.view.document;
    const former = note("former", "Tea");
    // The base has the group's current version but still the old note as the live one, so the
    // version alone doesn't reveal that the desktop is behind.
    const baseDocument = { ...desktop.document, live: former, active: former, version };
    const send = (written: NuvrelNote, saved: NuvrelNote[], more: object) => {
      const document = { ...baseDocument, live: written, active: written, pins: saved };
      desktop.send(request("one", "document:update", { document, ...more }));
    };
    send(note(next, "Milk"), [], { baseDocument });
    send(note(next, "Milk!"), [], {});
    await settle();
    // Others may be writing there.
    expect(group.bridge.view.document.live.id).toBe(liveId);
    // The desktop has now pinned the note and begun another, so the same id moves from the live
    // place to the pins. Its words must not be there a second time.
    send(note("new", ""), [note(next, "Milk!")], {});
    // Again, as after a lost connection.
    send(note("new", ""), [note(next, "Milk!?")], { baseDocument });
    await settle();
    const { document } = group.bridge.view;
    // Sorted because only the set of notes matters: one empty live note, "Tea" once in spite of
    // its two ids, and the follower with its latest words "Milk!?" and no older copy.
    expect([document.live, ...document.pins].map(({ text }) => text).sort()).toEqual(["", "Milk!?", "Tea"]);
  },
);

test("what somebody writes in a note that the timer has cleared is there once when he saves it after his group joined another", async () => {
  const note = (id: string, text: string) => ({ ...desktop.document.live, id, text });
  group.bridge.findNoteId = (id) => (id === "former" ? "present" : id);
  const entry = { id: "entry", deletedAt: 1, autoClearSeconds: 15, deletionReason: "timer" } as const;
  const live = note("theirs", "Eggs");
  group.bridge.change({
    document: { ...desktop.document, live, active: live },
    history: [{ ...entry, note: note("present", "Tea") }],
    deletedPinIds: ["present"],
  });
  await settle();

  const { version } = group.bridge.view.document;
  const send = (written: NuvrelNote, pins: NuvrelNote[] = []) => {
    const former = note("former", "Tea");
    const baseDocument = { ...desktop.document, live: former, active: former, version };
    const document = { ...baseDocument, live: written, active: written, pins };
    desktop.send(request("one", "document:update", { document, baseDocument }));
  };
  send(note("former", "Tea, milk"));
  // The same words come back as a pin under the id derived from "former", no longer under "former"
  // itself. Only that derivation connects them with the edit sent just before.
  send(note("new", ""), [note(newNoteIds("former").next().value, "Tea, milk")]);
  await settle();
  const { document } = group.bridge.view;
  const texts = [document.live, ...document.pins].map(({ text }) => text);
  // Exactly one: none would mean that the words were lost with the cleared note, two that the edit
  // and the pin were both kept.
  expect(texts.filter((text) => text.includes("milk"))).toHaveLength(1);
});
