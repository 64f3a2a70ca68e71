/*
 * Checks the control record by itself, with no computers around it: repeated changes, refusals,
 * the merge of two copies and the parsing of outside data. Members are built from an index, so the
 * same index gives the same device as actor, target or list entry. An operation returns a new
 * record and leaves the given one alone, which lets a test branch two copies from one start or
 * repeat a change on its result.
 */
import { expect, test } from "vitest";
import {
  activeGroupControlMembers,
  createGroupControlReplica,
  type GroupControlReplica,
  materializeGroupControlReplica,
  mergeKnown,
  parseGroupControlReplica,
  removeGroupControlMember,
  renameGroupControlMember,
} from "../../../src/group/index.js";
import { fingerprint, overTheWire } from "../support/computers.js";

const member = (index: number, fields: object = {}) => ({
  deviceId: `pc${index}`,
  enrollmentId: `e${index}`,
  fingerprintBase64: fingerprint(index),
  deviceKind: "desktop" as const,
  deviceName: `PC ${index}`,
  pairedAt: 1000 + index,
  ...fields,
});

const group = (count = 3): GroupControlReplica =>
  createGroupControlReplica({
    groupId: "g",
    incarnationId: "i",
    members: Array.from({ length: count }, (_, index) => member(index)),
  });

const names = (record: GroupControlReplica) => activeGroupControlMembers(record).map((one) => one.deviceName);

test("a change that arrives again is done once, and its id serves no other change", () => {
  const renamed = renameGroupControlMember(group(), member(0), member(1), "  Desk ", "op");
  expect(names(renamed)).toEqual(["PC 0", "Desk", "PC 2"]);
  // The trimmed name is what counts, so "Desk" is a repeat of the padded name above. The id stays
  // tied to that change, which is why "Shelf" under the same id is refused.
  expect(renameGroupControlMember(renamed, member(0), member(1), "Desk", "op")).toEqual(renamed);
  expect(() => renameGroupControlMember(renamed, member(0), member(1), "Shelf", "op")).toThrow("was reused");
  const removed = removeGroupControlMember(renamed, member(0), member(2), "op 2");
  // The repeat has to pass although its target is no longer active.
  expect(removeGroupControlMember(removed, member(0), member(2), "op 2")).toEqual(removed);
  // Two changes were made and each was sent twice, yet the revision is 2: repeats do not count.
  expect(materializeGroupControlReplica(removed).group).toMatchObject({
    groupId: "g",
    revision: 2,
    members: [{ deviceName: "PC 0" }, { deviceName: "Desk" }],
  });
});

// Each change sits in a function because it has to throw inside expect, not while the table is
// built. The second column only feeds the title.
test.each<[string, string, () => unknown]>([
  [
    "untrusted-carrier",
    "a wrong key",
    () =>
      renameGroupControlMember(
        group(),
        { ...member(0), fingerprintBase64: fingerprint(5) },
        member(1),
        "x",
        "op",
      ),
  ],
  [
    "invalid-replica",
    "a name of 41 characters",
    () => renameGroupControlMember(group(), member(0), member(1), "x".repeat(41), "op"),
  ],
  [
    "unknown-enrollment",
    "a stranger as target",
    () => removeGroupControlMember(group(), member(0), member(4), "op"),
  ],
  ["invalid-replica", "a sixth device", () => group(6)],
  [
    "removed-enrollment",
    "a name for somebody removed",
    () =>
      renameGroupControlMember(
        removeGroupControlMember(group(), member(0), member(1), "a"),
        member(0),
        member(1),
        "x",
        "b",
      ),
  ],
  [
    "untrusted-carrier",
    "a removed actor",
    () =>
      removeGroupControlMember(
        removeGroupControlMember(group(), member(0), member(1), "a"),
        member(1),
        member(0),
        "b",
      ),
  ],
])("refused as %s: %s", (code, _name, change) => {
  // Matches the code and not the wording. An actor who was removed or shows another key is an
  // untrusted carrier, while a removed target has a code of its own.
  expect(change).toThrow(expect.objectContaining({ name: "GroupControlError", code }));
});

test("names and removals of two copies come together, the later name wins", () => {
  const start = group();
  const left = removeGroupControlMember(
    renameGroupControlMember(start, member(0), member(1), "First", "a"),
    member(0),
    member(2),
    "b",
  );
  // Both renames are the first change after start, so neither has seen the other. This one comes
  // from pc2, which the left copy removes, and its name for pc1 wins all the same. Both merge
  // orders must agree, or two devices would end up with different names.
  const right = renameGroupControlMember(start, member(2), member(1), "Second", "c");
  expect(names(mergeKnown(left, right))).toEqual(["PC 0", "Second"]);
  expect(mergeKnown(right, left)).toEqual(mergeKnown(left, right));
});

test("nothing that a stolen device sends protects it from being removed", () => {
  const operations = Array.from({ length: 512 }, (_, index) => ({
    id: `o${index}`,
    payloadHash: "0".repeat(64),
  }));
  // The clock stands at the highest safe integer, which leaves no room for a later counter, and
  // 512 operations are already remembered. A removal has to get through even so, while a rename
  // may be refused.
  const sabotaged = { ...group(), clock: Number.MAX_SAFE_INTEGER, operations };
  expect(names(removeGroupControlMember(sabotaged, member(0), member(1), "op"))).toEqual(["PC 0", "PC 2"]);
  expect(() => renameGroupControlMember(sabotaged, member(0), member(1), "x", "op")).toThrow(
    "The group operation is invalid.",
  );
});

test("a record with one thing wrong is none", () => {
  const valid = group();
  const [first, ...others] = valid.members;
  // Each entry replaces one field of the valid record. Among the less obvious ones, " x" is not
  // trimmed, fingerprint(1) gives pc0 the key of pc1, and the removal of pc4 names a device that
  // is not in members.
  const damage: Partial<Record<keyof GroupControlReplica, unknown>>[] = [
    { version: 2 },
    { aliases: [] },
    { aliases: [{ groupId: "g", incarnationId: "another" }] },
    { clock: -1 },
    { members: [...valid.members, first] },
    { members: [{ ...first, nameStamp: { ...first!.nameStamp, counter: 1 } }, ...others] },
    { members: [{ ...first, deviceName: " x" }, ...others] },
    { members: [{ ...first, deviceName: null }, ...others] },
    { members: [{ ...first, fingerprintBase64: fingerprint(1) }, ...others] },
    { removals: [{ ...member(4), stamp: first!.nameStamp }] },
    { operations: [{ id: "o", payloadHash: "no hash" }] },
  ];
  // The undamaged record has to parse, or the nulls below would prove nothing.
  expect(parseGroupControlReplica(overTheWire(valid))).toEqual(valid);
  for (const fields of damage)
    expect(parseGroupControlReplica({ ...valid, ...fields }), JSON.stringify(fields)).toBeNull();
});
