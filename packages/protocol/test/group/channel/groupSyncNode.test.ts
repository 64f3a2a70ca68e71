/*
 * Tests that desktops of one group end with the same notes, history and members after they have
 * changed them apart. Most tests let each desktop edit while it has no link, then connect them,
 * let the messages settle and compare the views, so what happens before connect is what has to be
 * reconciled. Later tests cover removed members, stale pairings and a state that has grown too
 * large. Where a deletion is meant to be final, the whole serialized state is searched and not
 * just the view.
 */
import { ManualClock } from "@vantorel/testing";
import { expect, test } from "vitest";
import { createManualDeleteHistoryEntry } from "../../../src/document/history.js";
import {
  groupSyncMember,
  MAX_GROUP_SYNC_STATE_BYTES,
  prepareGroupSyncMerge,
} from "../../../src/group/index.js";
import { Computer, documentOf, emptyNote, fingerprint, standaloneState } from "../support/computers.js";
import { createDesktops, createGroupStates, Desktop } from "./support/desktop.js";
import { createLink, settle } from "./support/links.js";

const pair = (text: string) => createDesktops(2, text) as [Desktop, Desktop];

test("the live note is cleared at one moment, whatever the clocks say", async () => {
  // The second clock runs 20 seconds ahead of the first, and neither moves during the test.
  const clocks = [new ManualClock(1_000_000), new ManualClock(1_020_000)];
  const [one, ahead] = createGroupStates(2).map(
    (state, index) => new Desktop(index, state, clocks[index]!.now),
  ) as [Desktop, Desktop];
  ahead.start(); // and so writes under another name
  one.connect(ahead);
  await settle();
  await ahead.edit((document) => ({ ...document, autoClearSeconds: 60, autoClearDeadline: 1_080_000 }));
  await settle();
  expect(ahead.node.autoClearPresentationDeadline).toBe(1_080_000);
  // The deadline is 60 seconds after 1_020_000 on the clock that is ahead. The other clock stands
  // at 1_000_000, so it has to present 1_060_000 for both to clear at the same moment.
  expect(one.node.autoClearPresentationDeadline).toBe(1_060_000);
  // The shared document keeps the writer's number; the shift belongs to the presentation alone.
  // Writing the shifted value back would change the deadline for the other computer.
  expect(one.node.view.document.autoClearDeadline).toBe(1_080_000);
});

test("the timer that one switches on for an empty note runs for what another writes, killed or not", async () => {
  const [one, two] = createDesktops(2, "", () => 1000) as [Desktop, Desktop];
  await one.edit((document) => ({ ...document, autoClearSeconds: 15 }));
  await two.typeLive(() => "Milk");
  one.connect(two);
  // Waits just until the text has arrived, not until everything has settled, so that the restart
  // in the next line falls into the middle of the exchange.
  while (one.text === "") await Promise.resolve();
  one.start();
  await settle(10);
  one.connect(two);
  await settle(10);
  // Neither desktop did both things: one switched the timer on while its note was empty, two wrote
  // the words without knowing of a timer. The deadline has to come out of the merge, and be equal
  // on both.
  for (const { node } of [one, two]) expect(node.view.document.autoClearDeadline).toBe(21_000);

  // While somebody draws, it stands still for all.
  await two.edit((document) => ({ ...document, autoClearDeadline: null }));
  // The deadline is null now while autoClearSeconds is still set, so new words must not start the
  // timer again.
  await one.typeLive((text) => `${text}, bread`);
  await settle(10);
  expect(one.node.view.document.autoClearDeadline).toBeNull();
});

test("nor does it wait for the next letter when those words had come before the room showed them", async () => {
  const [one, two] = createDesktops(2, "", () => 1000) as [Desktop, Desktop];
  one.connect(two);
  const { room, node } = one;
  // Taken before "Milk" comes in. Handed to updateDocument below, it tells the node what the edit
  // was based on, so the words that arrived in between aren't taken for words that the edit
  // removed.
  const observed = node.observe();
  await two.typeLive(() => "Milk");
  await settle();
  const after = { ...room.document, autoClearSeconds: 15 as const };
  await node.updateDocument(room.document, after, room.history, room.deletedPinIds, observed);
  // The edit itself changed nothing but autoClearSeconds, so the words must still be there and the
  // deadline must be set without another letter being typed.
  expect(node.view.document).toMatchObject({ live: { text: "Milk" }, autoClearDeadline: 21_000 });
});

test("what two write apart is one text when they meet again, after a restart too", async () => {
  const [one, two] = pair("Milk");
  for (const letter of " and bread") await one.typeLive((text) => text + letter);
  // Each letter goes in front of the text, so "yaD" makes "yMilk", "ayMilk" and then "DayMilk".
  for (const letter of "yaD") await two.typeLive((text) => letter + text);
  one.start();
  two.start();
  one.connect(two);
  await settle(10);
  expect([one.text, two.text]).toEqual(["DayMilk and bread", "DayMilk and bread"]);
});

test("texts of which nobody knows the common beginning are a note and a pin, the same everywhere", async () => {
  const [first, second] = createGroupStates(2, documentOf(emptyNote("live", { text: "old" }))).map(
    (state, index) => new Computer(index, state),
  ) as [Computer, Computer];
  for (const [index, computer] of [first, second].entries())
    computer.edit((document) => {
      // Both texts replace "old" with the same updatedAt of 5, so time can't decide which of them
      // is the newer one.
      const live = { ...document.live, text: `words of ${index}`, updatedAt: 5 };
      return { ...document, live, active: live };
    });
  const [one, two] = [first, second].map(
    ({ state }, index) => new Desktop(index, structuredClone(state)),
  ) as [Desktop, Desktop];
  one.connect(two);
  await settle(10);
  const { live, pins } = one.node.view.document;
  // Sorted because either text may become the live note. The comparison of both states below makes
  // sure that the two desktops choose alike.
  expect([live, ...pins].map(({ text }) => text).sort()).toEqual(["words of 0", "words of 1"]);
  expect(pins[0]!.id).toMatch(/^group-conflict:/);
  expect(two.node.state).toEqual(one.node.state);
});

test("a note with words that a deletion hadn't seen stays as a pin", async () => {
  const [one, two] = pair("Milk");
  // This deletion knows the note as "Milk". The words that two adds must not vanish with it, so
  // the live note ends empty, as the deletion wants, and the whole text moves to a pin.
  await one.delete("live");
  await two.typeLive((text) => `${text} and bread`);
  one.connect(two);
  await settle(10);
  for (const { node } of [one, two]) {
    const { live, pins } = node.view.document;
    expect([live.text, pins.map(({ text }) => text)]).toEqual(["", ["Milk and bread"]]);
  }
});

test("so it does when the one who deletes it doesn't know that the group has joined another one", async () => {
  const notes = documentOf(emptyNote("live"), [emptyNote("list", { text: "Milk" })]);
  const [other, away, there] = [0, 1, 2].map(
    (index) => new Computer(index, standaloneState(index, index === 1 ? notes : undefined)),
  ) as [Computer, Computer, Computer];
  away.pair(there, 10_000);
  // The computer called away takes no part in this second pairing, so its state knows nothing of
  // it when it deletes the note below.
  other.pair(there, 20_000);
  const [one, two] = [away, there].map(({ index, state }) => new Desktop(index, structuredClone(state))) as [
    Desktop,
    Desktop,
  ];
  await one.delete(one.room.document.pins[0]!.id);
  await two.type(two.room.document.pins[0]!.id, (text) => `${text} and bread`);
  one.connect(two);
  await settle(10);
  for (const { node } of [one, two]) {
    expect(node.view.document.pins.map(({ text }) => text)).toEqual(["Milk and bread"]);
    // The deletion is undone as a whole: the note is a pin again and has no entry in the history
    // beside it.
    expect(node.view.history).toEqual([]);
  }
});

/** What the timer does: on each computer, the entry has the same id. */
async function clearLive({ room: { document }, node }: Desktop): Promise<void> {
  // The fixed id and deletedAt make the entries of two desktops equal in everything but the note,
  // so that a merge meets two versions of one entry.
  const entry = { id: "entry", note: document.live, deletedAt: 5, autoClearSeconds: 15 } as const;
  const after = { ...document, live: emptyNote("next"), active: emptyNote("next") };
  // The history entry and the id of the deleted note go in with the same update, so the node sees
  // the live note being moved to the history and not merely lost.
  await node.updateDocument(document, after, [entry], [document.live.id]);
}

test.each([0, 1])(
  "words that one of two has alone when the timer clears both notes are in the history (%i)",
  async (writer) => {
    const desktops = createDesktops(2, "Milk") as [Desktop, Desktop];
    await desktops[writer]!.typeLive((text) => `Apples, ${text}`);
    for (const desktop of desktops) await clearLive(desktop);
    desktops[0].connect(desktops[1]);
    await settle(10);
    // One entry and not two: the plain "Milk" of the other desktop is wholly contained in "Apples,
    // Milk". It runs with either desktop as the writer, since the result must not depend on who
    // connects to whom.
    for (const { node } of desktops)
      expect(node.view.history.map((entry) => entry.note.text)).toEqual(["Apples, Milk"]);
  },
);

test.each(["Apples", "bread"])(
  "what each has alone then is an entry of its own, and once deleted it is left nowhere (%s)",
  async (word) => {
    const [one, two] = pair("Milk");
    await one.typeLive((text) => `Apples, ${text}`);
    await two.typeLive((text) => `${text}, bread`);
    for (const desktop of [one, two]) await clearLive(desktop);
    one.connect(two);
    await settle(10);
    const { document, history, deletedPinIds } = one.node.view;
    expect(history.map(({ note }) => note.text).sort()).toEqual(["Apples, Milk", "Milk, bread"]);
    // Keeps the entry without the word. Passing this shorter history to updateDocument is what
    // deletes the other one.
    const others = history.filter(({ note }) => !note.text.includes(word));
    await one.node.updateDocument(document, document, others, deletedPinIds);
    await settle(10);
    // Searching the serialized state also finds letters kept for later merges, which the view
    // wouldn't show.
    for (const { node } of [one, two]) expect(JSON.stringify(node.state)).not.toContain(word);
  },
);

test.each([
  ["restores", ["Milk, bread"]],
  ["deletes for good", []],
])(
  "of a note that two have cleared at once, who %s his own before he hears of the other one leaves in the history: %j",
  async (way, left) => {
    const [one, two] = pair("Milk");
    await two.typeLive((text) => `${text}, bread`);
    for (const desktop of [one, two]) await clearLive(desktop);
    const { document, history } = one.node.view;
    // Both ways empty the history. A restore differs in that the note comes back as a pin under a
    // new id, and that decides what becomes of the other desktop's version.
    const pins = way === "restores" ? [{ ...history[0]!.note, id: "restored" }] : [];
    await one.node.updateDocument(document, { ...document, pins }, [], []);
    one.connect(two);
    await settle(10);
    // After a restore, "Milk, bread" stays because its last word is in no other note. After a
    // final deletion it goes too, although the one who deleted the entry had never seen that word.
    for (const { node } of [one, two]) expect(node.view.history.map(({ note }) => note.text)).toEqual(left);
  },
);

test("words behind an entry stay in the history, though another entry holds what is shown of it", async () => {
  const [one, two] = pair("");
  // Under "entry 0" the two hold "Milk" and "tea, bread", under "entry 1" they hold "tea" and
  // "tea, eggs". Plain "tea" is part of longer texts and needs no entry, but "tea, eggs" must not
  // be dropped along with it, so three texts are left.
  const texts = [
    ["Milk", "tea"],
    ["tea, bread", "tea, eggs"],
  ];
  for (const [index, { room, node }] of [one, two].entries()) {
    const entries = texts[index]!.map((text, place) => ({
      ...createManualDeleteHistoryEntry(emptyNote("pin", { text }), "default", 5 - index),
      id: `entry ${place}`,
    }));
    await node.updateDocument(room.document, room.document, entries, []);
  }
  one.connect(two);
  await settle(10);
  for (const { node } of [one, two])
    expect(node.view.history.map(({ note }) => note.text).sort()).toEqual([
      "Milk",
      "tea, bread",
      "tea, eggs",
    ]);
});

test("of a cleared note that is deleted from the history as well, nothing is left", async () => {
  const [desktop] = createDesktops(1, "password") as [Desktop];
  const { node } = desktop;
  await clearLive(desktop);
  // Shows that the state does hold the word up to here; otherwise the last check would pass
  // without anything having been deleted.
  expect(JSON.stringify(node.state)).toContain("password");
  const cleared = node.view;
  await node.updateDocument(cleared.document, cleared.document, [], cleared.deletedPinIds);
  expect(JSON.stringify(node.state)).not.toContain("password");
});

test("who was removed learns of it; a computer that never was a member learns nothing", async () => {
  const [one, two] = pair("secret");
  await one.node.remove("pc1");
  one.connect(two);
  const stranger = { deviceId: "pc5", fingerprintBase64: fingerprint(5) };
  const [end, far] = createLink(one, stranger);
  one.node.attach(end);
  await settle();
  await far.send({ protocol: "vantorel.group.v1", kind: "hello", id: "1", state: standaloneState(5) });
  await settle();
  expect(two.node.view.group.members.map(({ deviceId }) => deviceId)).toEqual(["pc0"]);
  // The error is the one message on this link. Not even a hello went out, which would have carried
  // the group's state to the stranger.
  expect(end.sent.map(({ kind }) => kind)).toEqual(["error"]);
  expect(one.errors).toEqual([]);
  const refusal = "This device is no longer a member of the group.";
  await expect(two.typeLive(() => "more")).rejects.toThrow(refusal);
  await expect(one.node.remove("pc1")).rejects.toThrow(refusal);
});

test("a pairing isn't completed with somebody who has been removed meanwhile", async () => {
  const [one] = pair("");
  // Keeps the state from before the removal, in which pc1 is still a member, as a pairing would
  // that had begun earlier.
  const proposal = one.node.state;
  const removed = proposal.control.members.find(({ deviceId }) => deviceId === "pc1")!;
  await one.node.remove("pc1");
  await expect(one.node.commitPairing(proposal, removed)).rejects.toThrow(
    "This pending group enrollment was removed or changed. Scan a fresh pairing code.",
  );
});

test("nor with somebody whom the group takes for one that has left", async () => {
  const [one] = pair("");
  await one.node.remove("pc1");
  // As a release does that goes by its own clock, where that is behind.
  const back = standaloneState(1);
  const [member] = back.control.members;
  // The enrollment id is new, but pairedAt is 1, as from a clock that is far behind. The new id
  // alone must not bring the member back.
  const returned = { ...member!, enrollmentId: "again", pairedAt: 1 };
  const control = { ...back.control, members: [returned] };
  const proposal = prepareGroupSyncMerge(
    one.node.state,
    { ...back, control },
    { localMember: groupSyncMember(one.node.state, "pc0"), remoteMember: returned },
  );
  await expect(one.node.commitPairing(proposal, returned)).rejects.toThrow("Scan a fresh pairing code.");
});

test("an edit that leaves a message no room beside the state is refused, and the state stays", async () => {
  const [state] = createGroupStates(1, documentOf(emptyNote("live", { text: "Milk" })));
  const used = JSON.stringify({ ...state, later: "" }).length;
  // Fills the state up to 1000 characters below the limit; the key itself is already counted in
  // used. The 2000 letters typed below then can't fit.
  const full = { ...state!, later: "x".repeat(MAX_GROUP_SYNC_STATE_BYTES - used - 1000) };
  const desktop = new Desktop(0, full);
  await expect(desktop.typeLive((text) => text + "x".repeat(2000))).rejects.toThrow(
    "Sync storage is full. Your data was kept.",
  );
  // Neither the text shown nor the stored state may have taken on part of the refused edit.
  expect([desktop.text, desktop.stored]).toEqual(["Milk", full]);
});
