/*
 * Follows how a member that took no part in a merge hears of the newcomer and gets a route to it,
 * with a real relay keeping the mailboxes. createMerge sets up two members who know each other and
 * a merge with a third that is stored but not yet committed; the tests then commit it or let it
 * drop. An introduction waits in the journal's outbox until ticks carry it to a mailbox or a link
 * has made that needless. Trouble is brought about by replacing fetch, by stopping and starting a
 * member, or by breaking the link.
 */
import { randomBytes } from "node:crypto";
import { type CloudRelay, createCloudRelay } from "@vantorel/cloud-relay";
import { afterAll, beforeAll, expect, test } from "vitest";
import { removeGroupControlMember } from "../../../src/group/control/changes.js";
import { activeMembers } from "../../../src/group/control/replica.js";
import { prepareGroupSyncMerge } from "../../../src/group/index.js";
import {
  createGroupMeshDeliveries,
  createMergeDeliveries,
} from "../../../src/mesh/deliveries/createDeliveries.js";
import { introducedControl } from "../../../src/mesh/deliveries/introducedControl.js";
import { createIntroduction, sealIntroduction } from "../../../src/mesh/deliveries/introductions.js";
import { save } from "../../../src/mesh/journal/saveJournal.js";
import {
  endpointControlSendProfile,
  sealEndpointControl,
} from "../../../src/mesh/mailbox/endpointControl.js";
import { publishGroupMailbox } from "../../../src/mesh/mailbox/mailboxRequests.js";
import { commitMerge, storePending } from "../../../src/mesh/pairing/commitMerge.js";
import type { PendingMerge } from "../../../src/mesh/records.js";
import { secureRelayPeerFromFingerprint } from "../../../src/v2/transport/relayAdmission.js";
import type { Computer } from "../../group/support/computers.js";
import { memberOf, profileOf, secret } from "../support/records.js";
import { createComputer, link, Member } from "./member.js";

let cloud: CloudRelay;
beforeAll(async () => {
  cloud = await createCloudRelay({
    port: 0,
    limits: { requestsPerMinute: 10_000, upgradesPerMinute: 10_000 },
  });
});
afterAll(() => cloud.close());

/** Two members with their routes, and a newcomer who is about to merge with the first one. */
async function createMerge() {
  const computers = [0, 1, 2].map(createComputer) as [Computer, Computer, Computer];
  const [first, second, newcomer] = computers;
  first.pair(second, 2000);
  const source = { roomCode: "123456", relayUrl: cloud.url, randomBytes };
  const deliveries = createGroupMeshDeliveries(first.state, source);
  // Each member gets just the routes addressed to it: with two members, one route each.
  const [home, away] = [first, second].map(
    (computer) =>
      new Member(computer, cloud.url, {
        profiles: deliveries
          .filter(({ recipient }) => recipient === computer.deviceId)
          .map(({ route }) => route),
      }),
  ) as [Member, Member];
  // The two groups before the merge. The proposal and the added deliveries are both made from
  // these same states.
  const [ours, theirs] = [first.state, newcomer.state];
  const proposal = prepareGroupSyncMerge(
    ours,
    theirs,
    { localMember: first.member, remoteMember: newcomer.member },
    3000,
  );
  const remote = memberOf(theirs);
  const merge: PendingMerge = {
    id: "merge",
    role: "host",
    phase: "prepared",
    remote,
    profile: profileOf(memberOf(ours), remote),
    proposal,
    deliveries: createMergeDeliveries(ours, theirs, proposal, source),
  };
  // Leaves the merge as pending in the first member's journal, so that a test decides when, or
  // whether, it is committed.
  await storePending(home.mesh, merge);
  const stop = () => {
    for (const member of [home, away]) member.stop();
  };
  return { home, away, merge, remote, stop };
}

const outboxOf = ({ journal }: Member) => journal.mailboxOutbox ?? [];
/**
 * Counts the attempts to write to a mailbox, including those that are turned down.
 */
const putsOf = ({ requests }: Member) => requests.filter((method) => method === "PUT").length;
const groupSize = ({ disk }: Member) => activeMembers(disk.state.control).length;

const createFourComputers = () =>
  [0, 1, 2, 3].map(createComputer) as [Computer, Computer, Computer, Computer];

test("a merge doesn't wait for the cloud, and a member that is away hears of it all the same", async () => {
  const { home, away, merge, remote, stop } = await createMerge();
  const online = home.fetch;
  home.fetch = () => Promise.reject(new Error("There is no internet."));
  await commitMerge(home.mesh, merge);
  // The merge counts at once, with three in the group, though nothing could be sent; the
  // introduction waits in the outbox.
  expect([groupSize(home), outboxOf(home).length]).toEqual([3, 1]);

  // The program dies, and the cloud wants to be asked later.
  home.stop();
  // What is sent from here on can come only from the stored journal.
  home.start();
  home.requests = [];
  // Status 429 with 120 for any header, so Retry-After asks for two minutes of quiet.
  home.fetch = async () => ({ status: 429, headers: { get: () => "120" }, body: null });
  for (let ticks = 0; ticks < 8; ticks++) await home.tick();
  // One attempt in eight ticks: the other ticks keep to the wait that the relay asked for.
  expect(putsOf(home)).toBe(1);
  home.fetch = online;
  for (let ticks = 0; ticks < 8; ticks++) await home.tick();
  // The count goes on from before: the refused attempt and one that succeeds, after which the
  // entry leaves the outbox.
  expect([putsOf(home), outboxOf(home).length]).toEqual([2, 0]);

  await away.tick();
  const [introduction] = away.journal.introductions!;
  expect(activeMembers(introducedControl(away.node.shared.control, introduction!)!)).toContainEqual(
    expect.objectContaining({ deviceId: remote.deviceId }),
  );
  // Knowing of the newcomer isn't enough for a route; there is still just the one to the first
  // member.
  expect(away.journal.profiles).toHaveLength(1);
  // The newcomer shows the group as it is now; the program dies before anything else is stored.
  away.mesh.isClosed = true;
  // The group change is stored while the mesh counts as closed, so the route isn't made in the
  // same go. After the restart it has to come from the stored introduction.
  await away.node.commitPairing(merge.proposal, remote);
  away.stop();
  away.start();
  await away.tick();
  await expect.poll(() => away.journal.profiles).toHaveLength(2);
  // The route must be one of those made for the merge, since the newcomer holds the matching other
  // end.
  expect(merge.deliveries.map(({ route }) => route)).toContainEqual(
    away.journal.profiles.find(({ profile }) => profile.remoteDeviceId === remote.deviceId),
  );
  // The record is still in the mailbox.
  await away.tick(60_000);
  // The introduction has been used up, and reading the same record again must not bring it back.
  expect(away.journal.introductions).toEqual([]);
  stop();
});

test("who hears of newcomers over a link finds them, even if it breaks at once and nobody else knows a way", async () => {
  const { home, away, merge, remote, stop } = await createMerge();
  const connected = link(home, away);
  // Not awaited yet, because the link is to break while the commit is still running.
  const committed = commitMerge(home.mesh, merge);
  // Awaiting null gives up only one microtask, so the link is cut as soon as the group reaches
  // three, before slower steps can follow.
  while (groupSize(away) < 3) await null;
  connected.close();
  await committed;
  await expect.poll(() => away.journal.profiles).toHaveLength(2);
  expect(merge.deliveries.map(({ route }) => route)).toContainEqual(
    away.journal.profiles.find(({ profile }) => profile.remoteDeviceId === remote.deviceId),
  );
  stop();
});

test("nobody is told of a merge that came to nothing", async () => {
  const { home, merge, stop } = await createMerge();
  // Queues the introduction without committing the merge.
  await home.mesh.calls.publishIntroductions(merge);
  await home.tick();
  // Still held back after a tick, as the merge is only pending.
  expect(outboxOf(home)).toHaveLength(1);
  // Drops the pending merge without a commit. The next tick must then throw the entry away and not
  // send it.
  await save(home.mesh, (journal) => ({ ...journal, pendingMerges: [] }));
  await home.tick();
  expect([putsOf(home), outboxOf(home).length]).toEqual([0, 0]);
  stop();
});

test("lists that are full of earlier merges keep nobody out", async () => {
  const { home, merge, stop } = await createMerge();
  const { publishIntroductions } = home.mesh.calls;
  await publishIntroductions(merge);
  // A real entry to copy from, whose key also shows later whether the new introduction got in.
  const [entry] = outboxOf(home);
  const ids = Array.from({ length: 4096 }, (_, index) => `earlier-${index}`);
  // Replaces the outbox with 16 copies under other keys, so the real entry is gone from it until
  // the commit adds it again, and fills both id lists with 4096 earlier ids.
  await save(home.mesh, (journal) => ({
    ...journal,
    mailboxOutbox: Array.from({ length: 16 }, (_, index) => ({ ...entry!, key: `earlier-${index}` })),
    publishedIntroductions: ids,
    receivedDeliveryIds: ids,
  }));
  await commitMerge(home.mesh, merge);
  expect(outboxOf(home).map(({ key }) => key)).toContain(entry!.key);
  expect(home.journal.profiles).toHaveLength(2);
  await expect.poll(() => outboxOf(home)).toEqual([]);
  // The new id has to find room among the earlier ones, or the journal would forget that this
  // introduction went out.
  expect(home.journal.publishedIntroductions).toContain(entry!.key);
  expect(home.errors).toEqual([]);
  stop();
});

test.each([
  ["who is linked takes the routes from the link, not from a mailbox", true, 0],
  ["who goes before it has them finds them in its mailbox", false, 1],
])("%s", async (_, staysLinked, puts) => {
  const { home, away, merge, stop } = await createMerge();
  const connected = link(home, away);
  connected.isWorking = staysLinked;
  await commitMerge(home.mesh, merge);
  await home.tick();
  // As long as the link is up nothing goes to the mailbox, but the entry stays until it is settled
  // which way the routes go.
  expect([putsOf(home), outboxOf(home).length]).toEqual([0, 1]);
  if (!staysLinked) connected.close();
  await expect
    .poll(async () => {
      // Both must tick, as the entry may leave the outbox only after the other member has done its
      // part.
      await Promise.all([home.tick(), away.tick()]);
      return outboxOf(home);
    })
    .toEqual([]);
  // No write if the link did the work, exactly one if it broke first.
  expect(putsOf(home)).toBe(puts);
  stop();
});

test("a former member brings nobody in by the keys of others that it has carried", async () => {
  const [home, away, former, stranger] = createFourComputers();
  home.pair(away, 2000);
  home.pair(former, 3000);
  // Brings the second computer up to date, so that it knows the former member before the removal
  // below.
  away.receive(home);
  const source = { roomCode: "123456", relayUrl: cloud.url, randomBytes };
  const deliveries = createGroupMeshDeliveries(former.state, source);
  // Finds the route as the local computer holds it; with the arguments exchanged it gives the
  // other end of the same pair.
  const routeBetween = (local: Computer, remote: Computer) =>
    deliveries.find(
      ({ route: { profile } }) =>
        profile.localDeviceId === local.deviceId && profile.remoteDeviceId === remote.deviceId,
    )!.route;
  // It makes a merge of the group as it knew it, and speaks for somebody who is still a member.
  const proposal = prepareGroupSyncMerge(
    former.state,
    stranger.state,
    { localMember: home.member, remoteMember: stranger.member },
    4000,
  );
  // The route between two others, which the former member knows because it made the deliveries for
  // the whole group.
  const stolen = routeBetween(home, away);
  const { sessionId } = stolen.profile;
  const ownKey = secret();
  const merge = {
    proposal,
    deliveries: createMergeDeliveries(former.state, stranger.state, proposal, source),
  };
  const introduction = createIntroduction(merge, stolen)!;
  // Sealed without endpoint keys, so it rests on the route's shared key alone.
  const record = sealIntroduction(introduction, stolen, undefined, randomBytes);
  const mailbox = secureRelayPeerFromFingerprint(away.fingerprintBase64);
  // Builds the receiving member, with or without the former member in its group. In both cases it
  // has an endpoint key of its own for the first member.
  const member = (isRemoved: boolean) => {
    const { control } = away.state;
    const remaining = isRemoved
      ? removeGroupControlMember(control, home.member, former.member, "removal")
      : control;
    away.state = { ...away.state, control: remaining };
    return new Member(away, cloud.url, {
      profiles: [routeBetween(away, home)],
      endpointMailboxes: [{ sessionId, local: away.member, remote: home.member, receiveKey: ownKey }],
    });
  };
  // The order matters: the second call takes the former member out of the state that both calls
  // share.
  const members = [member(false), member(true)];
  await publishGroupMailbox(stolen.profile, mailbox, record, members[0]!.mesh.mailboxClient);
  for (const one of members) await one.tick();
  // While it is a member it may bring in whom it likes.
  expect(members.map(({ journal }) => journal.introductions?.length ?? 0)).toEqual([1, 0]);

  // The other end itself has a key that nobody else has seen.
  const ends = { sessionId, local: home.member, remote: away.member, receiveKey: secret(), sendKey: ownKey };
  // Now sealed with the endpoint key on which the receiver listens for the first member. The
  // member that turned down the earlier record must accept this one, even after the removal.
  const own = sealIntroduction(introduction, stolen, ends, randomBytes);
  await publishGroupMailbox(stolen.profile, mailbox, own, members[0]!.mesh.mailboxClient);
  await expect
    .poll(async () => {
      await members[1]!.tick();
      return members[1]!.journal.introductions?.length;
    })
    .toBe(1);
  for (const one of members) one.stop();
});

test("a notice from a mailbox is offered until it is taken in", async () => {
  const { home, away, stop } = await createMerge();
  const [{ profile }] = home.journal.profiles as [(typeof home.journal.profiles)[0]];
  // Relies on the order of the members: the first must be the owner of the route taken above, or
  // the two ends below would be exchanged.
  const [local, remote] = activeMembers(home.node.shared.control);
  const { sessionId } = profile;
  const [receiveKey, sendKey] = [secret(), secret()];
  // The mirror image of the sender's end: local and remote change places, and what one side sends
  // with is what the other receives with.
  const theirs = { sessionId, local: remote!, remote: local!, receiveKey: sendKey, sendKey: receiveKey };
  await save(away.mesh, (journal) => ({ ...journal, endpointMailboxes: [theirs] }));
  const ours = { sessionId, local: local!, remote: remote!, receiveKey, sendKey };
  await publishGroupMailbox(
    endpointControlSendProfile(profile, ours),
    secureRelayPeerFromFingerprint(remote!.fingerprintBase64),
    sealEndpointControl({ kind: "control" }, ours, randomBytes),
    home.mesh.mailboxClient,
  );
  // Kept so that the working handler can be put back after one failed delivery.
  const take = away.receiveNotice;
  away.receiveNotice = () => {
    throw new Error("The disk is full.");
  };
  await away.tick();
  away.receiveNotice = take;
  // The first tick read the notice and failed to hand it over. It must not count as received then,
  // or this tick would find nothing.
  await away.tick();
  expect(away.notices[0]).toEqual({ kind: "control" });
  stop();
});

test("merges that build on each other are understood in any order, and only together", () => {
  const [first, second, third, fourth] = createFourComputers();
  first.pair(second, 2000);
  // The second computer's view from before the later pairings, when the group had two members.
  const { control } = second.state;
  const sender = control.members.find(({ deviceId }) => deviceId === first.deviceId)!;
  first.pair(third, 3000);
  first.pair(fourth, 4000);
  // Leaves the merges that this view doesn't contain yet: one for the third and one for the fourth
  // computer.
  const merges = first.state.merges.filter(({ receiptId }) => !control.committedMergeIds.includes(receiptId));
  expect(merges).toHaveLength(2);
  for (const order of [merges, merges.toReversed()])
    expect(activeMembers(introducedControl(control, { sender, merges: order })!)).toHaveLength(4);
  // The later merge starts from a group of three. Alone it gives null, because the merge that
  // brought in the third member is lacking.
  const last = merges.filter(({ sources }) => sources.some((source) => activeMembers(source).length === 3));
  expect(introducedControl(control, { sender, merges: last })).toBeNull();
  // The same device under another enrollment isn't the member that the group knows, so even the
  // full set of merges is turned down.
  const stranger = { ...sender, enrollmentId: "another" };
  expect(introducedControl(control, { sender: stranger, merges })).toBeNull();
});
