/*
 * Plays whole pairings between desktops over a local network or a cloud relay, from the first dial
 * to messages in both directions. Each test gets a fresh place with a host, on which further
 * computers are switched on. These join by link or by digits, or come back with the profile they
 * saved. The caller's side is read from its list of events, the host's from its connections,
 * enrolled peers, received messages and diagnostics. As the two sides don't finish at the same
 * moment, the host's side is often polled.
 */
import type { RawSocket, SecureListenerEnrollment } from "@vantorel/protocol/v2";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createRawSocket } from "../support/caller.js";
import { startPlace } from "./support/desktops.js";

type Place = Awaited<ReturnType<typeof startPlace>>;
let place: Place;
/** Only the local network is left. */
const NOWHERE = "ws://127.0.0.1:1/v2/connect";
beforeEach(async () => {
  place = await startPlace();
});
afterEach(async () => {
  // One test below replaces the date. The real one has to be back before the place closes, even if
  // that test failed halfway.
  vi.useRealTimers();
  await place.close();
});

test.each(["lan", "cloud"])(
  "a computer joins by link over the %s, talks, and comes back after a restart of the host",
  async (way) => {
    const { host } = place;
    // Without addresses in the link the cloud is the only way left.
    await host.host({ lanUrls: way === "lan" ? [host.lanUrl] : [] });
    const device = await place.switchOn();
    const caller = place.joinByLink(device, "desktop-second");
    expect(await caller.happened(1)).toEqual([`open ${way}`]);
    const [connection] = host.connections;
    expect(connection).toMatchObject({
      freshPairing: true,
      manualPairing: false,
      transport: way,
      remoteDeviceId: "desktop-second",
      remoteFingerprintBase64: device.fingerprintBase64,
    });
    // Awaited only after the caller has sent too, so that both directions are in use at once.
    const sent = connection!.send("from the host");
    caller.socket.send('{"from":"the other"}');
    await sent;
    // The caller sees the raw JSON text with its quotes, the host the parsed value.
    expect(await caller.happened(2)).toContain('"from the host"');
    expect(host.received).toEqual([{ from: "the other" }]);
    // One success uses up the invitation, however many attempts it had left.
    expect(host.listener.remainingAttempts).toBe(0);

    await host.listener.close();
    await caller.happened(3);
    // Started without local addresses, so both rows come back over the cloud.
    await host.host();
    const again = place.comeBack(device, caller.saved[0]!);
    expect(await again.happened(1)).toEqual(["open cloud"]);
    again.socket.send('"back"');
    await expect.poll(() => host.received.at(-1)).toBe("back");
    expect(host.connections.at(-1)).toMatchObject({ freshPairing: false, profile: connection!.profile });

    // The computer has started anew, and nobody has told the host of it.
    expect(await place.comeBack(device, caller.saved[0]!).happened(1)).toEqual(["open cloud"]);
  },
);

test("a third computer joins by the digits when the user says yes, with the second one on the line", async () => {
  const { host } = place;
  await host.host();
  const device = await place.switchOn();
  const second = place.joinByLink(device, "desktop-second");
  await second.happened(1);
  // The restart serves two ends: the second computer returns as a known peer, and the third finds
  // an invitation that hasn't been used up.
  await host.listener.close();
  await host.host();
  const again = place.comeBack(device, second.saved[0]!);
  await again.happened(1);

  const third = place.joinByCode(await place.switchOn(), "desktop-third");
  expect(await third.happened(1)).toEqual(["open cloud"]);
  expect(host.connections.at(-1)).toMatchObject({ manualPairing: true, freshPairing: true });
  expect(host.enrolled.map(({ profile }) => profile.remoteDeviceId)).toEqual([
    "desktop-second",
    "desktop-third",
  ]);
  again.socket.send("2");
  third.socket.send("3");
  // Sorted, as nothing fixes the order between messages of two separate lines.
  await expect.poll(() => host.received.toSorted()).toEqual([2, 3]);
});

test("a refused computer reads so at once, and its digits are worth nothing any more", async () => {
  const { host } = place;
  await host.host({ maxAttempts: 1 });
  const { pairingCode } = host.listener;
  // Returning false declines the request as soon as it appears.
  host.decide = () => false;
  const device = await place.switchOn();
  const refused = place.joinByCode(device, "desktop-third");
  expect((await refused.happened(1))[0]).toBe(
    "error The connection request was declined. Enter the new code to try again.",
  );
  // The caller may read its refusal before the host has drawn new digits, hence the polling.
  await expect.poll(() => host.codes).toHaveLength(1);
  // The new digits come with a fresh allowance: the single attempt was spent on the refused
  // request, and one is available again.
  expect(host.listener).toMatchObject({ pairingCode: host.codes[0], remainingAttempts: 1 });
  expect(host.codes[0]).not.toBe(pairingCode);
  host.decide = () => true;
  expect(await place.joinByCode(device, "desktop-third").happened(1)).toEqual(["open cloud"]);
});

test.each(["computer", "phone"])(
  "who enters the digits while the request of another %s is on the screen reads that the computer is busy",
  async (kind) => {
    const { host } = place;
    await host.host();
    const asked = new Promise<void>((resolve) => {
      // `void` makes this return undefined, which is neither yes nor no: the request stays on the
      // screen for the rest of the test.
      host.decide = () => void resolve();
    });
    // A phone's request goes straight to the host's approval. Computers have to wait for the same
    // one, so either kind blocks the other.
    if (kind === "phone") host.manualApproval.begin("phone", "Phone");
    else place.joinByCode(await place.switchOn(), "desktop-second");
    await asked;
    const third = place.joinByCode(await place.switchOn(), "desktop-third");
    expect((await third.happened(1))[0]).toBe(
      "error The other computer is busy with another request. Answer that first, then try again.",
    );
  },
);

test.each([
  ["the first", 0],
  ["the other when the first can't be stored", 1],
])("of two computers that have both proved themselves one gets in: %s", async (_, failures) => {
  const { host } = place;
  const stores: string[] = [];
  const persistPeer = async (enrollment: SecureListenerEnrollment) => {
    // Noted before the wait, so that `stores` also lists a try that fails. The 200 ms give the
    // other computer time to prove itself while this one is being stored.
    stores.push(enrollment.profile.remoteDeviceId);
    await new Promise((resolve) => setTimeout(resolve, 200));
    // With one failure allowed, the first call finds a length of 1 and throws, the second finds 2
    // and stores. This relies on the host storing one at a time: if both had been noted by now,
    // neither would fail.
    if (stores.length <= failures) throw new Error("The disk is full.");
    host.enrolled.push(enrollment);
  };
  await host.host({ lanUrls: [host.lanUrl], persistPeer });
  const ids = ["desktop-second", "desktop-third"];
  const joining = ids.map(async (id) =>
    place.joinByLink(await place.switchOn(), id, {}, NOWHERE).happened(1),
  );
  const outcomes = await Promise.all(joining);
  // Should nobody get in, the index is -1 and the winner undefined, which the next check catches.
  const winner = ids[outcomes.findIndex(([first]) => first === "open lan")];
  expect(stores.at(-1)).toBe(winner);
  // With no failure the loser is never stored at all, as one success is enough.
  expect(stores).toHaveLength(failures + 1);
  expect(host.enrolled.map(({ profile }) => profile.remoteDeviceId)).toEqual([winner]);
  expect(host.connections.map(({ remoteDeviceId }) => remoteDeviceId)).toEqual([winner]);
});

test("a computer that hangs up before it has its profile isn't kept", async () => {
  const { host } = place;
  const sockets: RawSocket[] = [];
  let stored = () => {};
  const storing = new Promise<void>((resolve) => {
    stored = resolve;
  });
  await host.host({
    createRawSocket(url, protocols) {
      const socket = createRawSocket(url, protocols);
      sockets.push(socket);
      return socket;
    },
    async persistPeer(enrollment) {
      host.enrolled.push(enrollment);
      stored();
      // Holds the storing open until the host's first socket has left state 1, which means open.
      // The enrollment is in the list by then, so the empty list at the end shows that it was
      // taken out again.
      await expect.poll(() => sockets[0]!.readyState).not.toBe(1);
    },
  });
  const caller = place.joinByLink(await place.switchOn(), "desktop-second");
  await storing;
  caller.socket.close();
  await expect
    .poll(() => host.diagnostics)
    .toEqual(["secure_listener_connection_failed: secure_listener_closed"]);
  expect([host.enrolled, host.connections]).toEqual([[], []]);
  // Unlike a success, which leaves 0, the broken attempt leaves the invitation usable.
  expect(host.listener.remainingAttempts).toBe(4);
});

test("a removed computer is gone from the line", async () => {
  const { host } = place;
  await host.host();
  const caller = place.joinByLink(await place.switchOn(), "desktop-second");
  await caller.happened(1);
  const [connection] = host.connections;
  // Registered before the removal, so that the close can't be missed.
  const closed = new Promise<void>((resolve) => connection!.onClose(resolve));
  host.listener.removePeer(connection!.profile.sessionId);
  await closed;
  expect(connection!.isOpen).toBe(false);
  expect((await caller.happened(2))[1]).toMatch(/^close/);
});

test("when no new digits can be drawn, those on the screen still lead somewhere", async () => {
  const { host } = place;
  const generatePairingCode = () => Promise.reject(new Error("native_crypto_unavailable"));
  // Only the drawing of digits fails, the other native functions stay. The host therefore needs
  // its first digits from here.
  await host.host({ native: { ...host.device.native, generatePairingCode }, pairingCode: "012345" });
  host.decide = () => false;
  const device = await place.switchOn();
  // The refusal makes the host draw new digits, which fails. The old ones must stay valid, or
  // nobody could join by digits any more.
  await place.joinByCode(device, "desktop-third").happened(1);
  await expect
    .poll(() => host.diagnostics)
    .toContain("secure_listener_manual_rotation_failed: native_crypto_unavailable");
  host.decide = () => true;
  expect(await place.joinByCode(device, "desktop-third", "012345").happened(1)).toEqual(["open cloud"]);
});

test("the last attempt is enough, and goes on when nobody else may begin", async () => {
  const { host } = place;
  await host.host({ maxAttempts: 1 });
  const asked = new Promise<string>((resolve) => {
    // Leaves the request open and hands its id out, so that the test can decide later from
    // outside.
    host.decide = ({ attemptId }) => void resolve(attemptId);
  });
  const caller = place.joinByCode(await place.switchOn(), "desktop-third");
  const attemptId = await asked;
  // The attempt is counted when the request begins, not when it is decided. Having none left bars
  // newcomers but must not end the pending request.
  expect(host.listener).toMatchObject({ remainingAttempts: 0, manualPairingPending: true });
  expect(host.listener.decideManualPairing(attemptId, true)).toBe(true);
  expect(await caller.happened(1)).toEqual(["open cloud"]);
});

test("when a computer can't be stored, it may try again by what is on the screen", async () => {
  const { host } = place;
  let isFull = true;
  const persistPeer = async (enrollment: SecureListenerEnrollment) => {
    if (isFull) throw new Error("The disk is full.");
    host.enrolled.push(enrollment);
  };
  await host.host({ persistPeer });
  const device = await place.switchOn();
  expect((await place.joinByCode(device, "desktop-third").happened(1))[0]).toMatch(/^error/);
  expect(host.diagnostics).toContain("secure_listener_manual_commit_failed: secure_handshake_failed");
  isFull = false;
  // The link belongs to the invitation whose first use failed, which shows that a failed store
  // doesn't use it up.
  expect(await place.joinByLink(device, "desktop-third").happened(1)).toEqual(["open cloud"]);
  // Unlike a refusal, the failed store has caused no new digits to be drawn.
  expect(host.codes).toEqual([]);
});

test.each<[string, string, (place: Place) => Promise<unknown>]>([
  [
    "with another secret",
    "secure_listener_closed",
    async ({ joinByLink, switchOn }) =>
      joinByLink(await switchOn(), "desktop-second", { qrSecret: "x".repeat(43) }, NOWHERE),
  ],
  [
    "under the host's own id",
    "invalid_secure_listener_handshake",
    async ({ joinByLink, switchOn }) => joinByLink(await switchOn(), "desktop-host-0000"),
  ],
  [
    "with the host's own key",
    "secure_listener_identity_collision",
    async ({ joinByLink, host }) => joinByLink(host.device, "desktop-second"),
  ],
  [
    "after the link has expired",
    "secure_listener_invitation_unavailable",
    async ({ joinByLink, switchOn, host }) => {
      const { expiresAt } = host.listener.invitation;
      // Only the date is replaced, so timers and sockets go on working. An invitation has expired
      // at the very moment of its end, so no millisecond needs to be added.
      vi.useFakeTimers({ toFake: ["Date"], now: expiresAt });
      // The caller is given a link that seems valid for another minute. Its own check passes, and
      // the refusal has to come from the host.
      return joinByLink(await switchOn(), "desktop-second", { expiresAt: expiresAt + 60_000 });
    },
  ],
])("nobody joins %s", async (_, reason, attempt) => {
  const { host } = place;
  await host.host({ lanUrls: [host.lanUrl] });
  // Waits only until the attempt is under way; its failure is read from the host's diagnostics.
  await attempt(place);
  await expect.poll(() => host.diagnostics).toContain(`secure_listener_connection_failed: ${reason}`);
  expect([host.enrolled, host.connections]).toEqual([[], []]);
});

test("a copied profile is worth nothing without its computer's key", async () => {
  const { host } = place;
  await host.host();
  const caller = place.joinByLink(await place.switchOn(), "desktop-second");
  await caller.happened(1);
  // Emptied in place, so that the exact comparison below sees nothing but the second attempt.
  host.diagnostics.length = 0;
  const thief = place.comeBack(await place.switchOn(), caller.saved[0]!);
  await expect
    .poll(() => host.diagnostics)
    .toEqual(["secure_listener_connection_failed: reconnect_noise_finalization_failed"]);
  expect((await thief.happened(1))[0]).toMatch(/^error/);
  // The rightful computer's connection is still the only one.
  expect(host.connections).toHaveLength(1);
});

test("a message of 16 MiB arrives whole though the host is slow to read", async () => {
  const { host } = place;
  await host.host();
  const caller = place.joinByLink(await place.switchOn(), "desktop-second");
  await caller.happened(1);
  // Each message keeps the reader busy for 300 ms, so the large one arrives while the first is
  // still being handled.
  host.connections[0]!.onMessage(() => new Promise((resolve) => setTimeout(resolve, 300)));
  caller.socket.send('"first"');
  // The quotes add two characters, which brings the text to exactly 16 × 1024 × 1024.
  caller.socket.send(JSON.stringify("x".repeat(16 * 1024 * 1024 - 2)));
  caller.socket.send('"last"');
  await expect
    .poll(() => host.received.map((value) => (value as string).length), { timeout: 20_000 })
    .toEqual([5, 16 * 1024 * 1024 - 2, 4]);
});

test("a large message to a slow reader waits here, so that heartbeats pass it, and arrives whole", async () => {
  const { host } = place;
  const sockets: RawSocket[] = [];
  await host.host({ lanUrls: [host.lanUrl] });
  const caller = place.joinByLink(await place.switchOn(), "desktop-second", {}, NOWHERE, {
    createRawSocket(url, protocols) {
      // Keeps the caller's raw socket, so that its reading can be stopped below. No relay is
      // reachable, so none can take in the message in between.
      sockets.push(createRawSocket(url, protocols));
      return sockets.at(-1)!;
    },
  });
  await caller.happened(1);
  const text = "x".repeat(16_000_000);
  const [reader] = sockets;
  // Its arrival shows that the line works before the reader is stopped.
  caller.socket.send('"ready"');
  await expect.poll(() => host.received).toEqual(["ready"]);
  reader!.pause!();
  let isSent = false;
  const sending = host.connections[0]!.send(text).then(() => {
    isSent = true;
  });
  await new Promise((resolve) => setTimeout(resolve, 500));
  // With nobody reading, the buffers along the way fill up. The promise must stay open meanwhile
  // and not resolve as soon as the text is queued.
  expect(isSent).toBe(false);
  reader!.resume!();
  await sending;
  expect((await caller.happened(2))[1]).toHaveLength(text.length + 2);
});
