/*
 * Runs whole desktops against a real relay and follows pairing, links over cloud or local network,
 * group membership and shared text. The relay and six devices are started once for all tests,
 * while createDesktops wraps the devices in new Desktop objects for each test and afterEach
 * destroys these. Much of what a call causes arrives later, so the tests poll with until before
 * they go on. Lost networks, closed programs and programs killed in the middle of a pairing are
 * brought about through the Desktop helper.
 */
import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import { type CloudRelay, createCloudRelay } from "@vantorel/cloud-relay";
import { startTestDevice, type TestDevice } from "@vantorel/testing/nativeCrypto";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import type { ControlOutboxEntry } from "../../src/mesh/records.js";
import { SecureClientSocket } from "../../src/v2/index.js";
import { createMessageId } from "../v2/support/device.js";
import { Desktop } from "./support/desktop.js";

let cloud: CloudRelay;
let devices: TestDevice[];
const desktops: Desktop[] = [];

beforeAll(async () => {
  // One relay serves the whole file, including a test with a hundred broken pairings, so its
  // limits are set far above what the tests use.
  const many = { upgradesPerMinute: 100_000, requestsPerMinute: 100_000 };
  cloud = await createCloudRelay({ port: 0, limits: many });
  devices = await Promise.all(Array.from({ length: 6 }, () => startTestDevice()));
});

afterEach(() => {
  // splice empties the list while handing out its entries, so the next test starts with none. It
  // also reaches desktops of a test that failed halfway.
  for (const desktop of desktops.splice(0)) desktop.destroy();
});

afterAll(async () => {
  for (const device of devices) device.close();
  await cloud.close();
});

/** As many as are taken; each has written something already. */
function createDesktops() {
  // Numbers count from 1, so the third desktop is member 3 and has written "text of 3".
  const created = devices.map(
    (device, index) => new Desktop(index + 1, device, cloud.url, `text of ${index + 1}`),
  );
  // Registered at once, before a test can fail, since afterEach destroys just what stands in this
  // list.
  desktops.push(...created);
  return created as [Desktop, Desktop, Desktop, Desktop, Desktop, Desktop];
}

/** Resolves when the condition holds; the test's own time limit ends the wait. */
async function until(condition: () => unknown): Promise<void> {
  // The pause gives sockets and timers their turn; a loop without it would block them, and the
  // condition could never come true.
  while (!condition()) await wait(5);
}

const linksOf = ({ mesh }: Desktop) => mesh.transportSummary;

/**
 * One string for each desktop, such as "1,2,3", which makes the order of the members part of the
 * comparison.
 */
const membersOf = (desktops: readonly Desktop[]) => desktops.map(({ members }) => members.join());

/** Makes one group of these desktops. All of them must run. */
async function unite([first, ...others]: readonly Desktop[]): Promise<void> {
  // One after another, so that each invitation comes from a group that already has the earlier
  // ones in it.
  for (const other of others) await other.mesh.join(await first!.invite());
  await areLinked([first!, ...others]);
}

/**
 * Each desktop must have a link to every other one. With five desktops that is four each, whether
 * by cloud or by local network.
 */
const areLinked = (desktops: readonly Desktop[]) =>
  until(() =>
    desktops.every((desktop) => linksOf(desktop).cloud + linksOf(desktop).lan === desktops.length - 1),
  );

test("two desktops pair by code through the cloud, move to the local network, and go back when that is lost", async () => {
  const [one, other] = createDesktops();
  await Promise.all([one.openDoor(), other.openDoor()]);
  await Promise.all([one.start(), other.start()]);
  const { pairingCode } = await one.mesh.host();
  await other.mesh.join({ pairingCode });
  // Both counts are compared, so a cloud link that stays open beside the local one doesn't pass.
  await until(() =>
    [one, other].every((desktop) => isDeepStrictEqual(linksOf(desktop), { lan: 1, cloud: 0 })),
  );

  // Only one end loses the local network, yet both must end up on the cloud.
  one.plug("lan", false);
  await until(() =>
    [one, other].every((desktop) => isDeepStrictEqual(linksOf(desktop), { lan: 0, cloud: 1 })),
  );
  await one.type("over the cloud");
  await until(() => other.shows("over the cloud"));
  expect([one.errors, other.errors]).toEqual([[], []]);
});

test("desktops that are linked already and pair once more hear on both sides that it has worked", async () => {
  const [one, other] = createDesktops();
  await Promise.all([one.start(), other.start()]);
  await unite([one, other]);
  // Starts at 2 because unite has already made the first pairing. Waiting for the exact count on
  // both sides catches a side that never hears of the success.
  for (let pairing = 2; pairing <= 5; pairing++) {
    await other.mesh.join(await one.invite());
    await until(() => one.pairings === pairing && other.pairings === pairing);
  }
});

test("five desktops become one group with a link between any two; a sixth is told why it can't come", async () => {
  const all = createDesktops();
  await Promise.all(all.map((desktop) => desktop.start()));
  const [first, second, third, fourth, fifth, sixth] = all;
  // The joins merge whole groups: 1 with 2, then 3 with 4, then both pairs through 4 and 2, and at
  // last 5 through 3, which was on neither end of that merge.
  await second.mesh.join(await first.invite());
  await fourth.mesh.join(await third.invite());
  await fourth.mesh.join(await second.invite());
  await fifth.mesh.join(await third.invite());
  const group = [first, second, third, fourth, fifth];
  await areLinked(group);
  expect(membersOf(group)).toEqual(Array(5).fill("1,2,3,4,5"));
  for (const { text } of group) await until(() => group.every((desktop) => desktop.shows(text)));

  await expect(sixth.mesh.join(await first.invite())).rejects.toThrow(
    "the combined group has 6 devices, but the verified device limit is 5.",
  );
  // A refusal leaves nothing behind: the sixth is still alone in its group, and neither side goes
  // on holding a place.
  expect([sixth.members, sixth.placesTaken, first.placesTaken]).toEqual([[6], 0, 0]);
  await first.type("goes on");
  await until(() => group.every((desktop) => desktop.shows("goes on")));
});

test("a desktop that was away finds its group in its mailbox when only newcomers are there", async () => {
  const [first, second, away, newcomer, last] = createDesktops();
  await Promise.all([first, second, away, newcomer, last].map((desktop) => desktop.start()));
  await unite([first, second, away]);
  await away.close();
  // Both newcomers come in while the third desktop is closed, and the last one comes through the
  // newcomer, so the absent desktop has never had a link to either.
  await newcomer.mesh.join(await first.invite());
  await last.mesh.join(await newcomer.invite());
  await areLinked([first, second, newcomer, last]);
  await last.type("written meanwhile");
  await until(() => newcomer.shows("written meanwhile"));
  // Nobody whom the absent desktop knew is left running, so no old link can tell it of the
  // newcomers.
  await Promise.all([first.close(), second.close()]);

  await away.start();
  await areLinked([away, newcomer, last]);
  expect(away.members).toEqual([1, 2, 3, 4, 5]);
  await until(() => away.shows("written meanwhile"));
});

test("who mistypes the digits reads that nobody waits for them", async () => {
  const [desktop] = createDesktops();
  await desktop.start();
  // Just these two functions are faked. The wait in the loop below comes from node:timers/promises
  // and goes on in real time.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    let failure: Error | undefined;
    // Not awaited, because the join can fail only when the loop below moves the clock on. The
    // handler also keeps the rejection from going unhandled.
    desktop.mesh.join({ pairingCode: "999999" }).catch((error) => {
      failure = error;
    });
    // Each turn gives the network a real millisecond and then moves the faked timeouts on by 20,
    // until the join gives up.
    while (!failure) {
      await wait(1);
      await vi.advanceTimersByTimeAsync(20);
    }
    expect(failure.message).toBe("No device found or incorrect code.");
  } finally {
    vi.useRealTimers();
  }
});

test("the digits that a window shows go on working when their ten minutes are over", async () => {
  const [desktop] = createDesktops();
  await desktop.start();
  const first = await desktop.mesh.host("123456");
  // While the invitation is fresh, asking again with the same digits returns the very same object.
  expect(await desktop.mesh.host("123456")).toBe(first);
  const { expiresAt } = first.invitation;
  // One minute before the end. Only Date is faked, so timeouts and sockets keep running as usual.
  vi.useFakeTimers({ toFake: ["Date"], now: expiresAt - 60_000 });
  try {
    const next = await desktop.mesh.host("123456");
    expect(next.pairingCode).toBe("123456");
    // The digits stay the same, but behind them stands a new invitation that lasts longer.
    expect(next.invitation.expiresAt).toBeGreaterThan(expiresAt);
  } finally {
    vi.useRealTimers();
  }
});

test("a phone that comes in and loses its network there isn't waited for any longer than a minute", async () => {
  // The second desktop is never started; it only lends its id and its device to the phone.
  const [desktop, { id: localDeviceId, device }] = createDesktops();
  await desktop.start();
  const { invitation } = await desktop.mesh.host();
  // Stands in for the phone: the test opens the connection and then does nothing more with it, so
  // the desktop has a place taken by someone who falls silent.
  const silent = new SecureClientSocket({
    native: device.native,
    target: { mode: "pairing", invitation, localDeviceId, relayUrl: cloud.url },
    createRawSocket: (url, protocols = []) => new WebSocket(url, protocols, { perMessageDeflate: false }),
    createMessageId,
    saveProfile: async () => {},
  });
  await new Promise<void>((resolve) => {
    silent.onopen = () => resolve();
  });
  expect(desktop.placesTaken).toBe(1);
  desktop.passTime();
  desktop.passTime();
  await until(() => desktop.placesTaken === 0);
});

test("two desktops without internet pair in the local network", async () => {
  const [one, other] = createDesktops();
  await Promise.all([one.openDoor(), other.openDoor()]);
  for (const desktop of [one, other]) desktop.plug("cloud", false);
  await Promise.all([one.start(), other.start()]);
  await expect(other.mesh.join({ pairingCode: "123456" })).rejects.toThrow(
    "Could not securely connect to this device. Both groups were kept.",
  );
  // An invitation works where the digits failed: with the cloud unplugged on both, the two still
  // link over the local network.
  await other.mesh.join(await one.invite());
  await until(() =>
    [one, other].every((desktop) => isDeepStrictEqual(linksOf(desktop), { lan: 1, cloud: 0 })),
  );
  await one.type("at home");
  await until(() => other.shows("at home"));
});

test.each(["linked", "away"])(
  "a removed desktop that is %s learns it and keeps its own pins, whatever becomes of its group",
  async (place) => {
    const [first, second, removed, newcomer] = createDesktops();
    await Promise.all([first, second, removed, newcomer].map((desktop) => desktop.start()));
    await unite([first, second, removed]);
    // The two cases part here: a linked desktop can hear of its removal directly, a closed one
    // must find it later.
    if (place === "away") await removed.close();
    await first.node.remove(removed.id);
    await first.node.rename(second.id, "Another name");
    await newcomer.mesh.join(await first.invite());
    await areLinked([first, second, newcomer]);
    if (place === "away") {
      // Picks the entries in the first desktop's outbox that are meant for the removed one. They
      // must be gone before the others close, or the notice would stay on a closed desktop.
      const isForRemoved = ({ route }: ControlOutboxEntry) => route.profile.remoteDeviceId === removed.id;
      await until(() => !first.disk.journal?.controlOutbox?.some(isForRemoved));
      // Only the cloud can tell it now.
      await Promise.all([first, second, newcomer].map((desktop) => desktop.close()));
      await removed.start();
    }
    // The removed desktop is the third one made, so its own number is 3.
    await until(() => !removed.members.includes(3));
    expect(removed.shows(removed.text)).toBe(true);
    expect(removed.errors).toEqual([]);
  },
);

test("two desktops that join each other at once both get in", async () => {
  const [one, other] = createDesktops();
  await Promise.all([one.start(), other.start()]);
  // Both invitations exist before either join begins, so the two merges really cross.
  const [toOne, toOther] = [await one.invite(), await other.invite()];
  await Promise.all([one.mesh.join(toOther), other.mesh.join(toOne)]);
  await until(() => one.placesTaken + other.placesTaken === 0);
  expect(membersOf([one, other])).toEqual(["1,2", "1,2"]);
  expect(one.notes).toBe(2);
});

test("a network that swallows everything doesn't hold up the start of a desktop that waits for a joiner", async () => {
  const [host, joiner] = createDesktops();
  await Promise.all([host.start(), joiner.start()]);
  const prepared = host.killAfter(2);
  // The host dies in the middle, so this join may fail; its rejection is of no interest here.
  joiner.mesh.join(await host.invite()).catch(() => {});
  await prepared;
  // Makes sure that the kill left a merge half done on disk, as otherwise the restart below would
  // have nothing to wait for.
  expect(host.disk.journal?.pendingMerges).toHaveLength(1);

  // Accepts connections and never answers, unlike a closed port, which would fail at once. Port 0
  // lets the system pick a free one.
  const swallowing = createServer().listen(0, "127.0.0.1");
  await once(swallowing, "listening");
  const { port } = swallowing.address() as AddressInfo;
  // The same device, number and text as the host, but with the silent server as its relay.
  const restarted = new Desktop(1, devices[0]!, `ws://127.0.0.1:${port}/v2/connect`, host.text);
  desktops.push(restarted);
  // Must come before the start, which is to find the pending merge in the copied journal.
  Object.assign(restarted.disk, host.disk);
  await restarted.start();
  // It would have given up, and said so.
  expect(restarted.errors).toEqual([]);
  // Not awaited: closing ends only when all connections are gone, and the desktop that may hold
  // one is destroyed later, in afterEach.
  swallowing.close();
});

test("after a hundred broken pairings a right one works at once", async () => {
  const [host, joiner] = createDesktops();
  await host.start();
  for (let broken = 0; broken < 100; broken++) {
    // Every round kills the joiner, so it has to be started anew, and once more after the loop.
    // The host runs on and would gather up whatever the broken attempts leave with it.
    await joiner.start();
    const killed = joiner.killAfter(1);
    joiner.mesh.join(await host.invite()).catch(() => {});
    await killed;
  }
  await joiner.start();
  await joiner.mesh.join(await host.invite());
  expect(membersOf([host, joiner])).toEqual(["1,2", "1,2"]);
});
