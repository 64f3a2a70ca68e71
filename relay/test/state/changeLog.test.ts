/*
 * Tests the log that stands beside the state file and takes each change of a room, until the next
 * full write of that file. A change goes through `log.note`, is reported by `whenSafe` once it is
 * on the disk, and is read back with `loadRooms`, which puts state file and log together. The
 * log's syncs are held back until a test ends them, so that the moments before, during and after
 * one can be looked at. Other tests limit the size of files, let opening fail or damage the log.
 * The room is shared by all tests, so those that change more than its activity put that back at
 * the end.
 */
import { readFile, truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { realFileSystem } from "@vantorel/files";
import type { NuvrelNote } from "@vantorel/protocol";
import { temporaryFolder } from "@vantorel/testing";
import { drawStroke } from "@vantorel/testing/drawStroke";
import { limitFiles } from "@vantorel/testing/limitFiles";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { historyEntry } from "../../../packages/protocol/test/document/samples.js";
import { beginLetters } from "../../src/merging/textHistory.js";
import type { GroupSyncBridge } from "../../src/model/group.js";
import { createRoom } from "../../src/rooms/createRoom.js";
import { ChangeLog } from "../../src/state/changeLog.js";
import { loadRooms } from "../../src/state/stateFile.js";
import { changeDuring } from "../support/changeDuring.js";

const room = createRoom("123456", [], 1);
const rooms = new Map([[room.code, room]]);
let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let stateFile: string;
/**
 * Starts out knowing no rooms, so the first note has the whole room to tell.
 */
let log: ChangeLog;
/** Ends the sync that is under way, well or with a failure. */
let endSync: ((error?: Error) => void) | undefined;
/**
 * The names of the changes reported as safe, in the order in which that happened.
 */
let safe: string[];
let isDiskSlow: boolean;
/** Files that are opened so can't be. */
let failing: "r" | "wx" | undefined;
beforeEach(async () => {
  folder = await temporaryFolder();
  safe = [];
  isDiskSlow = true;
  failing = undefined;
  // Does the real work, but can refuse to open files with a given flag and can hold back the syncs
  // of the log.
  const open: typeof realFileSystem.open = async (path, flags, mode) => {
    if (flags === failing) throw new Error("EIO");
    const file = await realFileSystem.open(path, flags, mode);
    const sync = () =>
      new Promise<void>((resolve, reject) => {
        endSync = (error) => {
          // Cleared as soon as a sync ends, so that `awaitSync` waits for the next one and doesn't
          // see the old.
          endSync = undefined;
          if (error) reject(error);
          else resolve();
        };
      });
    // Only files opened for appending are held back, so a store of the state file goes through
    // even while a sync of the log hangs. With a quick disk `false` is assigned, which changes
    // nothing.
    return Object.assign(file, flags === "a" && isDiskSlow && { sync });
  };
  stateFile = join(folder.path, "relay-state.json");
  log = new ChangeLog(stateFile, { rooms: new Map() }, { ...realFileSystem, open });
});
afterEach(async () => {
  await log.close();
  await folder.remove();
});

/**
 * The activity goes up each time, so that there is something new to note. The name is added later,
 * when the log reports the change as safe.
 */
const change = (name: string) => {
  room.lastActiveAt++;
  log.note(rooms);
  void log.whenSafe().then(() => safe.push(name));
};
const awaitSync = () => vi.waitFor(() => expect(endSync).toBeDefined());
/** Until the log knows of the failure. */
const failSync = async () => {
  endSync!(new Error("EIO"));
  // The rejection reaches the log only after the current code has run, so time has to pass before
  // a test goes on.
  await pass();
};
const pass = () => new Promise((resolve) => setTimeout(resolve, 5));

test("a change is safe when it was synced, and what comes meanwhile goes with the next sync", async () => {
  change("one");
  // No wait stands between the two, so both are noted before the first sync can begin and share
  // it.
  change("two");
  await awaitSync();
  // Comes while that sync is held. The sync may have begun without it, so its end says nothing
  // about this change.
  change("three");
  await pass();
  expect(safe).toEqual([]);
  endSync!();
  await awaitSync();
  expect(safe).toEqual(["one", "two"]);
  endSync!();
  await vi.waitFor(() => expect(safe).toEqual(["one", "two", "three"]));
  // The room is the same as at the last note, so there is no line to write and no sync to wait
  // for.
  log.note(rooms);
  await pass();
  expect(endSync, "Nothing is new").toBeUndefined();
});

test("after a failed sync nothing is safe before the state file has it", async () => {
  change("one");
  await awaitSync();
  change("two");
  await failSync();
  // No new sync has begun either. A later one that succeeds wouldn't prove that the data of the
  // failed one reached the disk.
  expect([safe, endSync]).toEqual([[], undefined]);
  change("three");
  await pass();
  expect([safe, endSync]).toEqual([[], undefined]);
  // The full write holds all three changes, so it settles the one whose sync failed and those that
  // came after.
  await log.store(rooms);
  await vi.waitFor(() => expect(safe).toEqual(["one", "two", "three"]));
  const { rooms: stored } = await loadRooms(stateFile);
  expect(stored.get(room.code)!.lastActiveAt).toBe(room.lastActiveAt);
});

test("the state file makes safe what the log couldn't", async () => {
  change("one");
  await awaitSync();
  await log.store(rooms);
  await vi.waitFor(() => expect(safe).toEqual(["one"]));
  // Until here the sync was still held, so it was the state file alone that made the change safe.
  // The late failure must do no harm.
  await failSync();
});

test("a nearly full disk tells why it doesn't take a change, and takes the next one", async () => {
  isDiskSlow = false;
  change("one");
  // The log now holds the first change. The limits below are counted from its length.
  const size = (await readFile(`${stateFile}.changes`, "utf8")).trimEnd().length;
  limitFiles(size + 10);
  room.lastActiveAt++;
  // Ten more characters are too few for another line. The error comes back as a result and isn't
  // thrown.
  expect(log.note(rooms)).toMatchObject({ code: "EFBIG" });
  // Now there is room for one short line, which has to bring the room up to both increases, as the
  // one before wasn't taken.
  limitFiles(size + 250);
  room.lastActiveAt++;
  const failure = log.note(rooms);
  limitFiles("unlimited");
  expect(failure).toBeUndefined();
  const { rooms: stored } = await loadRooms(stateFile);
  expect(stored.get(room.code)!.lastActiveAt).toBe(room.lastActiveAt);
});

test.each([
  ["", false],
  [", also when the log took nothing just before", true],
])(
  "whatever is noted while the state file is written outlives a kill at any step of that%s",
  async (_, isDiskFull) => {
    isDiskSlow = false;
    const { document } = room;
    // Adds a dot to the text and one to the version, notes that, and returns the version so that
    // it can be looked for on the disk.
    const write = () => {
      const { live, version } = room.document;
      const next = { ...live, text: `${live.text}.` };
      Object.assign(room, { document: { ...document, live: next, active: next, version: version + 1 } });
      log.note(rooms);
      return version + 1;
    };
    write();
    // With no space at all, the log can't take the next change, so only the state file can bring
    // it to the disk.
    if (isDiskFull) limitFiles(0);
    write();
    // Two stores in a row also cover the time in which one ends and the next begins.
    const storing = log.store(rooms).then(() => log.store(rooms));
    limitFiles("unlimited");
    const { versions, found } = await changeDuring(storing, stateFile, room.code, write);
    // Makes sure that changes really came during the writing, as a handful of them would prove
    // little.
    expect(versions.length).toBeGreaterThan(5);
    // Each version that was noted has to be found, in the same order and without gaps.
    expect(found).toEqual(versions);
    Object.assign(room, { document });
  },
);

test("what follows a state file that is there though its write failed isn't lost when the next write fails too", async () => {
  isDiskSlow = false;
  change("one");
  // With `r`, the folder can't be opened for its sync, so the new state file is already in place
  // when the store fails. With `wx`, the new file can't even be created, so the store fails before
  // it changes anything.
  for (const step of ["r", "wx"] as const) {
    failing = step;
    await expect(log.store(rooms)).rejects.toThrow("EIO");
  }
  // The log is opened for appending, so it can still take this, and the line must fit the state
  // file left by the first failure.
  change("two");
  const { rooms: stored } = await loadRooms(stateFile);
  expect(stored.get(room.code)!.lastActiveAt).toBe(room.lastActiveAt);
});

test("what follows a state file whose place no sync has covered outlives a power cut that brings the earlier one back", async () => {
  isDiskSlow = false;
  await log.store(rooms);
  const earlier = await readFile(stateFile);
  failing = "r";
  // The new state file has its name by now, but no sync of the folder has confirmed that.
  await expect(log.store(rooms)).rejects.toThrow("EIO");
  change("one");
  for (const _ of ["kill", "power cut"]) {
    const { rooms: stored } = await loadRooms(stateFile);
    expect(stored.get(room.code)!.lastActiveAt).toBe(room.lastActiveAt);
    // Puts the old content back, as a power cut could. The second round then loads it with the
    // same log, which must suit both files.
    await writeFile(stateFile, earlier);
  }
});

test("what the log couldn't take and the state file has isn't told as new once more", async () => {
  const { document } = room;
  const write = (text: string) =>
    Object.assign(room, { document: { ...room.document, live: { ...document.live, text } } });
  isDiskSlow = false;
  change("one");
  limitFiles(0);
  write("Milk");
  // The log refuses "Milk", so its last line is still about the room before that.
  expect(log.note(rooms)).toMatchObject({ code: "EFBIG" });
  limitFiles("unlimited");
  // The state file now has "Milk", although no line of the log tells of it.
  await log.store(rooms);
  write("Milk and bread");
  // This line has to start from what the state file has. Loading would otherwise apply the first
  // part of the text a second time.
  log.note(rooms);
  const { rooms: stored } = await loadRooms(stateFile);
  expect(stored.get(room.code)!.document.live.text).toBe("Milk and bread");
  Object.assign(room, { document });
});

test("after a failed sync, other computers wait only until the state file has what they are to hear", async () => {
  await log.store(rooms);
  // A change that is waiting to be told to other computers, kept as JSON text.
  room.groupChanges = ['"ours"'];
  change("one");
  await awaitSync();
  await failSync();
  await log.store(rooms);
  await vi.waitFor(() => expect(safe).toEqual(["one"]));
  change("two");
  // A new sync begins, so the store has ended the state after the failure and the log can again
  // make changes safe by itself.
  await awaitSync();
  endSync!();
  await vi.waitFor(() => expect(safe).toEqual(["one", "two"]));
  room.groupChanges = [];
});

test("while a change waits for the group, the disk has neither part of it, and then both", async () => {
  const load = async () => (await loadRooms(stateFile)).rooms.get(room.code)!;
  isDiskSlow = false;
  change("before");
  // A copy, since `change` raises the activity of the room itself and this has to keep the old
  // value.
  const before = { ...room };
  const { lastActiveAt, textHistory } = before;
  // While this is set, `before` stands in for the room on the disk, apart from the changes for the
  // group.
  room.sharing = { bridge: {} as GroupSyncBridge, before };
  const step = { version: room.document.version + 1, noteId: room.document.live.id, before: null };
  room.textHistory = { ...textHistory, steps: [step] };
  change("waits");
  // Neither the new activity nor a group change is stored, so a kill at this point leaves no half
  // of the change.
  expect(await load()).toMatchObject({ lastActiveAt, groupChanges: [] });
  // Another computer's change comes first.
  room.groupChanges = ['"theirs"'];
  log.note(rooms);
  expect(await load()).toMatchObject({ lastActiveAt, groupChanges: ['"theirs"'] });
  // The full write has to hold back the waiting change just as the log does.
  await log.store(rooms);
  expect(await load()).toMatchObject({ lastActiveAt, textHistory, groupChanges: ['"theirs"'] });
  room.groupChanges = ['"theirs"', '"ours"'];
  room.sharing = undefined;
  // A single note brings the room's own change and its message to the group, so that no kill can
  // fall between them.
  log.note(rooms);
  const { groupChanges } = room;
  expect(await load()).toMatchObject({
    lastActiveAt: room.lastActiveAt,
    textHistory: room.textHistory,
    groupChanges,
  });
  Object.assign(room, { groupChanges: [], textHistory });
});

test("the log tells the letters that a client has of a pin which is gone from the room", async () => {
  isDiskSlow = false;
  const { document, textHistory } = room;
  // The letters are first known through the room's history, and then only through what a client
  // last submitted.
  const letters = new Map([["pin", beginLetters("pin", { ...document.live, text: "Milk" })]]);
  room.textHistory = { ...textHistory, letters };
  log.note(rooms);
  // The room lets go of the pin's letters. The log mustn't take them as known any more when the
  // submission below refers to them.
  room.textHistory = textHistory;
  const submission = { document, deviceId: "device", originVersion: 1, letters, renames: new Map() };
  room.submissions = new Map([["one", submission]]);
  log.note(rooms);
  const stored = (await loadRooms(stateFile)).rooms.get(room.code)!;
  expect(stored.submissions.get("one")?.letters).toEqual(letters);
  room.submissions = new Map();
});

test("wherever a power cut ends the log, or takes a line out of it, the room is as it once was", async () => {
  isDiskSlow = false;
  const { document, autoDeletedNotes } = room;
  // The states that the room went through, by the number of changes noted. Before the first one
  // there is no room at all.
  const known: unknown[] = [undefined];
  const load = async () => {
    const stored = (await loadRooms(stateFile)).rooms.get(room.code);
    return stored && [stored.document, stored.autoDeletedNotes, stored.lastActiveAt];
  };
  const { live } = document;
  const changes: Partial<NuvrelNote>[] = [
    { text: "M" },
    { text: "Mi", drawings: [drawStroke("stroke", 2)] },
    { drawings: [drawStroke("stroke", 3)] },
    { text: "Milk" },
    {},
    {},
    { text: "Milk!" },
  ];
  for (const [index, more] of changes.entries()) {
    const next = { ...room.document.live, ...more };
    // The pin appears with the fourth change and stays from then on.
    const pins = index > 2 ? [{ ...live, id: "pin", text: "Eggs" }] : [];
    // The history may change alone.
    const version = room.document.version + (index === 5 ? 0 : 1);
    // The fifth change brings the first entry and the sixth the second. The sixth keeps its
    // version, so its line must be written because of the history alone.
    const history = ["entry", "other"].slice(0, Math.max(0, index - 3)).map((id) => historyEntry(id, 1));
    Object.assign(room, {
      document: { ...room.document, live: next, active: next, pins, version },
      autoDeletedNotes: history,
    });
    change("next");
    known.push(await load());
  }
  const file = `${stateFile}.changes`;
  const whole = Buffer.from((await readFile(file, "utf8")).trimEnd());
  // All eight states differ, so none of the comparisons below can pass by mistaking one for
  // another.
  expect(new Set(known.map((state) => JSON.stringify(state))).size).toBe(changes.length + 1);
  // Cuts 97 bytes more each time. A cut inside a line costs that whole change, and `left` goes
  // down by one at most, so no state may be skipped.
  for (let length = whole.length, left = known.length - 1; length >= 0; length -= 97) {
    await truncate(file, length);
    const state = await load();
    if (!isDeepStrictEqual(state, known[left])) left--;
    expect(state).toEqual(known[left]);
  }
  const lines = whole.toString().split("\n");
  for (let lost = 2; lost < lines.length; lost++) {
    await writeFile(file, lines.with(lost, "\0".repeat(lines[lost]!.length)).join("\n"));
    expect(await load()).toEqual(known[lost - 1]);
  }
  Object.assign(room, { document, autoDeletedNotes });
});
