/*
 * Checks that a room outlives a kill, a power cut or a full disk, with real files in a temporary
 * folder and a faked debounce. The state is held by two files: a state file written as a whole,
 * and a `.changes` log beside it for what changed since. A test alters the shared room, calls
 * change to schedule a write and note the change, and then lets time pass, calls persistNow or
 * loads at once. What loadRooms makes of both files stands for what the next process finds. The
 * file functions in watched count the writes, hold them back or make them fail.
 */
import { readdir, readFile, stat, truncate, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { Runs } from "@vantorel/protocol";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTextHistory } from "../../src/merging/textHistory.js";
import { createRoom } from "../../src/rooms/createRoom.js";
import { revoke } from "../../src/rooms/members.js";
import {
  noteChanges,
  openPersistence,
  PERSISTENCE_DEBOUNCE_MS,
  type PersistentState,
  persistNow,
  schedulePersistence,
} from "../../src/state/persistence.js";
import { loadRooms } from "../../src/state/stateFile.js";
import { countWrites } from "../support/countWrites.js";

/**
 * One room serves all tests, and its lastActiveAt keeps growing from test to test, so expected
 * values are compared with the room and not with fixed numbers.
 */
const room = createRoom("123456", [], 1);
let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let stateFile: string;
let watched: ReturnType<typeof countWrites>;
const rooms = new Map([[room.code, room]]);
let relay: PersistentState;

beforeEach(async () => {
  // Just these two are faked, so the debounce waits for the test while file access goes on for
  // real.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  folder = await temporaryFolder();
  stateFile = join(folder.path, "relay-state.json");
  watched = countWrites();
  relay = {
    rooms,
    closing: false,
    persistence: await openPersistence(stateFile, { rooms: new Map() }, watched.files),
  };
});
afterEach(async () => {
  room.submissions = new Map();
  room.textHistory = createTextHistory(room.document);
  vi.useRealTimers();
  await relay.persistence?.changes.close();
  await folder.remove();
});

/**
 * lastActiveAt differs after each call, so a test can tell which change was stored. noteChanges
 * gets no relay, so schedulePersistence has to be called before it. Nothing is awaited: several
 * tests load the files right after this and expect the change in the log.
 */
const change = () => {
  room.lastActiveAt++;
  schedulePersistence(relay);
  noteChanges();
};
/** Lets the time pass and everything that it started end. */
const pass = async (milliseconds: number) => {
  vi.advanceTimersByTime(milliseconds);
  await relay.persistence!.queue.settled();
};
/**
 * Reads the state file without the log, so a value found here has come from a full write.
 */
const readStored = async () => JSON.parse(await readFile(stateFile, "utf8")).rooms[0].lastActiveAt;

test("a burst of changes makes one write, when it has ended", async () => {
  for (let count = 0; count < 10; count++) {
    change();
    // One millisecond short of the debounce: each change starts the wait anew, so ten rounds last
    // almost ten debounce times without a write.
    await pass(PERSISTENCE_DEBOUNCE_MS - 1);
  }
  expect(watched.writes).toBe(0);
  await pass(1);
  expect([watched.writes, await readStored()]).toEqual([1, room.lastActiveAt]);
  await pass(PERSISTENCE_DEBOUNCE_MS);
  expect(watched.writes).toBe(1);
});

test("what is written without a pause outlives a power cut as well, one sync after the other", async () => {
  const { open } = watched.files;
  const syncs: { text: string; end: () => void }[] = [];
  // Each sync of the log now lasts until the test calls its end, and it keeps the text that the
  // log held when the sync began.
  watched.files.open = async (path, flags, mode) => {
    if (!basename(path).endsWith(".changes")) return open(path, flags, mode);
    const sync = async () => {
      const text = await readFile(path, "utf8");
      await new Promise<void>((end) => void syncs.push({ text, end }));
    };
    return Object.assign(await open(path, flags, mode), { sync });
  };
  const awaitSync = async (count: number) => {
    await vi.waitFor(() => expect(syncs).toHaveLength(count));
    return syncs.at(-1)!;
  };
  change();
  const first = await awaitSync(1);
  for (let count = 0; count < 5; count++) change();
  // The first sync is still going on, so the five changes must wait for the next one, which then
  // covers them all.
  expect(syncs).toHaveLength(1);
  first.end();
  const second = await awaitSync(2);
  expect(second.text).toContain(`"lastActiveAt":${room.lastActiveAt}`);
  second.end();
  await relay.persistence!.changes.close();
});

test("a power cut doesn't take a new log by its name", async () => {
  const { open } = watched.files;
  let synced: string[] = [];
  watched.files.open = async (path, flags, mode) => {
    // A folder is synced through a handle of its own, which is what makes a new name in it last on
    // POSIX systems. The path tells the two syncs apart.
    const sync = async () => void synced.push(path === folder.path ? "folder" : "log");
    return Object.assign(await open(path, flags, mode), { sync });
  };
  const { changes } = relay.persistence!;
  const expectSyncs = async (...expected: string[]) => {
    synced = [];
    change();
    await changes.close();
    expect(synced.sort()).toEqual(expected);
  };
  await expectSyncs("folder", "log");
  // The log has had its name in the folder since the first round, so now its content alone needs a
  // sync.
  await expectSyncs("log");
});

test("what is in a log, and may outlive a power cut already, stays there when the next process goes on with it, but for a torn line", async () => {
  change();
  const log = `${stateFile}.changes`;
  const readLog = () => readFile(log, "utf8");
  const before = (await readLog()).trimEnd();
  await relay.persistence!.changes.close();
  // A line that broke off inside a string, as a kill in the middle of an append leaves it; it
  // can't be parsed as JSON.
  await writeFile(log, '\n{"code":"123', { flag: "a" });
  const stored = await loadRooms(stateFile);
  relay = { rooms, closing: false, persistence: await openPersistence(stateFile, stored, watched.files) };
  change();
  expect((await readLog()).startsWith(before)).toBe(true);
  // This fails if the new change is appended to the torn line, because the two together can't be
  // parsed either.
  expect((await loadRooms(stateFile)).rooms.get(room.code)!.lastActiveAt).toBe(room.lastActiveAt);
});

test("a change during a write is written after it", async () => {
  let release = () => {};
  watched.hold = new Promise((resolve) => {
    release = resolve;
  });
  const first = persistNow(relay);
  await vi.waitFor(() => expect(watched.isAtWork).toBe(true));
  change();
  // The debounce of that change ends during the held write, so the timer and persistNow both ask
  // for a write. Together they must lead to one, which makes two in all.
  vi.advanceTimersByTime(PERSISTENCE_DEBOUNCE_MS);
  const second = persistNow(relay);
  release();
  await Promise.all([first, second]);
  expect([watched.writes, await readStored()]).toEqual([2, room.lastActiveAt]);
});

/**
 * Each entry brings the state file and the log into another relation before the test below makes
 * its changes. What is loaded must match the room whether the file has it, lacks it or was written
 * by a failing write.
 */
const SITUATIONS: [name: string, arrange: () => Promise<unknown> | undefined][] = [
  ["before the first write", () => undefined],
  ["after a write", () => persistNow(relay)],
  [
    "after a write when only others had written",
    () => {
      room.submissions = new Map();
      return persistNow(relay);
    },
  ],
  [
    "after a write that failed when its file was in place",
    async () => {
      const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
      const { open } = watched.files;
      // Opening for reading fails while opening for writing still works. persistNow must warn
      // about it once and not reject.
      watched.files.open = (path, flags, mode) =>
        flags === "r" ? Promise.reject(new Error("EIO")) : open(path, flags, mode);
      await persistNow(relay);
      expect(warn).toHaveBeenCalledOnce();
      warn.mockRestore();
    },
  ],
  [
    "in a room that had been given up",
    async () => {
      change();
      // The state file is now written without the room, so when the room is back, its next change
      // can't build on anything in that file.
      rooms.delete(room.code);
      await persistNow(relay);
      rooms.set(room.code, room);
    },
  ],
];
/**
 * Builds by hand what a submission leaves in a room: the client's document, the runs of who wrote
 * what, and a step in the text history. The room's own document gets a new version but not the
 * text, so the text can be found again only through the submission.
 */
const submit = (clientId: string, text: string) => {
  const live = { ...room.document.live, text };
  const document = { ...room.document, live, active: live };
  const { id } = live;
  const { since, letters, steps } = room.textHistory;
  const version = room.document.version + 1;
  // first is the number of steps so far. With no steps yet, "Milk" gives first 0 and length 4, so
  // the last position seen is 0 + 4 - 1 = 3. The next submission gets first 1.
  const run = { author: `1:${clientId}`, first: steps.length, length: text.length };
  const own = {
    ground: "",
    runs: Runs.of([run]),
    seen: new Map([...(letters.get(id)?.seen ?? []), [run.author, run.first + run.length - 1]]),
  };
  room.submissions = new Map(room.submissions).set(clientId, {
    document,
    deviceId: `device-${clientId}`,
    originVersion: 1,
    letters: new Map([[id, own]]),
    renames: new Map([["a", "b"]]),
  });
  const step = { version, noteId: id, before: letters.get(id) ?? null };
  const textHistory = { since, letters: new Map([...letters, [id, own]]), steps: [...steps, step] };
  Object.assign(room, { document: { ...room.document, version }, textHistory });
};
test.each(SITUATIONS)("a change %s survives a kill, and what clients submitted last", async (_, arrange) => {
  submit("one", "Milk");
  submit("two", "Eggs");
  await arrange();
  change();
  submit("one", "Milk and bread");
  revoke(room, "lost");
  // Notes the new submission and the revocation. No persistNow follows, so loading now is like a
  // start after a kill.
  change();
  const loaded = (await loadRooms(stateFile)).rooms.get(room.code)!;
  expect([loaded.lastActiveAt, [...loaded.revokedDeviceIds]]).toEqual([room.lastActiveAt, ["lost"]]);
  expect([loaded.document, loaded.group]).toEqual([room.document, room.group]);
  expect([loaded.submissions, loaded.textHistory]).toEqual([room.submissions, room.textHistory]);
  // Without a change in between, the next start finds it too.
  expect((await loadRooms(stateFile)).rooms.get(room.code)!.submissions).toEqual(room.submissions);
});

test("a full disk neither keeps the relay from starting again nor costs a change", async () => {
  await persistNow(relay);
  change();
  const { open } = watched.files;
  watched.files.open = (path, flags) =>
    flags === "r" ? open(path, flags) : Promise.reject(new Error("ENOSPC"));
  // Two starts in a row, because the first must leave the change in place for the second.
  for (let start = 0; start < 2; start++) {
    const loaded = await loadRooms(stateFile, false, 0, watched.files);
    expect(loaded.rooms.get(room.code)!.lastActiveAt).toBe(room.lastActiveAt);
    await openPersistence(stateFile, loaded);
  }
});

test("a damaged document takes no other change with it", async () => {
  await persistNow(relay);
  const { document } = room;
  submit("one", "Milk");
  // A version of -1 makes the document invalid, while the revocation noted along with it must
  // still be stored.
  Object.assign(room, { document: { ...document, version: -1 } });
  revoke(room, "stolen");
  change();
  Object.assign(room, { document });
  const loaded = (await loadRooms(stateFile)).rooms.get(room.code)!;
  // The earlier document doesn't hold what was submitted since.
  expect(loaded.submissions.size).toBe(0);
  expect([loaded.document, loaded.revokedDeviceIds.has("stolen")]).toEqual([document, true]);
});

test("what is written after a damaged document survives a kill, though the state file has the one before it", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const { document } = room;
  room.documentHistory.set(document.version, document);
  Object.assign(room, { document: { ...document, version: -1 } });
  change();
  await persistNow(relay);
  const version = document.version + 1;
  Object.assign(room, { document: { ...document, version } });
  change();
  expect((await loadRooms(stateFile)).rooms.get(room.code)!.document.version).toBe(version);
  expect(warn).toHaveBeenCalledOnce();
  Object.assign(room, { document });
  warn.mockRestore();
});

test("submissions that make no sense don't keep the relay from starting", async () => {
  submit("one", "Milk");
  await persistNow(relay);
  // Everything but notedTexts comes from a real write, so nothing else can be the reason when
  // submissions are dropped.
  const { lastChange, rooms: stored } = JSON.parse(await readFile(stateFile, "utf8"));
  for (const notedTexts of [
    { submissions: [["one", "device", { live: 1 }]], since: 1, steps: [], texts: [] },
    { steps: 4 },
    5,
  ]) {
    const text = { version: 2, pinSchemaVersion: 1, lastChange, rooms: [{ ...stored[0], notedTexts }] };
    await writeFile(stateFile, JSON.stringify(text));
    const loaded = (await loadRooms(stateFile)).rooms.get(room.code)!;
    expect([loaded.document, loaded.submissions.size]).toEqual([room.document, 0]);
  }
});

test("a burst without an end never fills the disk: the state file follows before it ends", async () => {
  for (let version = 1; version <= 9; version++) {
    const text = String(version).repeat(1_000_000);
    // Ten pins of a million characters make about 10 MB per version. Nine versions in the log
    // would need about 90 MB, while the limit below leaves room for little more than one.
    const pins = Array.from({ length: 10 }, (_, index) => ({
      ...room.document.live,
      id: `pin-${index}`,
      text,
    }));
    Object.assign(room, { document: { ...room.document, pins, version } });
    change();
  }
  // The faked time stands still, so the debounce can't have caused a write; it must come from the
  // burst itself.
  await relay.persistence!.queue.settled();
  const files = await Promise.all((await readdir(folder.path)).map((name) => stat(join(folder.path, name))));
  expect(files.reduce((sum, { size }) => sum + size, 0)).toBeLessThan(12_000_000);
  expect((await loadRooms(stateFile)).rooms.get(room.code)!.document.version).toBe(9);
});

test("a disk that has no place for the state file isn't asked again at each letter of a long burst", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const rename = vi.spyOn(watched.files, "rename").mockRejectedValue(new Error("ENOSPC"));
  await writeFile(`${stateFile}.changes`, "");
  // Stretches the log to 65 MiB without writing that much, which is enough to make a change ask
  // for the state file.
  await truncate(`${stateFile}.changes`, 65 * 1024 * 1024);
  for (let letter = 0; letter < 5; letter++) {
    change();
    await relay.persistence!.queue.settled();
  }
  expect(rename).toHaveBeenCalledOnce();
  warn.mockRestore();
});

test("changes that the state file has, or that were noted for another one, mean nothing", async () => {
  await persistNow(relay);
  change();
  // This log belongs to the state file written just before. Its change is one behind the room's
  // final value, so the last check fails if it is applied.
  const noted = await readFile(`${stateFile}.changes`);
  change();
  await persistNow(relay);
  await writeFile(`${stateFile}.changes`, noted);
  expect((await loadRooms(stateFile)).rooms.get(room.code)?.lastActiveAt).toBe(room.lastActiveAt);
});

test("what a killed write has left beside the state file goes with the next start", async () => {
  await persistNow(relay);
  await writeFile(`${stateFile}.123.0123456789ab.tmp`, "half");
  await openPersistence(stateFile, await loadRooms(stateFile));
  expect(await readdir(folder.path)).toEqual(["relay-state.json", "relay-state.json.changes"]);
});

test("while the relay closes, changes are noted and no write is scheduled; without a state file nothing is ever run", async () => {
  relay = { ...relay, closing: true };
  change();
  expect((await loadRooms(stateFile)).rooms.get(room.code)?.lastActiveAt).toBe(room.lastActiveAt);
  await pass(PERSISTENCE_DEBOUNCE_MS);
  expect(watched.writes).toBe(0);
  const memoryOnly = { rooms, closing: false };
  schedulePersistence(memoryOnly);
  await persistNow(memoryOnly);
});

test("a relay that ends on a disk without a place for the state file waits until a power cut can't take its log", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const { open } = watched.files;
  watched.files.open = async (path, flags, mode) => {
    const file = await open(path, flags, mode);
    // Slows the sync of files opened for appending, as the log is. Assigning false changes nothing
    // on other handles.
    return Object.assign(file, flags === "a" && { sync: () => wait(50) });
  };
  watched.files.rename = () => Promise.reject(new Error("ENOSPC"));
  relay = { ...relay, closing: true };
  change();
  let isSafe = false;
  // Not awaited, so isSafe shows whether persistNow itself has waited for the slow sync.
  void relay.persistence!.changes.whenSafe().then(() => {
    isSafe = true;
  });
  await persistNow(relay);
  expect(isSafe).toBe(true);
  warn.mockRestore();
});
