/*
 * Checks how the control records of paired devices come together: by pairing, by passing a state
 * on, and by receipts that lead from an old record to the merged one. pair and receive change the
 * state that the computers hold, so the order of these calls makes the scenario. Some tests keep a
 * state from before a step, to compare it or to play a copy that has missed something. Results are
 * read as a string of active device numbers, and equal text shows that two copies agree.
 */
import { expect, test } from "vitest";
import {
  activeGroupControlMembers,
  applyGroupControlMergeReceipt,
  createPairedGroupControlMerge,
  type GroupControlMergeReceipt,
  mergeGroupControlReplicaWithReceipts,
  removeGroupControlMember,
} from "../../../src/group/index.js";
import { Computer } from "../support/computers.js";

const NOW = 10_000;

/**
 * The cast promises six computers whatever the count, so the compiler accepts a name past the end
 * that is undefined at run time. Take no more names than the count: createComputers(3) gives
 * indexes 0 to 2.
 */
const createComputers = (count: number) =>
  Array.from({ length: count }, (_, index) => new Computer(index)) as [
    Computer,
    Computer,
    Computer,
    Computer,
    Computer,
    Computer,
  ];

/**
 * Cuts the leading "pc" off each id, so pc0 and pc2 read "02". This stays readable only while
 * indexes have one digit.
 */
const devices = (computer: Computer) =>
  activeGroupControlMembers(computer.state.control)
    .map(({ deviceId }) => deviceId.slice(2))
    .join("");

/** Computers that have paired with the first one and know each other. */
function createGroup(...[first, ...others]: Computer[]): void {
  // All pairings come before any receive: whoever was admitted early learns of the later ones only
  // from the final state of the first.
  for (const other of others) first!.pair(other, NOW);
  for (const other of others) other.receive(first!);
}

test("both devices of a pairing work out the same merge, and whoever joins comes last", () => {
  const [a, b, c] = createComputers(3);
  createGroup(b, c);
  const [ours, theirs] = [a.state.control, b.state.control];
  const merge = createPairedGroupControlMerge(
    ours,
    theirs,
    { localMember: a.member, remoteMember: b.member },
    1,
    NOW,
  );
  // The same merge seen from the other side, with records and members exchanged together. Equal
  // results mean that neither device depends on which of them is the local one.
  const swapped = createPairedGroupControlMerge(
    theirs,
    ours,
    { localMember: b.member, remoteMember: a.member },
    1,
    NOW,
  );
  expect(swapped).toEqual(merge);
  expect(merge.receipt.receiptId).toMatch(/^group-merge:[0-9a-f]{64}$/);
  // Two merges are committed: the one that made the group of b and c, and this one.
  expect(merge.replica).toMatchObject({ groupId: "local:pc0", clock: 2, committedMergeIds: { length: 2 } });
  // The lone a joins the pair of b and c, so its time must lie after both of theirs, although the
  // merged group carries the id local:pc0.
  const joined = new Map(merge.replica.members.map((member) => [member.deviceId, member.groupJoinedAt]));
  expect(joined.get("pc0")).toBeGreaterThan(Math.max(joined.get("pc1")!, joined.get("pc2")!));
});

test("a device that comes back keeps its latest admission", () => {
  const [a, b] = createComputers(2);
  createGroup(a, b);
  // Only b's copy loses a here. The other side hears nothing and still lists b's old enrollment
  // when the two pair again.
  const control = removeGroupControlMember(b.state.control, b.member, a.member, "op");
  b.state = { ...b.state, control };
  b.startAlone(NOW);
  a.pair(b, NOW);
  expect(devices(a)).toBe("01");
  // toMatchObject wants arrays of equal length, so there is exactly one removal. It retires the
  // enrollment pc1/1, and its operation id shows that the merge made it, not the "op" in b's copy.
  expect(a.state.control.removals).toMatchObject([
    { enrollmentId: "pc1/1", stamp: { actorId: "local:pc0", operationId: expect.stringMatching(/^merge:/) } },
  ]);
});

test("a device that was erased, of which nobody heard, takes its own place when it pairs again", () => {
  const [a, b, erased] = createComputers(3);
  createGroup(a, b);
  // This member has the key of b but the id of the third computer. The shared key is what ties it
  // to the old entry, so pc2 has to replace pc1 and not stand beside it.
  const remoteMember = { ...erased.member, fingerprintBase64: b.fingerprintBase64 };
  const { control } = erased.state;
  // The record has to describe the same member as the pairing, so the borrowed key goes into it
  // too.
  const members = control.members.map((member) => ({ ...member, ...remoteMember }));
  const pairing = { localMember: a.member, remoteMember };
  const { replica } = createPairedGroupControlMerge(
    a.state.control,
    { ...control, members },
    pairing,
    1,
    NOW,
  );
  expect(activeGroupControlMembers(replica).map(({ deviceId }) => deviceId)).toEqual(["pc0", "pc2"]);
});

test("a pairing leaves a device where it is listed, as all releases do, though it had a later place that it lost", () => {
  const [a, b, c] = createComputers(3);
  // Read before b starts alone, so both describe the earlier place, the one that a will list.
  const [before, listed] = [b.state, b.member];
  b.startAlone(NOW);
  c.pair(b, NOW);
  // The record of c now holds a removal of b's later admission. Merging it must not take away the
  // earlier one that a lists.
  c.state = { ...c.state, control: removeGroupControlMember(c.state.control, c.member, b.member, "op") };
  a.pair(new Computer(1, before), NOW);
  const pairing = { localMember: a.member, remoteMember: c.member };
  const { replica } = createPairedGroupControlMerge(a.state.control, c.state.control, pairing, 1, NOW);
  expect(activeGroupControlMembers(replica)).toContainEqual(expect.objectContaining(listed));
});

test("a receipt that was altered, or leads on from another group, changes nothing", () => {
  const [a, b, c] = createComputers(3);
  // Kept from before the pairing, because the receipt leads from this record to the one that a
  // holds afterwards.
  const start = a.state.control;
  const stranger = c.state.control;
  const carrier = a.member;
  a.pair(b, NOW);
  const receipt = a.state.merges[0]!;
  expect(applyGroupControlMergeReceipt(start, receipt, carrier, NOW)).toEqual(a.state.control);
  // A record that already contains the merge stays as it is, so a receipt may arrive more than
  // once.
  expect(applyGroupControlMergeReceipt(a.state.control, receipt, carrier, NOW)).toEqual(a.state.control);

  const renamed = receipt.result.members.map((member) => ({ ...member, deviceName: "Mallory" }));
  // Where the third entry is left out, the loop falls back to NOW. The clock of -1 is reported as
  // an invalid receipt and not as a mismatch, so the form is checked before the result is
  // compared. The last row keeps the receipt intact and sets the time to -300000, which puts a
  // receipt made at 10000 too far in the future.
  const altered: [string, GroupControlMergeReceipt, number?][] = [
    ["does not match its committed result", { ...receipt, result: { ...receipt.result, members: renamed } }],
    ["does not match its committed result", { ...receipt, receiptId: "group-merge:other" }],
    ["receipt is invalid", { ...receipt, result: { ...receipt.result, clock: -1 } }],
    ["receipt is invalid", receipt, -300_000],
  ];
  for (const [message, wrong, now = NOW] of altered)
    expect(() => applyGroupControlMergeReceipt(start, wrong, carrier, now)).toThrow(message);
  expect(() => applyGroupControlMergeReceipt(stranger, receipt, c.member, NOW)).toThrow(
    "does not start from",
  );
  // Without the receipt the two records count as different groups, even though one grew out of the
  // other.
  expect(() => mergeGroupControlReplicaWithReceipts(start, a.state.control, carrier)).toThrow(
    "This control record belongs to another group incarnation.",
  );
});

test("whoever was away while its group merged twice follows through any member", () => {
  const [zero, one, two, three, four] = createComputers(5);
  createGroup(three, four);
  createGroup(zero, two);
  // Two merges now start from the same record of zero and two: this one adds pc1, the next one
  // joins the group of three and four. Zero has to bring both together before three can pass them
  // on.
  two.pair(one, NOW);
  zero.pair(three, NOW);
  zero.receive(two);
  three.receive(zero);
  // Four still holds the record it shared with three alone, so a single receive has to take it
  // through both merges.
  four.receive(three);
  expect(devices(four)).toBe("01234");
  expect(four.text).toBe(three.text);
});

test("a group goes on after 512 admissions: who left first is given up, and no old copy brings them back", () => {
  const [home, mate, first, next] = createComputers(4);
  createGroup(home, mate, first);
  const { control: old, merges } = home.state;
  const left = removeGroupControlMember(old, home.member, first.member, "first");
  // Fills members up to exactly 512 entries. Removed devices stay in that list and count: with 3
  // entries there already, 509 are added.
  const former = Array.from({ length: 512 - left.members.length }, (_, index) => ({
    ...left.members[0]!,
    deviceId: `former-${index}`,
  }));
  // The counters run from left.clock + 1 to left.clock + former.length, which is the clock set
  // below, so no stamp is ahead of its record. The removal of pc2 is older than all of them, which
  // makes it the first to be given up.
  const stampOf = (index: number) => ({
    counter: left.clock + 1 + index,
    actorId: "pc0",
    operationId: "left",
  });
  const control = {
    ...left,
    clock: left.clock + former.length,
    members: [...left.members, ...former],
    removals: [...left.removals, ...former.map((one, index) => ({ ...one, stamp: stampOf(index) }))],
    committedMergeIds: [...left.committedMergeIds, ...former.map(({ deviceId }) => `merge of ${deviceId}`)],
  };
  for (const computer of [home, mate]) computer.state = { ...home.state, control };

  // This admission would be entry 513, so the oldest removed device has to make room.
  home.pair(next, NOW);
  mate.receive(home);
  home.receive(mate);
  expect([home, mate, next].map(devices)).toEqual(["013", "013", "013"]);
  expect(mate.text).toBe(home.text);
  const { control: full } = home.state;
  expect(full.members).toHaveLength(512);
  expect(full.members.map(({ deviceId }) => deviceId)).not.toContain("pc2");
  // These receipts date from the time when pc2 was a member. Replaying them must not bring it
  // back, now that members has no entry for it.
  expect(mergeGroupControlReplicaWithReceipts(full, full, mate.member, merges)).toEqual(full);
});

test("two computers that admit a sixth together sync again as soon as one is removed", () => {
  const [a, b, c, d, e, f] = createComputers(6);
  createGroup(a, b, c, d);
  // Each side reaches five devices, which the limit allows. Only the two records together have
  // six.
  a.pair(e, NOW);
  b.pair(f, NOW);
  const message =
    "This device is already part of a group with 5 devices. Cannot merge groups: the combined group has 6 devices, but the verified device limit is 5.";
  expect(() => a.receive(b)).toThrow(message);
  expect(() => b.receive(a)).toThrow(message);
  // Six devices less pc3 make five, so the exchange that was just refused goes through in both
  // directions.
  a.state = { ...a.state, control: removeGroupControlMember(a.state.control, a.member, d.member, "op") };
  b.receive(a);
  a.receive(b);
  expect(devices(a)).toBe("01245");
  expect(b.text).toBe(a.text);
});

test("whoever was removed keeps nobody out, whatever time he had told", () => {
  const [a, b, c] = createComputers(3);
  // Replacing in the JSON text changes every occurrence of the time at once, so the state does not
  // contradict itself.
  b.state = JSON.parse(b.text.replaceAll('"pairedAt":1001', '"pairedAt":9000000'));
  a.pair(b, 9_000_000);
  // Pairing with b passed because the time given there was 9000000 as well. At 10000 that time is
  // too far off and blocks c, until the removal of b takes it out of the comparison.
  expect(() => a.pair(c, NOW)).toThrow("too far apart");
  a.state = { ...a.state, control: removeGroupControlMember(a.state.control, a.member, b.member, "op") };
  a.pair(c, NOW);
  expect([a, c].map(devices)).toEqual(["02", "02"]);
});

test("a device admitted by two groups that meet only later has one place in them", () => {
  const [a, b, c, d] = createComputers(4);
  createGroup(a, b);
  const before = b.state;
  // The fourth is in the first one's group, leaves it unnoticed by that, and pairs with the third.
  a.pair(d, NOW);
  d.state = { ...d.state, control: removeGroupControlMember(d.state.control, d.member, d.member, "op") };
  d.startAlone(NOW + 1);
  c.pair(d, NOW + 1);
  b.state = before;
  // b does not know that a admitted d and meets d through the record of c. The copies of a and b
  // now hold different admissions of pc3 and must settle on the same one.
  b.pair(c, NOW + 2);
  a.receive(b);
  b.receive(a);
  expect(devices(a)).toBe("0123");
  expect(b.text).toBe(a.text);
  expect(a.lists(d)).toBe(true);
});
