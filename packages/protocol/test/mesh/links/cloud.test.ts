/*
 * Follows a computer's calls over the cloud relay from the first attempt to a linked, replaced or
 * ended connection. The first group of tests gives a computer no keys and fake timers, so attempts
 * fail and only their timing counts; the second runs a real relay and test devices in real time.
 * The last test feeds group states to joinIntroduced over a link in memory.
 */
import { type CloudRelay, createCloudRelay } from "@vantorel/cloud-relay";
import { startTestDevice, type TestDevice } from "@vantorel/testing/nativeCrypto";
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from "vitest";
import { activeMembers } from "../../../src/group/control/replica.js";
import {
  type GroupSyncState,
  type GroupControlMember as Member,
  prepareGroupSyncMerge,
} from "../../../src/group/index.js";
import { joinIntroduced } from "../../../src/mesh/links/cloud/introducedRoutes.js";
import { createLink } from "../support/memoryLink.js";
import { routesBetween } from "../support/records.js";
import { GroupComputer, groupOf, membersOf } from "./groupComputer.js";
import { until } from "./lan/lanComputer.js";

const computers: GroupComputer[] = [];
const create = (...values: ConstructorParameters<typeof GroupComputer>) => {
  const computer = new GroupComputer(...values);
  computers.push(computer);
  return computer;
};

// splice(0) empties the list as it hands the computers over, so none is closed again after the
// next test.
afterEach(() => {
  for (const computer of computers.splice(0)) computer.close();
  vi.useRealTimers();
});

describe("a member that can't be reached", () => {
  // The index picks the end that is tested, and 1 - index the other one. The fake timers have to
  // come first, because the computer notes the start of each call with Date.now() and the
  // reconcile below begins the first call.
  function callFrom(index: 0 | 1) {
    vi.useFakeTimers();
    const members = membersOf(2);
    const route = routesBetween(members[0]!, members[1]!)[index];
    // Without its keys a computer gets nowhere.
    const computer = create(members[index]!, groupOf(members), { journal: { profiles: [route] } });
    computer.mesh.calls.reconcile();
    return { computer, profile: route.profile, remote: members[1 - index]! };
  }

  test.each([
    ["asks", 0, [200, 1200, 2200, 4200, 8200, 16_200, 30_200, 30_200]],
    ["answers", 1, [0, 1000, 2000, 4000, 8000, 16_000, 30_000, 30_000]],
  ] as const)("is called less and less often by the end that %s", async (_role, index, delays) => {
    const { computer } = callFrom(index);
    await vi.advanceTimersByTimeAsync(100_000);
    const { calls } = computer;
    // slice(1, 9) moves the positions by one, so calls[call] is the call before time. Nine calls
    // give eight gaps, which for the asking end add up to 92,600 ms and so fit into the 100
    // seconds.
    expect(calls.slice(1, 9).map((time, call) => time - calls[call]!)).toEqual(delays);
  });

  test("is called at once when it shows up at the relay, but not each time that this is said", async () => {
    const { computer, profile, remote } = callFrom(0);
    await vi.advanceTimersByTimeAsync(100_000);
    const count = () => computer.calls.length;
    const before = count();
    // The same member at another relay address doesn't bring the call forward.
    computer.wake({ ...profile, relayUrl: "wss://other.example/v2/connect" });
    expect(count()).toBe(before);
    computer.wake(profile);
    expect(count()).toBe(before + 1);
    await vi.advanceTimersByTimeAsync(0);
    computer.wake(profile);
    expect(count()).toBe(before + 1);
    computer.redial(remote);
    expect(count()).toBe(before + 2);
    await vi.advanceTimersByTimeAsync(0);
    // The computer's own clock doesn't follow the fake timers, so the 100 seconds above never
    // moved it. Once it is put forward by 30 seconds, word from the relay starts a call again.
    computer.now += 30_000;
    computer.wake(profile);
    expect(count()).toBe(before + 3);
  });

  test("isn't called over the relay while it is linked in the local network", async () => {
    const { computer, profile } = callFrom(0);
    const { lanPeers } = computer.mesh.links;
    // An opened peer is put straight into the map, so no local connection has to be made. The
    // single call counted below is the one that callFrom began.
    lanPeers.set(profile.sessionId, { opened: true, socket: { close() {} } } as never);
    await vi.advanceTimersByTimeAsync(100_000);
    computer.mesh.calls.reconcile();
    await vi.advanceTimersByTimeAsync(100_000);
    expect(computer.calls).toHaveLength(1);
    lanPeers.clear();
    computer.mesh.calls.reconcile();
    expect(computer.calls).toHaveLength(2);
  });

  test("is not called any more once it has left the group", async () => {
    const { computer, remote } = callFrom(0);
    await vi.advanceTimersByTimeAsync(100_000);
    await computer.node.remove(remote.deviceId);
    const { length } = computer.calls;
    await vi.advanceTimersByTimeAsync(100_000);
    // No timer may be left either, since one that still waits could start a further call.
    expect([computer.calls.length, vi.getTimerCount()]).toEqual([length, 0]);
  });
});

describe("over the cloud relay", () => {
  let cloud: CloudRelay;
  let devices: TestDevice[];

  beforeAll(async () => {
    cloud = await createCloudRelay({ port: 0, limits: { upgradesPerMinute: 10_000 } });
    devices = await Promise.all([0, 1, 2].map(() => startTestDevice()));
  });

  afterAll(async () => {
    for (const device of devices) device.close();
    await cloud.close();
  });

  test("two members are linked, and again after the line broke, until one is removed", async () => {
    const members = membersOf(2, devices);
    const routes = routesBetween(members[0]!, members[1]!, cloud.url);
    const [left, right] = members.map((member, index) =>
      create(member, groupOf(members), { device: devices[index]!, journal: { profiles: [routes[index]!] } }),
    ) as [GroupComputer, GroupComputer];
    for (const { mesh } of [left, right]) mesh.calls.reconcile();
    const areLinked = () => left.connections.length === 1 && right.connections.length === 1;
    await until(areLinked);
    const [first] = left.connections;
    first!.close();
    // Right after close both sides may still list the old link, so the wait also asks for a
    // different object.
    await until(() => areLinked() && left.connections[0] !== first);
    await left.node.remove(members[1]!.deviceId);
    await until(() => left.connections.length === 0 && right.connections.length === 0);
    // The link has lasted long enough to tell.
    expect(activeMembers(right.node.shared.control)).toHaveLength(1);
    expect([...left.errors, ...right.errors]).toEqual([]);
  });

  test("whoever was away calls a newcomer it was told of, and takes the larger group over from him", async () => {
    const { away, newcomer, former, proposal, routes, introduction } = introduce(cloud.url, devices);
    // The one who was away is given the group of two and the introduction, but no profiles. That
    // the route is found among his profiles once the link stands shows that it was taken over from
    // the introduction.
    const left = create(away, former, { device: devices[0]!, journal: { introductions: [introduction] } });
    const right = create(newcomer, proposal, { device: devices[2]!, journal: { profiles: [routes[1]] } });
    for (const { mesh } of [left, right]) mesh.calls.reconcile();
    await until(() => left.connections.length === 1);
    expect(activeMembers(left.node.shared.control)).toHaveLength(3);
    expect(left.mesh.journal.profiles).toEqual([routes[0]]);
    expect([...left.errors, ...right.errors]).toEqual([]);
  });
});

/** A group becomes one with a newcomer's while one of its members is away. */
function introduce(relayUrl?: string, devices: readonly TestDevice[] = []) {
  const [away, sender, newcomer] = membersOf(3, devices) as [Member, Member, Member];
  const former = groupOf([away, sender]);
  // The sender merges the newcomer's own group into the former one. The absent member still holds
  // former, so this merge is what he has missed.
  const proposal = prepareGroupSyncMerge(former, groupOf([newcomer], 3), {
    localMember: sender,
    remoteMember: newcomer,
  });
  const routes = routesBetween(away, newcomer, relayUrl);
  const id = `${routes[0].profile.sessionId}:${away.deviceId}`;
  const deliveries = [{ id, recipient: away.deviceId, route: routes[0] }];
  const introduction = { version: 1, sender, recipient: away, merges: proposal.merges, deliveries } as const;
  return { away, newcomer, former, proposal, routes, introduction };
}

test("a newcomer is taken in once his group shows what was told of it, and refused when that can't be", async () => {
  const { away, newcomer, former, proposal, routes, introduction } = introduce();
  const computer = create(away, former);
  const join = () => {
    const [link] = createLink(routes);
    const joined = vi.fn();
    joinIntroduced(computer.mesh, link, introduction, joined);
    const show = (state: GroupSyncState) =>
      link.receive({ protocol: "vantorel.group.v1", kind: "state", id: "shown", state });
    return { link, joined, show };
  };
  const first = join();
  // The newcomer's group before the merge has only himself in it, so it doesn't bear out the
  // introduction and the membership stays at two.
  first.show(groupOf([newcomer], 3));
  expect(activeMembers(computer.node.shared.control)).toHaveLength(2);
  first.show(proposal);
  await until(() => first.joined.mock.calls.length === 1);
  expect(activeMembers(computer.node.shared.control)).toHaveLength(3);

  await computer.node.remove(newcomer.deviceId);
  const second = join();
  // The same proposal comes again, but the newcomer has been removed in the meantime. The link is
  // closed, joined isn't called and one error is reported.
  second.show(proposal);
  await until(() => !second.link.isOpen);
  expect([second.joined.mock.calls.length, computer.errors.length]).toEqual([0, 1]);
});
