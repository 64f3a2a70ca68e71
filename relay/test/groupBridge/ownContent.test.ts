/*
 * Runs one or two desktops and checks that what people wrote is neither lost nor doubled when the
 * group is closed, refuses a change or has a disk that takes nothing. `startPair` links two over
 * one simulated network; tests then break a part through `setOnline`, `refusals` or
 * `disk.failure`, write something, mend it and compare the rooms. `startRelay` alone leaves the
 * group closed, and `start` or `openGroup` brings it back. Changes reach the other desktop in the
 * background, so they are awaited with `vi.waitFor`, or with `retryUntilShown` where timers are
 * faked.
 */
import type { AutoDeletedNote } from "@vantorel/protocol";
import { afterEach, expect, test, vi } from "vitest";
import { createLeftOutEntry } from "../../src/groupBridge/leftOut.js";
import { updateDocument } from "../../src/messages/documentUpdate.js";
import { runInMutationScope } from "../../src/messages/mutationScope.js";
import { autoDeleteNote, changeRoom } from "../../src/rooms/changeRoom.js";
import { restoreAutoDeletedNote } from "../../src/rooms/history.js";
import { persistNow } from "../../src/state/persistence.js";
import { Desktop } from "./support/desktop.js";
import { Network } from "./support/network.js";

// What a room has and its group lacks: written while the group was closed, or when it had no space.

const GROUP_IS_FULL = Object.assign(new Error("full"), { code: "replica_limit" });

const desktops: Desktop[] = [];
afterEach(async () => {
  for (const desktop of desktops.splice(0)) await desktop.stop();
});

async function startPair(): Promise<[Desktop, Desktop]> {
  const network = new Network();
  const [one, two] = [new Desktop(0, network), new Desktop(1, network)];
  // Registered before they start, so that they are stopped even if linking them fails.
  desktops.push(one, two);
  await one.start();
  await two.start();
  await one.pin("Milk");
  const { pairingCode } = await one.bridge.mesh.host("654321");
  await two.bridge.mesh.join({ pairingCode });
  // Once the pin has arrived, the link works, and tests can rely on both having "Milk".
  await vi.waitFor(() => expect(two.pins).toEqual(["Milk"]));
  return [one, two];
}

test("what is written while the group is closed outlives a restart and joins what others wrote", async () => {
  const [one, two] = await startPair();
  await one.type("Eggs and salt");
  await vi.waitFor(() => expect(two.room.document.live.text).toBe("Eggs and salt"));
  await one.startRelay();
  // More than the versions that a room remembers.
  for (const letter of "for everybody in the house") await one.type(letter);
  await one.edit(
    ({ pins: _pins, ...document }) => ({ ...document, pins: [] }),
    [one.room.document.pins[0]!.id],
  );
  // Changes the middle of the text while the other desktop, out of reach, has added to its end;
  // the joined text has both the comma and the added words.
  await two.edit((document) => {
    const live = { ...document.live, text: "Eggs, salt", updatedAt: Date.now() };
    return { ...document, live, active: live };
  });
  // Another restart before opening, so the letters have to come from what was stored and not from
  // memory.
  await one.startRelay();
  await one.openGroup();
  const text = "Eggs, saltfor everybody in the house";
  await vi.waitFor(() => {
    for (const { pins, room } of [one, two]) expect([room.document.live.text, pins]).toEqual([text, []]);
  });
});

test("where the group can't read what the log tells of it, it gets the words anew from the room", async () => {
  const [one, two] = await startPair();
  await one.type("Eggs");
  await one.type(" and salt");
  await one.startRelay();
  // Keeps the other desktop away while the group opens, so this one must manage with its own room
  // and log.
  two.network.setOnline(two.deviceId, false);
  // Damages only the last entry; the text still has to come out once, with no word lost or
  // doubled.
  one.room.groupChanges = one.room.groupChanges.with(-1, "{");
  await one.openGroup();
  two.network.setOnline(two.deviceId, true);
  await vi.waitFor(() => {
    for (const { pins, room } of [one, two])
      expect([room.document.live.text, pins]).toEqual(["Eggs and salt", ["Milk"]]);
  });
});

/**
 * Repeats the text up to a million characters; names that differ at the start stay distinct at
 * full length.
 */
const lengthen = (text: string) => text.padEnd(1_000_000, text);

/** Nine of them: a board has no room for twice as many. */
const addLongPins = (desktop: Desktop, name: string) =>
  desktop.edit((document) => {
    const pins = Array.from({ length: 9 }, (_, index) => {
      const id = `${name}${index} `;
      return { ...document.live, id, text: lengthen(id), createdAt: index + 1 };
    });
    return { ...document, pins: [...document.pins, ...pins] };
  });

test("boards that are too large together become one, and what has no place there is in the history of whoever had it", async () => {
  const [one, two] = await startPair();
  const { network } = one;
  network.setOnline("pc1", false);
  // By a clock that is ahead, they are newer than anything else.
  const deleted = Array.from({ length: 10 }, (_, index): AutoDeletedNote => {
    const note = { ...two.room.document.live, id: `deleted ${index}`, text: "Tea" };
    // An hour ahead. Ten such entries fill the history of the second desktop, so pins that find no
    // place on the board can't go there without pushing out a newer entry.
    const deletedAt = Date.now() + 3_600_000;
    return { id: `entry ${index}`, note, deletedAt, autoClearSeconds: 0, deletionReason: "manual" };
  });
  await runInMutationScope(two.relay, two.room, () =>
    changeRoom(two.relay, two.room, { autoDeletedNotes: deleted }),
  );
  await addLongPins(one, "a");
  await addLongPins(two, "b");
  const all = [...one.pins, ...two.pins, "Tea"];
  network.setOnline("pc1", true);
  // It has ten pins of its own, "Milk" and nine long ones, so an eleventh shows that the boards
  // were joined.
  await vi.waitFor(() => expect(one.pins.length).toBeGreaterThan(10), 60_000);
  await one.type("Eggs ");
  await vi.waitFor(() => expect(two.room.document.live.text).toBe("Eggs "), 60_000);
  await two.type("and salt");
  await vi.waitFor(() => expect(one.room.document.live.text).toBe("Eggs and salt"), 60_000);
  expect(one.pins).toEqual(two.pins);
  const kept = one.room.autoDeletedNotes.map(({ note }) => note.text);
  // What isn't on the board must be in this history: "Milk", nine and nine long pins and "Tea"
  // make 20 different texts.
  expect(new Set([...one.pins, ...kept])).toEqual(new Set(all));
  expect(two.room.autoDeletedNotes.map(({ note }) => note.text)).toEqual(Array(10).fill("Tea"));
});

test("they do so, too, when the computer that would begin has only written in pins that both have", async () => {
  const [one, two] = await startPair();
  for (const index of Array(8).keys()) await one.pin(`a${index} `);
  await vi.waitFor(() => expect(two.pins).toEqual(one.pins));
  one.network.setOnline("pc1", false);
  // Lengthens all nine pins, "Milk" included, without adding one, so this desktop has changes but
  // no pin that the other lacks.
  await one.edit((document) => ({
    ...document,
    pins: document.pins.map((pin) => ({ ...pin, text: lengthen(pin.text), updatedAt: pin.updatedAt + 1 })),
  }));
  await addLongPins(two, "b");
  one.network.setOnline("pc1", true);
  await vi.waitFor(() => expect(one.pins.length).toBeGreaterThan(9), 60_000);
  const kept = two.room.autoDeletedNotes.map(({ note }) => note.text);
  // Nine pins that both had and nine new ones: each text is on the board or in the history of the
  // second desktop.
  expect(new Set([...one.pins, ...kept]).size).toBe(18);
});

test("what only this computer's history has is there after a restart, and when the group refuses to have it restored", async () => {
  const [one] = await startPair();
  const note = { ...one.room.document.live, id: "large", text: "Eggs" };
  // Put into the room outside a mutation scope, so the entry stays in this history alone.
  changeRoom(one.relay, one.room, { autoDeletedNotes: [createLeftOutEntry(note, "default", 1)] });
  await one.type("Salt");
  await one.start();
  const { relay, room } = one;
  one.network.refusals.set(one.deviceId, new Error("refused"));
  const [{ id }] = room.autoDeletedNotes as [AutoDeletedNote];
  const restoring = runInMutationScope(relay, room, () => restoreAutoDeletedNote(relay, room, id, "window"));
  await expect(restoring).rejects.toThrow("refused");
  // A refusal must leave both sides as they were: the note isn't on the board yet, and its entry
  // isn't gone.
  expect([one.pins, room.autoDeletedNotes]).toMatchObject([["Milk"], [{ id }]]);
  one.network.refusals.clear();
  await runInMutationScope(relay, room, () => restoreAutoDeletedNote(relay, room, id, "window"));
  expect([one.pins, room.autoDeletedNotes]).toEqual([["Eggs", "Milk"], []]);
});

test("what only this computer's history has takes no entry from the others'", async () => {
  const [one, two] = await startPair();
  const { relay, room } = one;
  const entry = (id: string, deletedAt: number): AutoDeletedNote => {
    const note = { ...room.document.live, id: `note ${id}`, text: id };
    return { id, note, deletedAt, autoClearSeconds: 0, deletionReason: "manual" };
  };
  const change = (autoDeletedNotes: AutoDeletedNote[]) =>
    runInMutationScope(relay, room, () => changeRoom(relay, room, { autoDeletedNotes }));
  const ids = (desktop: Desktop) => desktop.room.autoDeletedNotes.map(({ id }) => id).join(" ");
  // Deletion times run from 20 for "j" down to 11 for "a", newest first.
  await change([..."jihgfedcba"].map((id, index) => entry(id, 20 - index)));
  await vi.waitFor(() => expect(ids(two)).toBe("j i h g f e d c b a"));
  const leftOut = createLeftOutEntry({ ...room.document.live, text: "Eggs" }, "default", 30);
  changeRoom(relay, room, { autoDeletedNotes: [leftOut, ...room.autoDeletedNotes.slice(0, 9)] });
  await one.type("Salt");
  // Here "k" and the left-out entry take two of ten places and push "b" out of this room's list.
  // The group doesn't count the left-out one, so the others lose only "a".
  await change([entry("k", 40), ...room.autoDeletedNotes.slice(0, 9)]);
  await vi.waitFor(() => expect(ids(two)).toBe("k j i h g f e d c b"));
  // So it is when the group takes that only later.
  one.network.refusals.set(one.deviceId, GROUP_IS_FULL);
  await one.type("!");
  one.network.refusals.clear();
  await two.pin("Bread");
  await vi.waitFor(() => expect(one.pins).toContain("Bread"));
  // Removing "h" frees a place, so "b" comes back here. The left-out entry, with its time of 30,
  // stays between "k" at 40 and "j" at 20.
  await change(room.autoDeletedNotes.filter(({ id }) => id !== "h"));
  await vi.waitFor(() => expect(ids(two)).toBe("k j i g f e d c b"));
  expect(ids(one)).toBe(`k ${leftOut.id} j i g f e d c b`);
});

const failures: [code: string, told: string][] = [
  ["ENOSPC", "Storage is full. Free some space and keep Vantorel open, or your latest changes will be lost."],
  ["EBUSY", "Your changes can't be saved for your other computers at the moment. Your data was kept."],
];

test.each(failures)(
  "while the disk takes nothing (%s), people see what others write, and go on",
  async (code, told) => {
    const [one, two] = await startPair();
    one.disk.failure = Object.assign(new Error("no"), { code, syscall: "write" });
    await one.type("Eggs");
    await one.type(" and");
    // Two changes failed, but the message comes once.
    expect(one.errors).toEqual([told]);
    await two.pin("Bread");
    await vi.waitFor(() => expect(one.pins).toEqual(["Bread", "Milk"]));
    // What this disk hasn't taken isn't given to others, though their changes still arrive here.
    expect(two.room.document.live.text).toBe("");
    one.disk.failure = undefined;
    await one.type(" salt");
    await one.start();
    await vi.waitFor(() => expect(two.room.document.live.text).toBe("Eggs and salt"));
    expect([one.room.document.live.text, one.pins]).toEqual(["Eggs and salt", two.pins]);
  },
);

/** With fake timers: lets the next attempts come until the desktop's live note says that. */
async function retryUntilShown({ room }: Desktop, text: string): Promise<void> {
  while (room.document.live.text !== text) {
    // Jumps over the waiting time between attempts. `setImmediate` isn't faked, so pending work
    // can go on between two jumps.
    vi.advanceTimersByTime(30_000);
    await new Promise((resolve) => setImmediate(resolve));
  }
}

test("what the disk didn't take follows by itself when there is space, and its window knows how long that lasts", async () => {
  const [one, two] = await startPair();
  // A message without a reason says that the trouble is over, so undefined is kept as an entry of
  // the list.
  const told = () =>
    one.window.received.flatMap((message) => (message.type === "group:unshared" ? [message.reason] : []));
  // Faked only after the pair is linked, as `startPair` waits in real time, and only `setTimeout`,
  // as `retryUntilShown` needs real immediates.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  try {
    one.disk.failure = Object.assign(new Error("no space"), { code: "ENOSPC" });
    await one.type("Eggs");
    await vi.advanceTimersByTimeAsync(30_000);
    expect(told()).toEqual([expect.stringContaining("Storage is full.")]);
    one.disk.failure = undefined;
    await retryUntilShown(two, "Eggs");
    expect(told()).toEqual([expect.anything(), undefined]);
    // So it is when the group takes what it had no place for, and the disk doesn't.
    one.network.refusals.set(one.deviceId, GROUP_IS_FULL);
    await one.type(" and");
    one.network.refusals.clear();
    one.disk.failure = Object.assign(new Error("no space"), { code: "ENOSPC" });
    await one.type(" salt");
    expect(told().at(-1)).toContain("Storage is full. Free some space");
    one.disk.failure = undefined;
    await retryUntilShown(two, "Eggs and salt");
    expect(told().at(-1)).toBeUndefined();
  } finally {
    vi.useRealTimers();
  }
});

test("on a full disk, a group closes without waiting for it", async () => {
  const [one] = await startPair();
  one.disk.failure = Object.assign(new Error("no space"), { code: "ENOSPC" });
  await one.type("Eggs");
  const begin = performance.now();
  await one.bridge.close();
  // The failure still lasts here, so closing can't have waited for a write to succeed.
  expect(performance.now() - begin).toBeLessThan(1000);
  one.disk.failure = undefined;
  // The room is stored apart from the group, so its text is there after the restart although the
  // group closed on a full disk.
  await persistNow(one.relay);
  await one.startRelay();
  expect(one.room.document.live.text).toBe("Eggs");
});

test("a note whose time ran out while the group took nothing is cleared later", async () => {
  const desktop = new Desktop(0, new Network());
  desktops.push(desktop);
  await desktop.start();
  const deadline = Date.now() + 1000;
  // The clock stands at the deadline from the beginning, so nothing has to wait for it.
  desktop.now = () => deadline;
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  try {
    await desktop.edit((document) => {
      const live = { ...document.live, text: "Secret" };
      return { ...document, live, active: live, autoClearSeconds: 15, autoClearDeadline: deadline };
    });
    desktop.network.refusals.set(desktop.deviceId, GROUP_IS_FULL);
    autoDeleteNote(desktop.relay, desktop.room, deadline);
    // The warning shows that clearing has failed; lifting the refusal earlier could let the first
    // attempt succeed.
    while (warn.mock.calls.length === 0) await new Promise((resolve) => setImmediate(resolve));
    desktop.network.refusals.clear();
    await retryUntilShown(desktop, "");
  } finally {
    warn.mockRestore();
    vi.useRealTimers();
  }
});

test("a desktop that was off clears no note in which others have written since its deadline", async () => {
  const [one, two] = await startPair();
  const write = (text: string, autoClearDeadline: number) =>
    one.edit((document) => {
      const live = { ...document.live, text };
      return { ...document, live, active: live, autoClearSeconds: 15, autoClearDeadline };
    });
  const deadline = Date.now() + 20_000;
  await write("Eggs", deadline);
  await vi.waitFor(() => expect(two.room.document.autoClearDeadline).toBe(deadline));
  two.now = () => deadline;
  await two.startRelay();
  await write("Eggs, salt", deadline + 10_000);
  // By its own clock and its old copy, this desktop clears the note; while closed, it can't know
  // of the later words and deadline.
  autoDeleteNote(two.relay, two.room, deadline);
  expect(two.room.document.live.text).toBe("");
  // A letter that is on its way.
  const base = one.room.document;
  await two.openGroup();
  // The new id shows that the other's clearing has arrived, so the letter below is written into a
  // note that the room no longer has under its old id.
  await vi.waitFor(() => expect(one.room.document.live.id).not.toBe(base.live.id));
  const live = { ...base.live, text: "Eggs, salt!" };
  const { relay, room } = one;
  const document = { ...base, live, active: live };
  const message = { type: "document:update", clientId: "window", document, baseDocument: base };
  await runInMutationScope(relay, room, () =>
    updateDocument({ relay, room, clientId: "window" } as never, message as never),
  );
  await vi.waitFor(() => {
    // The letter has to reach the note that took the old one's place, and neither history may list
    // a deleted one.
    for (const { room } of [one, two])
      expect([room.document.live.text, room.autoDeletedNotes]).toEqual(["Eggs, salt!", []]);
  });
});

test("a room's own notes stay when those of a former group come along, killed at any write", async () => {
  // Each round kills a new pair one write later than the last. The number of writes needn't be
  // known: the first opening that finishes before the kill ends the test.
  for (let writes = 1; ; writes++) {
    const [one, two] = await startPair();
    await one.bridge.node.remove(two.deviceId);
    await vi.waitFor(() => expect(two.members).toEqual(["pc0"]));
    await two.startRelay();
    two.enterRoom("222222");
    await two.pin("Bread");
    await two.startRelay();
    const killed = two.disk.killAfter(writes);
    const end = await Promise.race([killed, two.openGroup().then(() => "done")]);
    // The next start has to finish what the killed opening began.
    if (end === "killed") await two.start();
    expect(two.pins, `killed after write ${writes}`).toEqual(["Bread", "Milk"]);
    if (end === "done") return;
  }
});
