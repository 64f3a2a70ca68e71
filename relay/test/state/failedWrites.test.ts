/*
 * Follows failed writes of the state file through the whole persistence: the warning, the retry
 * after a set time and the log that bridges the gap. The first test lets one step of the write
 * fail and moves the clock on to the retry. The second starts a relay on a disk that has space for
 * short log lines but not for the board, and looks at what a kill would leave. Both read the
 * result back from the disk with `loadRooms`.
 */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "@vantorel/testing";
import { limitFiles } from "@vantorel/testing/limitFiles";
import { watchFileSystem } from "@vantorel/testing/watchedFileSystem";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { note } from "../../../packages/protocol/test/note/samples.js";
import { changeRoom } from "../../src/rooms/changeRoom.js";
import { createRoom } from "../../src/rooms/createRoom.js";
import {
  cancelScheduledPersistence,
  noteChanges,
  openPersistence,
  PERSISTENCE_RETRY_MS,
  persistNow,
} from "../../src/state/persistence.js";
import { loadRooms, persistRooms } from "../../src/state/stateFile.js";
import { createTestState } from "../support/context.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
beforeEach(async () => {
  folder = await temporaryFolder();
});
afterEach(() => folder.remove());

test.each(["open", "write", "sync", "rename"] as const)(
  "a write that fails at %s leaves the old rooms and no rubbish, and is tried again by itself",
  async (step) => {
    // Just these two are replaced, so the retry waits for the test while the work on the files
    // goes on in real time.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    // Neither folder exists yet, so persistence has to create both.
    const data = join(folder.path, "made", "at the first write");
    const stateFile = join(data, "relay-state.json");
    const { fileSystem, failing } = watchFileSystem();
    const room = createRoom("123456", [], 1);
    const persistence = await openPersistence(stateFile, { rooms: new Map() }, fileSystem);
    const relay = { rooms: new Map([[room.code, room]]), closing: false, persistence };
    const readActivity = async () => (await loadRooms(stateFile)).rooms.get(room.code)?.lastActiveAt;

    await persistNow(relay);
    room.lastActiveAt = 2;
    failing.step = step;
    await persistNow(relay);
    expect(warn).toHaveBeenCalledWith("Vantorel could not persist relay state:", expect.any(Error));
    expect(warn).toHaveBeenCalledTimes(1);
    // Read directly, because `loadRooms` would also take in the log and hide what the state file
    // itself holds.
    expect(JSON.parse(await readFile(stateFile, "utf8")).rooms[0].lastActiveAt).toBe(1);

    failing.step = undefined;
    // Nothing calls `persistNow` this time. The failed write must have set the timer that fires
    // here.
    vi.advanceTimersByTime(PERSISTENCE_RETRY_MS);
    // The timer only starts the write, so its end has to be awaited before looking at the folder.
    await persistence.queue.settled();
    // The log belongs there. A temporary file left by the failed write would be a third name.
    expect(await readdir(data)).toEqual(["relay-state.json", "relay-state.json.changes"]);
    expect(await readActivity()).toBe(2);
    warn.mockRestore();
    vi.useRealTimers();
    await persistence.changes.close();
  },
);

test("what is typed and deleted after a start on a disk that has no place for the whole board outlives a kill", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const stateFile = join(folder.path, "relay-state.json");
  const room = createRoom("123456", [], 1);
  // Builds the next document without changing the room, with the same note as live and active one.
  const write = ({ document }: typeof room, text: string) => {
    const live = { ...document.live, text };
    return { ...document, live, active: live, version: document.version + 1 };
  };
  // Earlier versions have left an empty pin, which goes at the start.
  const pins = ["legacy-conflict:one", "tea", "eggs"].map((id) =>
    note({ id, text: id.includes(":") ? "" : id }),
  );
  Object.assign(room, { document: { ...write(room, "Milk ".repeat(10_000)), pins } });
  // Written before the limit is set, so the relay finds a complete file at its start.
  await persistRooms(stateFile, new Map([[room.code, room]]));
  // The text alone has 50,000 characters, so no full write fits into 10,000 bytes, while a line
  // about a few words does.
  limitFiles(10_000);
  const relay = await createTestState({ stateFile });
  const started = relay.rooms.get(room.code)!;
  const document = write(started, `${started.document.live.text}and bread`);
  // Leaves out "tea" as well, so a typed text and a deleted pin have to reach the disk in one
  // change.
  changeRoom(relay, started, { document: { ...document, pins: pins.slice(2) } });
  // Writes to the log at once, while the limit still holds.
  noteChanges();
  limitFiles("unlimited");
  expect(warn).toHaveBeenCalledOnce();
  // Loaded while the state file is still the old one, as after a kill, so all that is new comes
  // from the log.
  const stored = (await loadRooms(stateFile)).rooms.get(room.code)!;
  expect(stored.document.live.text).toMatch(/and bread$/);
  expect(stored.document.pins.map(({ id }) => id)).toEqual(["eggs"]);
  // The removal at the start has to be on the disk too, though it happened before anything was
  // typed.
  expect([...stored.deletedPinIds]).toEqual(["legacy-conflict:one"]);
  // A retry that is still waiting would otherwise write after the test, when its folder is gone.
  cancelScheduledPersistence(relay);
  await relay.persistence!.changes.close();
  warn.mockRestore();
});
