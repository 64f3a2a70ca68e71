/*
 * Checks that a file is replaced in steps that leave either the old or the new content, and that
 * the writer goes on after a failure. The file functions are wrapped so that each watched step is
 * listed by name and can be made to fail, while the work itself is done on a real temporary
 * folder. The tests first look at the order of the steps, then at failures to sync the folder, and
 * last at failures of each earlier step while rooms are persisted.
 */
import * as nodeFiles from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createRoom } from "../../src/rooms/createRoom.js";
import { replaceFile, type StateFiles } from "../../src/state/atomicFile.js";
import { createPersistence } from "../../src/state/persistenceQueue.js";
import { loadRooms } from "../../src/state/stateFile.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
beforeEach(async () => {
  folder = await temporaryFolder();
});
afterEach(() => folder.remove());

/** The real file system, which notes each step and fails where it is told to. */
function createWatchedFiles() {
  const steps: string[] = [];
  // An empty step matches none of the names, so nothing fails until a test sets one.
  const failing = { step: "", code: "ENOSPC" };
  const run = <Result>(step: string, operation: () => Promise<Result>): Promise<Result> => {
    // Listed before the check, so a step that fails is in the list too.
    steps.push(step);
    if (step === failing.step) return Promise.reject(Object.assign(new Error(step), { code: failing.code }));
    return operation();
  };
  const files = {
    ...nodeFiles,
    open: (path: string, flags: string, mode?: number) => {
      // A folder can only be opened for reading, so that flag tells the two kinds apart here.
      const name = flags === "r" ? "folder" : "file";
      return run(`open ${name}`, async () => {
        const handle = await nodeFiles.open(path, flags, mode);
        return {
          writeFile: (content: Uint8Array) => run("write", () => handle.writeFile(content)),
          sync: () => run(`sync ${name}`, () => handle.sync()),
          // Closing is neither listed nor made to fail, so it doesn't show up in the expected
          // steps.
          close: () => handle.close(),
        };
      });
    },
    rename: (from: string, to: string) => run("rename", () => nodeFiles.rename(from, to)),
  } as unknown as StateFiles;
  return { files, steps, failing };
}

test("what was written outlives a power cut: file, then name, then folder reach the disk", async () => {
  const { files, steps } = createWatchedFiles();
  await replaceFile(join(folder.path, "made", "state"), "text", ".rollback.tmp", files);
  // Were the name changed before the file's sync, a power cut could leave the new name with
  // incomplete content. The folder's sync comes last, since it is what makes the new name last.
  expect(steps).toEqual(["open file", "write", "sync file", "rename", "open folder", "sync folder"]);
  // The mask takes away the bits for the file type. What is left lets the owner read and write,
  // and nobody else.
  expect((await nodeFiles.stat(join(folder.path, "made", "state"))).mode & 0o777).toBe(0o600);
});

test("a file system that can't sync folders is no failure, a folder that can't be synced is one", async () => {
  const { files, failing } = createWatchedFiles();
  const write = () => replaceFile(join(folder.path, "state"), "text", ".tmp", files);
  failing.step = "sync folder";
  // These codes say that the operation isn't supported, so the write counts as done. `EIO` below
  // is a real failure of the disk and must reach the caller.
  for (const code of ["EINVAL", "ENOTSUP", "ENOSYS"]) {
    failing.code = code;
    await write();
  }
  failing.code = "EIO";
  await expect(write()).rejects.toThrow("sync folder");
});

test.each(["open file", "write", "sync file", "rename"])(
  "a write that fails at %s leaves the old rooms, no rubbish and a working writer",
  async (step) => {
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    const stateFile = join(folder.path, "relay-state.json");
    const { files, failing } = createWatchedFiles();
    const room = createRoom("123456", [], 1);
    const context = { rooms: new Map([[room.code, room]]), closing: false, options: { stateFile } };
    const { persistNow, enqueuePersistenceOperation } = await createPersistence(context, files);
    const readActivity = async () => (await loadRooms(stateFile)).get(room.code)?.lastActiveAt;

    // The first write succeeds with activity 1, so there are old rooms that the failing second
    // write could damage.
    await persistNow();
    room.lastActiveAt = 2;
    failing.step = step;
    await persistNow();
    expect(warn).toHaveBeenCalledWith("Vantorel could not persist relay state:", expect.any(Error));
    expect(warn).toHaveBeenCalledTimes(1);
    // The failed write was to store 2. The file still parses and has 1, so it wasn't touched in
    // part.
    expect(JSON.parse(await nodeFiles.readFile(stateFile, "utf8")).rooms[0].lastActiveAt).toBe(1);

    failing.step = "";
    // An operation that does nothing still has to get its turn, which it wouldn't if the failure
    // had blocked the queue.
    await enqueuePersistenceOperation(async () => {});
    await persistNow();
    // The temporary file of the failed write is gone as well, not just that of the one that
    // succeeded.
    expect(await nodeFiles.readdir(folder.path)).toEqual(["relay-state.json"]);
    expect(await readActivity()).toBe(2);
    warn.mockRestore();
  },
);
