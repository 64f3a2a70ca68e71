/*
 * Tests how two members move from the cloud to a direct LAN link, and what becomes of both links
 * when the direct one dies, stays silent or is called a second time. Each test makes a fresh pair
 * on shared devices, links it over the cloud and waits with until for the state it needs. When
 * both can be called, the second computer of the pair is the caller.
 */
import { startTestDevice, type TestDevice } from "@vantorel/testing/nativeCrypto";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { openLanPeer } from "../../../../src/mesh/links/lan/index.js";
import { MESH } from "../../../../src/mesh/protocol.js";
import { createPair, type LanComputer, linkOverCloud, until } from "./lanComputer.js";

let devices: TestDevice[];
let computers: LanComputer[] = [];

beforeAll(async () => {
  devices = [await startTestDevice(), await startTestDevice()];
});
// Real timers come back first, so that closing does not depend on a faked clock.
afterEach(() => {
  vi.useRealTimers();
  for (const computer of computers) computer.close();
});
afterAll(() => {
  for (const device of devices) device.close();
});

const startPair = async (canBeCalled?: [boolean, boolean]) => {
  const pair = await createPair(devices, canBeCalled);
  computers = pair;
  return pair;
};
/**
 * While both links are open the transports join to "cloud,lan", which does not count: the cloud
 * link must be gone on both sides.
 */
const areInLan = (...pair: LanComputer[]) =>
  pair.every(({ lanPeer, transports }) => lanPeer?.remoteReady && transports.join() === "lan");

// The last column is the caller's index in the pair, so 1 - caller is the other one. In the second
// row computer 0 has no server and offers no address, which leaves it to do the calling.
test.each<[string, [boolean, boolean], caller: 0 | 1]>([
  ["both can be called: the one with the greater id calls", [true, true], 1],
  ["only the greater one can be called: the other one calls", [false, true], 0],
])("two that share a network leave the cloud; %s", async (_, canBeCalled, caller) => {
  const pair = await startPair(canBeCalled);
  const [cloud] = linkOverCloud(...pair);
  await until(() => areInLan(...pair));
  expect(cloud.isOpen).toBe(false);
  const called = pair[1 - caller]!;
  expect(pair[caller]!.dialled).toEqual([called.url]);
  expect([called.dialled, called.refused]).toEqual([[], 0]);
  // The next start calls without any advice.
  expect(pair[caller]!.mesh.journal.profiles[0]!.profile.lanUrls).toEqual([called.url]);

  // Linking may have asked for reconciles already, so only the increase after the cut is checked:
  // one on each side.
  const reconciles = pair.map((computer) => computer.reconciles);
  pair[0].cut();
  await until(() => pair.every(({ lanPeer, transports }) => !lanPeer && transports.length === 0));
  expect(pair.map((computer) => computer.reconciles)).toEqual(reconciles.map((count) => count + 1));
  // The clock stands at 1_000_000, so the next attempt is due 30 seconds later.
  expect(pair.map(({ mesh, sessionId }) => mesh.links.lanRetryAt.get(sessionId))).toEqual([
    1_030_000, 1_030_000,
  ]);
});

test("a link that dies before it has shown that it works both ways costs nobody the cloud", async () => {
  const [called, caller] = await startPair();
  // The caller's "lan-ready" makes the called one drop the line, after the sockets have met but
  // before either side has its proof.
  called.onLanMessage = (kind) => {
    if (kind === "lan-ready") called.cut();
    return kind === "lan-endpoints";
  };
  const [cloud] = linkOverCloud(called, caller);
  await until(() => caller.mesh.links.lanRetryAt.size === 1 && called.mesh.links.lanRetryAt.size === 1);
  expect([cloud.isOpen, called.transports, caller.transports]).toEqual([true, ["cloud"], ["cloud"]]);
});

test("a link on which nobody answers is given up after 12 seconds", async () => {
  // setImmediate stays real, so until and the sockets go on while the timeout waits for the test.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const [called, caller] = await startPair();
  // The called one never sees "lan-ready" and so never acknowledges it; the only acknowledgements
  // are those the test sends below.
  called.onLanMessage = (kind) => kind === "lan-endpoints";
  const answers: string[] = [];
  caller.onLanMessage = (kind) => {
    if (kind === "lan-ready-ack") answers.push(kind);
    return kind !== "lan-ready";
  };
  const [cloud] = linkOverCloud(called, caller);
  await until(() => caller.lanPeer?.opened && called.lanPeer?.opened);
  const { route, lanPeer } = called;
  const answer = {
    protocol: MESH,
    kind: "lan-ready-ack",
    sessionId: called.sessionId,
    enrollmentId: route.localEnrollmentId,
    recipientEnrollmentId: route.remoteEnrollmentId,
  };
  // One for another attempt, and one that says nothing about the local network.
  await lanPeer!.connection!.send({ ...answer, id: "another" });
  // This one names the right attempt but comes over the cloud, so it proves nothing about the LAN
  // line.
  await cloud.send({ ...answer, id: caller.lanPeer!.admissionId });
  // Both must have arrived before time moves on, or the test would not show that they were
  // ignored.
  await until(() => answers.length === 2);
  const close = vi.spyOn(caller.lanPeer!.socket, "close");
  // 11,999 ms leave both links in place, and one more makes the 12 seconds full.
  vi.advanceTimersByTime(11_999);
  expect(caller.transports).toEqual(["cloud", "lan"]);
  vi.advanceTimersByTime(1);
  expect(close).toHaveBeenCalledWith(4408, "Secure LAN admission timed out");
  expect([cloud.isOpen, caller.transports, caller.lanPeer]).toEqual([true, ["cloud"], undefined]);
});

test("who has lost a link that the other end believes in calls again, and takes its place", async () => {
  const [called, caller] = await startPair();
  linkOverCloud(called, caller);
  await until(() => areInLan(called, caller));
  const former = called.lanPeer!;
  const close = vi.spyOn(former.socket, "close");
  // Clearing the map makes the caller forget its link without closing the socket, so the called
  // one still believes in it.
  const callAgain = () => {
    caller.mesh.links.lanPeers.clear();
    openLanPeer(caller.mesh, caller.mesh.journal.profiles[0]!);
  };
  callAgain();
  // The new call waits beside the old link, which stays in use until the new one has proved
  // itself.
  await until(() => called.mesh.links.lanReplacements.size === 1);
  expect(called.lanPeer).toBe(former);
  // One at a time may prove itself.
  const { lanPeer } = caller;
  callAgain();
  await until(() => called.refused === 1);
  // The refused call took the place of the second one in the caller's map, so the second is put
  // back to finish its proof.
  caller.mesh.links.lanPeers.set(caller.sessionId, lanPeer!);

  await until(() => called.lanPeer !== former && called.lanPeer?.remoteReady);
  expect(close).toHaveBeenCalledWith(1000, "Secure LAN route replaced");
  await until(() => called.transports.length === 1);
  // A replacement is no failure, so neither a waiting entry nor a retry time is left over.
  expect([called.mesh.links.lanReplacements.size, called.mesh.links.lanRetryAt.size]).toEqual([0, 0]);
});
