import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "@vantorel/testing";
import { watchFileSystem } from "@vantorel/testing/watchedFileSystem";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createRoom } from "../../src/rooms/createRoom.js";
import { openPersistence, PERSISTENCE_RETRY_MS, persistNow } from "../../src/state/persistence.js";
import { loadRooms } from "../../src/state/stateFile.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
beforeEach(async () => {
  folder = await temporaryFolder();
});
afterEach(() => folder.remove());

test.each(["open", "write", "sync", "rename"] as const)(
  "a write that fails at %s leaves the old rooms and no rubbish, and is tried again by itself",
  async (step) => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    const data = join(folder.path, "made", "at the first write");
    const stateFile = join(data, "relay-state.json");
    const { fileSystem, failing } = watchFileSystem();
    const room = createRoom("123456", [], 1);
    const persistence = await openPersistence(stateFile, fileSystem);
    const relay = { rooms: new Map([[room.code, room]]), closing: false, persistence };
    const readActivity = async () => (await loadRooms(stateFile)).get(room.code)?.lastActiveAt;

    await persistNow(relay);
    room.lastActiveAt = 2;
    failing.step = step;
    await persistNow(relay);
    expect(warn).toHaveBeenCalledWith("Vantorel could not persist relay state:", expect.any(Error));
    expect(warn).toHaveBeenCalledTimes(1);
    expect(JSON.parse(await readFile(stateFile, "utf8")).rooms[0].lastActiveAt).toBe(1);

    failing.step = undefined;
    vi.advanceTimersByTime(PERSISTENCE_RETRY_MS);
    await persistence.queue.settled();
    expect(await readdir(data)).toEqual(["relay-state.json"]);
    expect(await readActivity()).toBe(2);
    warn.mockRestore();
    vi.useRealTimers();
    await persistence.changes.close();
  },
);
