/*
 * Checks how routes spread between members until both ends of each pair agree. `createGroup` makes
 * members that know of each other but have no routes, `link` decides who can talk to whom, and
 * repeated ticks drive the exchange. Because a tick doesn't wait for all the work it starts, the
 * outcomes are polled for, with another tick in each attempt. Deliveries are also put in directly
 * with `introduce`, where a test needs a journal that ticks alone wouldn't produce.
 */
import { randomBytes } from "node:crypto";
import { expect, test, vi } from "vitest";
import type { GroupControlMember } from "../../../src/group/index.js";
import { flushDeliveries } from "../../../src/mesh/deliveries/announceRoutes.js";
import { ensureCompleteMesh } from "../../../src/mesh/deliveries/completeMesh.js";
import { introduce } from "../../../src/mesh/deliveries/receiveRoutes.js";
import type { Computer } from "../../group/support/computers.js";
import { deliveryOf, profileOf, routeOf } from "../support/records.js";
import { createComputer, link, Member } from "./member.js";

/** So many computers that are one group, without any route. */
function createGroup(count: number): Member[] {
  // The first computer pairs with the others one after another, so the earlier ones can't know of
  // those that came later. The second loop brings them all up to date, and only then are the
  // members made, since a member starts from the state its computer has at that moment.
  const computers = Array.from({ length: count }, (_, index) => createComputer(index));
  const [first, ...others] = computers as [Computer, ...Computer[]];
  for (const [index, other] of others.entries()) first.pair(other, 2000 + index);
  for (const other of others) other.receive(first);
  return computers.map((computer) => new Member(computer));
}

test("members that all make the missing routes at once agree on one for each pair, and then leave everything alone", async () => {
  const group = createGroup(4);
  const [first, second, third, fourth] = group as [Member, Member, Member, Member];
  // The first and the last one have to hear of each other through the others.
  const links = [link(first, second), link(second, third), link(third, fourth)];
  await Promise.all(group.map((member) => member.tick()));
  // Lists both directions, so four members give twelve entries, each with the session known at one
  // end and the session known at the other.
  const sessions = () =>
    group.flatMap((member) =>
      group
        .filter((other) => other !== member)
        .map((other) => [member.routeTo(other)?.profile.sessionId, other.routeTo(member)?.profile.sessionId]),
    );
  await expect
    .poll(async () => {
      await Promise.all(group.map((member) => member.tick()));
      // Comparing `there` with undefined is enough: if both are equal, `back` exists as well.
      // Without that check, two missing routes would count as agreement.
      return sessions().every(([there, back]) => there !== undefined && there === back);
    })
    .toBe(true);
  // The chain is taken down before all pairs are linked, three plus two plus one, so that no pair
  // has two connections at once.
  for (const { close } of links) close();

  // They reach each other on these routes, and nobody carries any more.
  for (const [index, member] of group.entries())
    for (const other of group.slice(index + 1)) link(member, other);
  await expect
    .poll(async () => {
      await Promise.all(group.map((member) => member.tick()));
      return group.flatMap(({ journal }) => journal.deliveries);
    })
    .toEqual([]);

  // Five minutes go by.
  const before = group.map(({ writes }) => writes);
  // The rounds before this may have made requests, so the lists start afresh, while the writes are
  // compared with the reading just taken.
  for (const member of group) member.requests = [];
  // Twenty ticks of 15,000 ms make 300,000 ms, the five minutes meant above.
  for (let ticks = 0; ticks < 20; ticks++) await Promise.all(group.map((member) => member.tick()));
  expect(group.map(({ writes }) => writes)).toEqual(before);
  expect(group.flatMap(({ requests }) => requests)).toEqual([]);
  // The errors were never reset, so this covers the whole test and not only the quiet part.
  expect(group.flatMap(({ errors }) => errors)).toEqual([]);
  for (const member of group) member.stop();
});

test("who made a better route alone keeps the one that the other end knows, until that has the better one", async () => {
  const [back, newcomer] = createGroup(2) as [Member, Member];
  const sessionsOf = ({ journal }: Member) => journal.profiles.map(({ profile }) => profile.sessionId);
  const [here, there] = back.disk.state.control.members as [GroupControlMember, GroupControlMember];
  const sessionId = "z".repeat(43);
  // One end's half of a shared route: both halves carry the same session, but each has its own id
  // and is addressed to the computer that is `local` in it.
  const halfOf = (local: GroupControlMember, remote: GroupControlMember) => ({
    id: `${sessionId}:${local.deviceId}`,
    recipient: local.deviceId,
    route: { ...routeOf(local, remote), profile: profileOf(local, remote, { sessionId }) },
  });
  // Somebody else has made this one, and met only the newcomer.
  await introduce(newcomer.mesh, [halfOf(there, here)]);
  // What is made here is better.
  vi.spyOn(back.mesh.options, "randomBytes").mockImplementation((count) => randomBytes(count).fill(0, 0, 16));
  // The replaced `randomBytes` has to be in place by now, since this call makes the route. Only
  // the first sixteen bytes are zeroed; the rest stays random.
  await ensureCompleteMesh(back.mesh);
  const [better] = sessionsOf(back);
  await introduce(back.mesh, [halfOf(here, there)]);
  // Both stay for now. The newcomer knows only the session introduced to it, so dropping that one
  // here would leave the two without a common route.
  expect(sessionsOf(back)).toEqual([better, sessionId]);

  link(back, newcomer);
  await expect
    .poll(async () => {
      await Promise.all([back, newcomer].map((member) => member.tick()));
      // Settled once the newcomer has taken over the better session and both have let go of the
      // other one.
      return [back, newcomer].map(sessionsOf);
    })
    .toEqual([[better], [better]]);
  for (const member of [back, newcomer]) member.stop();
});

test("whatever waits for a member that is away is announced, and again at once when the link failed", async () => {
  const [carrier, neighbour, absent] = createGroup(3) as [Member, Member, Member];
  const [, second, third] = carrier.disk.state.control.members;
  // All are for the third member, with a route to the second. Forty-five is more than two full
  // messages hold, so the last message is a partial one.
  const waiting = Array.from({ length: 45 }, () => deliveryOf(third!, second!));
  await introduce(carrier.mesh, waiting);
  const connected = link(carrier, neighbour);
  const [connection] = carrier.mesh.links.connections.keys();
  connected.isWorking = false;
  flushDeliveries(carrier.mesh, connection!);
  // `setImmediate` comes after the pending microtasks, so the rejected sends have been dealt with
  // before the link works again.
  await new Promise(setImmediate);
  connected.isWorking = true;
  flushDeliveries(carrier.mesh, connection!);
  const announced = () => connected.messages.filter(({ kind }) => kind === "routes");
  // The clock hasn't moved since the failure, so the second flush can't have depended on a waiting
  // time. Nothing is awaited in between either: all three messages go out during the call. The
  // failed attempt left no trace in `messages`.
  expect(announced().map(({ deliveries }) => deliveries?.length)).toEqual([20, 20, 5]);
  const carried = () => neighbour.journal.deliveries.filter(({ recipient }) => recipient === third!.deviceId);
  // A lower bound, as the neighbour may carry other deliveries for the same member besides these.
  await expect.poll(() => carried().length).toBeGreaterThanOrEqual(45);

  // Who is back takes them in; those who hear of it carry them no longer, whoever brings them again.
  for (const member of [carrier, neighbour]) link(member, absent);
  await expect
    .poll(async () => {
      await Promise.all([carrier, neighbour, absent].map((member) => member.tick()));
      return [carrier, neighbour].flatMap(({ journal }) => journal.deliveries);
    })
    .toEqual([]);
  // These have the ids that were already delivered, so the neighbour must recognise them and not
  // begin to carry them again.
  await introduce(neighbour.mesh, waiting);
  expect(neighbour.journal.deliveries).toEqual([]);
  // Only the recipient differs from a delivery that is already known, so the mismatch with its
  // route is refused even though the id is an old one.
  await expect(introduce(neighbour.mesh, [{ ...waiting[0]!, recipient: "another" }])).rejects.toThrow(
    "Invalid group route introduction.",
  );
  for (const member of [carrier, neighbour, absent]) member.stop();
});
