/*
 * Tests how the sync states of groups are paired, merged, validated and brought into normal form,
 * mostly through simulated computers. A typical test builds devices with withPins, pairs them,
 * lets them change or forges a state while they are apart, and then exchanges states until their
 * texts must agree. Pairing and receiving change the state of the computers, so the order of these
 * calls decides who knows of which member. Limits on pins, receipts and clocks are tested next to
 * the refusals they cause.
 */
import { expect, test } from "vitest";
import {
  createGroupControlMergeReceipt,
  type GroupSyncState,
  groupSyncDocumentActor,
  groupSyncMember,
  isGroupSyncState,
  isGroupSyncStateStandalone,
  isGroupSyncStateWrittenOn,
  mergeGroupSyncStates,
  normalizeGroupSyncStateMappings,
  prepareGroupSyncMerge,
  removeGroupControlMember,
} from "../../src/group/index.js";
import { canonicalJson } from "../../src/values/canonicalJson.js";
import { Computer, documentOf, emptyNote, overTheWire, standaloneState } from "./support/computers.js";

const NOW = 10_000;
const pins = (prefix: string, count: number) =>
  Array.from({ length: count }, (_, index) => emptyNote(`${prefix}${index}`, { text: prefix, createdAt: 1 }));
/**
 * Each device's live note has the same id, "live", so pairing has to keep two notes of one id
 * apart. Pin ids carry the index of the device: device 1 has p10, p11 and so on.
 */
const withPins = (index: number, count: number, liveText = "") =>
  new Computer(
    index,
    standaloneState(index, documentOf(emptyNote("live", { text: liveText }), pins(`p${index}`, count))),
  );

test("host and joiner propose the same group, with the pins of both", () => {
  const [host, joiner] = [withPins(1, 2, "host"), withPins(0, 3, "joiner")];
  const propose = (one: Computer, other: Computer) =>
    prepareGroupSyncMerge(
      one.state,
      other.state,
      { localMember: one.member, remoteMember: other.member },
      NOW,
    );
  // Both sides compute the merge for themselves, so the result must not depend on who is the local
  // one.
  expect(canonicalJson(propose(host, joiner))).toBe(canonicalJson(propose(joiner, host)));
  host.pair(joiner, NOW);
  expect(host.text).toBe(joiner.text);
  // The 6 pins are the host's 2, the joiner's 3 and the host's live note, which had text and gave
  // way to the joiner's.
  expect(host.view.document).toMatchObject({ live: { text: "joiner" }, pins: { length: 6 } });
  // Proposing again after the pairing must change nothing.
  expect(propose(host, joiner)).toEqual(host.state);
});

test("a device that is alone again keeps its pins and gets another admission", () => {
  const [a, b] = [withPins(0, 1), withPins(1, 1)];
  expect(isGroupSyncStateStandalone(a.state, "pc0", a.fingerprintBase64)).toBe(true);
  expect(isGroupSyncStateStandalone(a.state, "pc1")).toBe(false);
  a.pair(b, NOW);
  // The device removes itself. That alone doesn't make its state standalone; startAlone has to
  // follow.
  const control = removeGroupControlMember(b.state.control, b.member, b.member, "op");
  b.state = { ...b.state, control };
  expect(isGroupSyncStateStandalone(b.state)).toBe(false);
  const before = a.member;
  b.startAlone(NOW);
  expect(isGroupSyncStateStandalone(b.state)).toBe(true);
  // One pin is its own and one came from the other device; the empty live notes added none.
  expect(b.view.document.pins).toHaveLength(2);
  // The compared member has this device's id but otherwise the other member's data, so an equal
  // device id must not be enough for an equal actor.
  expect(groupSyncDocumentActor(b.member)).not.toBe(groupSyncDocumentActor({ ...before, deviceId: "pc1" }));
});

test("only members are heard, by their key", () => {
  const [a, b, stranger] = [withPins(0, 0), withPins(1, 0), withPins(2, 0)];
  a.pair(b, NOW);
  const refused = "This device is no longer a member of the group.";
  expect(() => a.receive(stranger)).toThrow(refused);
  expect(() => mergeGroupSyncStates(a.state, b.state, { ...b.member, fingerprintBase64: "" })).toThrow(
    refused,
  );
  // The device id belongs to a member, but the key is the stranger's.
  expect(() => groupSyncMember(a.state, "pc1", stranger.fingerprintBase64)).toThrow(refused);
  expect(groupSyncMember(a.state, "pc1", "").deviceId).toBe("pc1");
  // The removal is known to this side alone; the other's state still lists both, and it is refused
  // all the same.
  a.state = { ...a.state, control: removeGroupControlMember(a.state.control, a.member, b.member, "op") };
  expect(() => a.receive(b)).toThrow(refused);
});

test("a state in which a member has written on is taken as it is, unless there is more in it than a group shares", () => {
  const [a, b] = [withPins(0, 0), withPins(1, 0)];
  a.pair(b, NOW);
  const write = (text: string) =>
    b.edit((document) => ({ ...document, live: { ...document.live, text, updatedAt: NOW } }));
  write("Milk");
  // Both now hold the very same state, so the next write puts the other exactly one edit ahead.
  a.state = b.state;
  write("Milk!");
  expect(isGroupSyncStateWrittenOn(a.state, b.state, b)).toBe(true);
  // An additional field is enough to lose the shortcut, even though the edit itself is the same.
  expect(isGroupSyncStateWrittenOn(a.state, { ...b.state, more: "text" } as GroupSyncState, b)).toBe(false);
});

test("a member whose clocks claim the impossible is refused", () => {
  const [a, b] = [withPins(0, 0), withPins(1, 0)];
  a.pair(b, NOW);
  const { control, document } = b.state;
  // Beyond this number integers are no longer exact: last + 1 and last + 2 compare as equal, so a
  // clock could not be counted on.
  const last = Number.MAX_SAFE_INTEGER;
  const claims: Partial<GroupSyncState>[] = [
    { control: { ...control, clock: last } },
    { document: { ...document, documentVersion: last } },
    { document: { ...document, clock: { ...document.clock, [Object.keys(document.clock)[0]!]: last } } },
  ];
  for (const claim of claims) {
    const forged = { ...b.state, ...claim };
    // The shape is valid, so the refusal has to come from the merge and not from the validation.
    expect(isGroupSyncState(forged)).toBe(true);
    expect(() => mergeGroupSyncStates(a.state, forged, b)).toThrow("exceeds its safe synchronization limit");
  }
});

// Each case gets the forger's state after and before it heard of the last pairing, and returns
// what it spreads. The second case puts the new merge ids into the earlier state, without the
// receipts that belong to them.
test.each<[string, (now: GroupSyncState, before: GroupSyncState) => GroupSyncState]>([
  [
    "tells another story of it",
    (now) => ({ ...now, merges: now.merges.map((receipt) => ({ ...receipt, admission: { at: 0 } })) }),
  ],
  [
    "spreads its id alone",
    ({ control: { committedMergeIds } }, before) => ({
      ...before,
      control: { ...before.control, committedMergeIds },
    }),
  ],
  [
    "makes up another one with an absurd clock",
    (now, { control }) => {
      // The clock is 9 below the largest safe integer, so it is still a valid number by itself.
      const stranger = { ...withPins(7, 0).state.control, clock: Number.MAX_SAFE_INTEGER - 9 };
      const pairing = { localMember: control.members[0]!, remoteMember: stranger.members[0]! };
      return {
        ...now,
        merges: [...now.merges, createGroupControlMergeReceipt(control, stranger, pairing, NOW)],
      };
    },
  ],
])("a member that %s keeps nobody from following a merge", (_name, forge) => {
  const [a, away, forger, joining] = [withPins(0, 0), withPins(1, 0), withPins(2, 0), withPins(3, 0)];
  a.pair(away, NOW);
  a.pair(forger, NOW);
  // From here on this device knows three members. It doesn't hear of the fourth until after the
  // forgery, so the forged account reaches it before the true one.
  away.receive(a);
  const before = forger.state;
  a.pair(joining, NOW);
  forger.receive(a);
  const forged = forge(forger.state, before);
  expect(isGroupSyncState(forged)).toBe(true);
  for (const victim of [a, away])
    try {
      // If the merge throws, nothing is assigned and the victim keeps the state it had.
      victim.state = mergeGroupSyncStates(victim.state, overTheWire(forged), forger);
    } catch {
      // To refuse it is as good.
    }
  away.receive(a);
  a.receive(away);
  expect(away.text).toBe(a.text);
  // Three pairings lead to clock 3 and four members; a forged clock or member would show here.
  expect(away.state.control).toMatchObject({ clock: 3, members: { length: 4 } });
});

test("empty live notes of merged groups take no place of a pin, and too many pins are named", () => {
  const [full, empty, other] = [withPins(0, 2000), withPins(1, 0), withPins(2, 3)];
  full.pair(empty, NOW);
  // The board is already full, so a single empty live note turned into a pin would make it 2001.
  expect(full.view.document.pins).toHaveLength(2000);
  expect(full.text).toBe(empty.text);
  // 2000 + 3 pins are 3 more than fit, and the empty live note is not counted.
  expect(() => full.pair(other, NOW)).toThrow(
    "Together the devices have 2003 pins, and 2000 fit: delete 3 of them.",
  );
});

test("members who fill the board while they are apart end with the same one; the history has what found no place", () => {
  const [one, two, three] = [withPins(0, 1990), withPins(1, 0), withPins(2, 0)];
  one.pair(two, NOW);
  one.pair(three, NOW);
  // Without this the second device wouldn't know the third, which joined after it.
  two.receive(one);
  const all = [one, two, three];
  // Each device adds 7 pins to 1990 and stays below 2000 by itself, but together they have 1990 +
  // 21 = 2011, which is 11 too many.
  const added = all.flatMap((computer, at) => {
    const own = Array.from({ length: 7 }, (_, index) => {
      const text = `new ${at}${index}`;
      return emptyNote(text, { text, createdAt: NOW + index });
    });
    computer.edit((document) => ({ ...document, pins: [...document.pins, ...own] }));
    return own.map(({ text }) => text);
  });
  // News travels in a roundabout way: the third device has all 21 new notes after the third step,
  // the first after the fourth, the second after the sixth.
  for (const [to, from] of [
    [two, one],
    [one, three],
    [three, two],
    [one, two],
    [three, one],
    [two, three],
    [one, two],
  ] as const)
    to.receive(from);
  expect(new Set(all.map(({ text }) => text)).size).toBe(1);
  const { document, history } = one.view;
  // A note may hold several texts joined by a blank line, so each is split before the search.
  const texts = [...document.pins, ...history.map(({ note }) => note)].flatMap(({ text }) =>
    text.split("\n\n"),
  );
  expect(document.pins.length).toBeLessThanOrEqual(2000);
  expect(added.filter((text) => !texts.includes(text))).toEqual([]);
});

const createFour = () =>
  [0, 1, 2, 3].map((index) => withPins(index, 1)) as [Computer, Computer, Computer, Computer];

test("however many groups have joined one, more can; members who meet two newcomers apart end with the same group", () => {
  const [one, two, three, four] = createFour();
  one.pair(two, NOW);
  const { control, documentMappings } = one.state;
  // The 62 invented groups, group:10 to group:71, bring the lists close to the 64 aliases expected
  // at the end, so the next pairings run into the limit.
  const former = Array.from({ length: 62 }, (_, index) => `group:${index + 10}`);
  const aliases = former.map((groupId) => ({ groupId, incarnationId: "first" }));
  const mappings = former.map((sourceGroupId) => {
    const step = { sourceGroupId, targetGroupId: control.groupId };
    return { ...step, steps: [{ ...step, remap: true }] };
  });
  // The control and the mappings were read before the loop, so the second pass, which spreads the
  // already changed state, doesn't add the invented ones twice.
  for (const computer of [one, two])
    computer.state = normalizeGroupSyncStateMappings({
      ...one.state,
      control: { ...control, aliases: [...aliases, ...control.aliases] },
      documentMappings: [...documentMappings, ...mappings],
    });

  one.pair(three, NOW + 1);
  two.pair(four, NOW + 2);
  const all = [one, two, three, four];
  // Two passes, since a device early in the first one can't yet have heard what later ones learn.
  for (const computer of [...all, ...all])
    for (const other of all) if (computer.lists(other)) computer.receive(other);
  for (const computer of all) expect(computer.text).toBe(one.text);
  expect(one.view.document.pins).toHaveLength(4);
  expect(one.state.control).toMatchObject({ aliases: { length: 64 }, members: { length: 4 } });
});

test("a member that was away for more merges than the group tells of pairs again", () => {
  const [one, two, three, away] = createFour();
  one.pair(away, NOW);
  one.pair(two, NOW);
  one.pair(three, NOW);
  // The device that was away missed two merges and one receipt is left, so at least one it needs
  // is absent, whichever stays.
  one.state = { ...one.state, merges: one.state.merges.slice(-1) };
  expect(() => away.receive(one)).toThrow("another group incarnation");
  away.pair(one, NOW);
  // The second and third device come twice: in the first round the second can't hear what the
  // third has to tell afterwards.
  for (const other of [two, three, two, three, away]) {
    one.receive(other);
    other.receive(one);
  }
  for (const other of [two, three, away]) expect(other.text).toBe(one.text);
  // Pairing again must not list the returning device twice.
  expect(one.state.control.members).toHaveLength(4);
});

test("a device that was set up long ago joins a group that remembers no more merges than it can", () => {
  const [one, two, three] = [0, 1, 2].map((index) => withPins(index, 1)) as [Computer, Computer, Computer];
  one.pair(two, NOW);
  const [receipt] = one.state.merges as [GroupSyncState["merges"][number]];
  // The 64 receipts differ in nothing but their ids and fill the list before the third device
  // joins.
  const merges = Array.from({ length: 64 }, (_, index) => ({
    ...receipt,
    receiptId: `earlier ${index}`,
    admission: { at: NOW },
  }));
  one.state = { ...one.state, merges };
  one.pair(three, NOW);
  expect(three.state.control.members).toHaveLength(3);
  expect(three.text).toBe(one.text);
});

test("a state with one thing wrong is none, and mappings get their normal form", () => {
  const [a, b] = [withPins(0, 1), withPins(1, 1)];
  a.pair(b, NOW);
  const { state } = a;
  // Each entry replaces one field of a valid state. The document of the second is valid by itself,
  // but belongs to another device's group and not to this control.
  const damage: object[] = [
    { version: 2 },
    { document: standaloneState(5).document },
    { merges: Array(65).fill(state.merges[0]) },
    { documentMappings: Array(65).fill(state.documentMappings[0]) },
    // It could be read, but not be written any more.
    { merges: [{ ...state.merges[0], later: JSON.parse("[".repeat(2000) + "]".repeat(2000)) }] },
  ];
  expect(isGroupSyncState(overTheWire(state))).toBe(true);
  for (const fields of damage) expect(isGroupSyncState({ ...state, ...fields })).toBe(false);
  // The same object comes back, not a copy, when the mappings are already in normal form.
  expect(normalizeGroupSyncStateMappings(state)).toBe(state);
  const doubled = { ...state, documentMappings: [...state.documentMappings, ...state.documentMappings] };
  expect(normalizeGroupSyncStateMappings(doubled)).toEqual(state);
});

test("receipts stand in the order of their code units, whatever the language", () => {
  const [a, b] = [withPins(0, 0), withPins(1, 0)];
  a.pair(b, NOW);
  const [receipt] = a.state.merges;
  const merges = ["b", "B", "a", "ä"].map((receiptId) => ({ ...receipt!, receiptId }));
  const merged = mergeGroupSyncStates({ ...a.state, merges: [] }, { ...b.state, merges }, b);
  // By code unit B is 0x42, a is 0x61, b is 0x62 and ä is 0xE4. Sorting by a language would
  // typically put ä next to a, and devices with different languages would then disagree.
  expect(merged.merges.map(({ receiptId }) => receiptId)).toEqual(["B", "a", "b", "ä"]);
});
