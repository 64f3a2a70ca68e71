/*
 * Checks which control notices are still to be sent as a group changes. Each notice carries the
 * digest of the state it tells of, and `dueNotices` weighs it against the present state: a member
 * needs the notice of exactly that state, while a removed computer needs the one that told of its
 * removal. The states below are derived from one another by pairing, removing and renaming, so
 * each change gives another digest to compare with.
 */
import { expect, test } from "vitest";
import {
  activeGroupControlMembers,
  type GroupSyncState,
  prepareGroupSyncMerge,
  removeGroupControlMember,
  renameGroupControlMember,
} from "../../../src/group/index.js";
import {
  controlDigest,
  dueNotices,
  joinNotices,
  noticesForMembers,
  retireGroupMeshJournal,
} from "../../../src/mesh/journal/controlOutbox.js";
import type { ControlOutboxEntry } from "../../../src/mesh/records.js";
import { standaloneState } from "../../group/support/computers.js";
import { journalWith, memberOf, routeOf } from "../support/records.js";

/**
 * Merges two states directly, with no computers or connections involved.
 */
const pair = (left: GroupSyncState, right: GroupSyncState) =>
  prepareGroupSyncMerge(left, right, { localMember: memberOf(left), remoteMember: memberOf(right) });
const [one, two, three, four] = [1, 2, 3, 4].map((index) => standaloneState(index)) as [
  GroupSyncState,
  GroupSyncState,
  GroupSyncState,
  GroupSyncState,
];
const [local, removed, staying] = [one, two, three].map(memberOf) as [
  ReturnType<typeof memberOf>,
  ReturnType<typeof memberOf>,
  ReturnType<typeof memberOf>,
];
const group = pair(pair(one, two), three);
const without = { ...group, control: removeGroupControlMember(group.control, local, removed, "remove") };
const renamed = {
  ...without,
  control: renameGroupControlMember(without.control, local, staying, "Attic", "rename"),
};
const ways = { removed: routeOf(local, removed), staying: routeOf(local, staying) };

/**
 * The digest comes from the state passed in, so the same route can have notices of older and newer
 * states. The record is only a filler.
 */
const notice = (to: keyof typeof ways, generation: number, state: GroupSyncState): ControlOutboxEntry => ({
  route: ways[to],
  generation,
  commitDigest: controlDigest(state),
  record: { id: "0".repeat(64), data: "AAAA" },
});

test("who was removed is told so, whatever changes after that; members are told what holds now", () => {
  const first = [notice("removed", 1, without), notice("staying", 1, without)];
  // In the full group neither is due: the digest is that of another state, and the computer to be
  // removed is still a member.
  expect(dueNotices(first, group)).toEqual([]);
  expect(dueNotices(first, without)).toEqual(first);
  // Now holds the removal, the outdated notice for the staying member and the one after the
  // rename. The middle one must drop out.
  const second = [...dueNotices(first, without), notice("staying", 2, renamed)];
  expect(dueNotices(second, renamed)).toEqual([first[0], second[2]]);
  const larger = pair(renamed, four);
  expect(larger.control.groupId).toBeDefined();
  // Pairing with a fourth computer changes the state again, so the notice of the rename is
  // outdated too, while the removal still stands.
  expect(dueNotices(second, larger)).toEqual([first[0]]);
  expect(noticesForMembers(second, renamed)).toEqual([second[2]]);
});

test("an earlier notice isn't sent after the removal, and none once the computer has paired again", () => {
  // Tells of a state in which the receiver was still a member, so it says nothing of the removal
  // and is no longer due after it.
  const rename = notice("removed", 1, group);
  const removal = notice("removed", 2, without);
  expect(dueNotices([rename, removal], without)).toEqual([removal]);
  const again = standaloneState(2);
  // The same computer with a new enrollment and a later pairing time, which makes it active again
  // in spite of the earlier removal.
  const control = { ...again.control, members: [{ ...removed, enrollmentId: "pc2/2", pairedAt: 5000 }] };
  const back = pair(without, { ...again, control });
  expect(activeGroupControlMembers(back.control)).toHaveLength(3);
  expect(dueNotices([removal], back)).toEqual([]);
});

test("a computer that leaves keeps the notices that still have to go, and their keys", () => {
  const keys = { local, remote: removed, receiveKey: "A".repeat(43) };
  // A former session that no notice in the outbox uses, so its mailbox is the one that should go.
  const old = { ...ways.staying, profile: { ...ways.staying.profile, sessionId: "former" } };
  const mailboxes = [ways.removed, ways.staying, old].map(({ profile }) => ({
    ...keys,
    sessionId: profile.sessionId,
  }));
  const left = { ...without, control: removeGroupControlMember(without.control, local, local, "leave") };
  const journal = journalWith({
    profiles: [ways.staying],
    controlGeneration: 3,
    endpointMailboxes: mailboxes,
    controlOutbox: [notice("removed", 2, without), notice("staying", 2, without), notice("staying", 3, left)],
  });
  // Of the two notices for the staying member only generation 3 tells of the leaving, so
  // generation 2 goes. The kept one is marked as retired, because the state it is compared with
  // will soon be another group's.
  const retired = retireGroupMeshJournal(journal, left);
  expect(retired).toEqual(
    journalWith({
      controlGeneration: 3,
      endpointMailboxes: mailboxes.slice(0, 2),
      controlOutbox: [notice("removed", 2, without), { ...notice("staying", 3, left), retired: true }],
    }),
  );
  // In the group of its own all of them go on, and a reset waits for those who were members.
  expect(dueNotices(retired.controlOutbox!, one)).toEqual(retired.controlOutbox);
  expect(noticesForMembers(retired.controlOutbox!, one)).toEqual(retired.controlOutbox!.slice(1));
});

test("notices that nobody fetches don't fill the journal: the oldest go", () => {
  // Already at the bound of 128, so one more pushes out generation 1 and leaves 2 to 128, followed
  // by 200.
  const old = Array.from({ length: 128 }, (_, index) => notice("removed", index + 1, without));
  const joined = joinNotices(old, [notice("staying", 200, renamed)]);
  expect(joined.map(({ generation }) => generation)).toEqual([
    ...old.slice(1).map((one) => one.generation),
    200,
  ]);
  // Size counts as well as number. Each record has 393,216 characters; three of them with a small
  // one are too much, so the first goes and two remain.
  const long = { ...old[0]!, record: { id: "0".repeat(64), data: "A".repeat(3 * 2 ** 17) } };
  expect(joinNotices([long, long, long], [old[5]!])).toEqual([long, long, old[5]]);
});
