/*
 * Tests when a member counts as ready, and how links are checked after a change of network or a
 * sleep. All links are in memory: a test either joins the two computers or plays the far end
 * itself through linkTo. Timeouts run on faked timers, so a limit of 1.5 seconds is tested to the
 * millisecond.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { admit } from "../../../src/mesh/links/connections/admit.js";
import { isDeviceReady } from "../../../src/mesh/links/isDeviceReady.js";
import { networkChanged } from "../../../src/mesh/links/networkChanged.js";
import { watchNetwork } from "../../../src/mesh/links/watchNetwork.js";
import { MESH } from "../../../src/mesh/protocol.js";
import type { VantorelNativeCrypto } from "../../../src/v2/crypto/nativeCryptoTypes.js";
import { fingerprint } from "../../group/support/computers.js";
import { MemoryLink } from "../support/memoryLink.js";
import { createPair, type LanComputer, linkOverCloud } from "./lan/lanComputer.js";

/**
 * The status never settles, so whatever waits for the native side stays waiting and takes no part
 * in these tests.
 */
const devices = [1, 2].map((index) => ({
  native: { status: () => new Promise(() => {}) } as unknown as VantorelNativeCrypto,
  fingerprintBase64: fingerprint(index),
}));

let pair: [LanComputer, LanComputer];

beforeEach(async () => {
  // Neither computer gets a server, so no LAN address is offered and no real socket is needed.
  pair = await createPair(devices, [false, false]);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
});
afterEach(() => {
  vi.useRealTimers();
  for (const computer of pair) computer.close();
});

/** A link whose other end the test plays. */
function linkTo({ mesh, route }: LanComputer): MemoryLink {
  // Each call admits one more link for the same route, so a computer can have several to one
  // member at once.
  const link = new MemoryLink(route.profile);
  admit(mesh, link);
  return link;
}

test("a member is ready when it says so, and this computer when its program does", async () => {
  const [asking, asked] = pair;
  expect(await isDeviceReady(asking.mesh, asked.id)).toBe(false);
  linkOverCloud(asking, asked);
  expect(await isDeviceReady(asking.mesh, asked.id)).toBe(true);
  // The options are replaced by a copy in which the program is inactive. The asked computer then
  // says no to others and about itself, while the asking one still says yes about itself.
  Object.assign(asked.mesh, { options: { ...asked.mesh.options, isApplicationActive: () => false } });
  expect(await isDeviceReady(asking.mesh, asked.id)).toBe(false);
  expect([await isDeviceReady(asked.mesh, asked.id), await isDeviceReady(asking.mesh, asking.id)]).toEqual([
    false,
    true,
  ]);
  expect(await isDeviceReady(asking.mesh, "stranger")).toBe(false);
  // A question that has been answered must leave no timeout running.
  expect(vi.getTimerCount()).toBe(0);
});

test("the first answer to the question counts; none in 1.5 seconds is a no", async () => {
  const [asking, { id }] = pair;
  // Both links lead to the same member, so an answer on either one can settle the question.
  const links = [linkTo(asking), linkTo(asking)];
  // The question is sent before isDeviceReady returns its promise, so its id can be read from the
  // link right away.
  const ask = () => {
    const answer = isDeviceReady(asking.mesh, id);
    const { requestId } = links[0]!.sent.at(-1) as { requestId: string };
    return { answer, result: { protocol: MESH, kind: "ready-result", requestId, ready: true } };
  };
  const first = ask();
  // Each of these would say yes if it counted: a foreign id, a value that is not a boolean,
  // another protocol. The no that follows on the second link wins, which shows that they were
  // passed over; the yes after it is too late.
  for (const wrong of [{ requestId: "another" }, { ready: 1 }, { protocol: "other" }])
    links[0]!.receive({ ...first.result, ...wrong });
  links[1]!.receive({ ...first.result, ready: false });
  links[0]!.receive(first.result);
  expect(await first.answer).toBe(false);

  const second = ask();
  vi.advanceTimersByTime(1500);
  links[0]!.receive(second.result);
  expect(await second.answer).toBe(false);

  const third = ask();
  links[0]!.receive(third.result);
  // The yes is already in, but only the asking computer itself stays in the member list before the
  // answer is read. Membership therefore has to be checked again after the wait.
  asking.state = {
    ...asking.state,
    control: { ...asking.state.control, members: asking.state.control.members.slice(0, 1) },
  };
  expect(await third.answer, "it was removed meanwhile").toBe(false);
});

test("in another network, links that don't answer within 1.5 seconds are given up and replaced", () => {
  const [computer] = pair;
  const { mesh, sessionId } = computer;
  const [alive, silent] = [linkTo(computer), linkTo(computer)];
  const { stop } = mesh.links.connections.get(silent)!;
  const close = vi.fn();
  // Stands in for the call that carries the silent link: its socket is open and its stop is the
  // one of that connection, so giving up the link must also remove this entry.
  mesh.links.peers.set(sessionId, { socket: { readyState: 1, close }, stop, retryNow() {} } as never);
  mesh.links.lanRetryAt.set(sessionId, 1);
  networkChanged(mesh);
  // The old retry time is dropped and a reconcile asked for at once, while the open call stays
  // until its link has failed the check.
  expect([computer.reconciles, mesh.links.lanRetryAt.size, mesh.links.peers.size]).toEqual([1, 0, 1]);
  vi.advanceTimersByTime(1000);
  alive.receive({ protocol: MESH, kind: "pong" });
  // 1000 + 499 ms is still within the limit; the next millisecond ends the link that sent no pong.
  vi.advanceTimersByTime(499);
  expect(silent.isOpen).toBe(true);
  vi.advanceTimersByTime(1);
  expect([alive.isOpen, silent.isOpen]).toEqual([true, false]);
  // The member is called at once, though a dead line takes long to close.
  expect([computer.reconciles, mesh.links.peers.size]).toEqual([2, 0]);
});

test("in another network, calls that haven't come through begin anew", () => {
  const { mesh, sessionId } = pair[0];
  const { peers, lanPeers } = mesh.links;
  const close = vi.fn();
  const retried = vi.fn();
  // One call is closed and waits for its retry, the other is still connecting. Both are closed and
  // forgotten, and their timers must be cleared as well, or retried would run after 5 seconds.
  const waiting = { socket: { readyState: 3, close }, retry: setTimeout(retried, 5000), retryNow: retried };
  peers.set(sessionId, waiting as never);
  lanPeers.set(sessionId, { socket: { readyState: 0, close }, timeout: setTimeout(retried, 5000) } as never);
  networkChanged(mesh);
  vi.advanceTimersByTime(5000);
  expect([peers.size, lanPeers.size, close.mock.calls.length, retried.mock.calls]).toEqual([0, 0, 2, []]);
});

test("links are checked within seconds when this computer leaves its network, and when it wakes up", () => {
  // The watch looks at the network at intervals, so setInterval has to be faked here too.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval"] });
  const { mesh } = pair[0];
  let network = "192.168.0.7";
  let now = 0;
  let failure: Error | undefined;
  const findNetwork = () => {
    if (failure) throw failure;
    return network;
  };
  const options = { ...mesh.options, findNetwork, now: () => now };
  // The options change on the mesh itself, so the watch and linkTo share it. The copy lacks the
  // getters of the class, but linkTo needs only mesh and route.
  const computer = { ...pair[0], mesh: Object.assign(mesh, { options }) } as LanComputer;
  // The clock moves by the given time but the timers by 2 seconds only. An hour on the clock
  // within 2 seconds of timers looks like a sleep.
  const pass = (ms: number) => {
    now += ms;
    vi.advanceTimersByTime(2000);
  };
  const stop = watchNetwork(mesh);
  // The 2 seconds after the change are longer than the 1.5 that a link has to answer, so a link
  // that was checked is closed by then.
  const isGivenUp = (change: () => void) => {
    const silent = linkTo(computer);
    change();
    pass(2000);
    return !silent.isOpen;
  };
  expect(isGivenUp(() => pass(2000))).toBe(false);
  // A failed lookup says nothing about the network, so it must not count as a change.
  failure = new Error("EMFILE");
  expect(isGivenUp(() => pass(2000))).toBe(false);
  failure = undefined;
  expect(
    isGivenUp(() => {
      // With only the loopback address left, the computer has left its network.
      network = "127.0.0.1";
      pass(2000);
    }),
  ).toBe(true);
  expect(isGivenUp(() => pass(3_600_000))).toBe(true);
  stop();
  expect(isGivenUp(() => pass(3_600_000))).toBe(false);
});
