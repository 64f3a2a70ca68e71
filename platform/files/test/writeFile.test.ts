/*
 * Checks the writing of whole files in a fresh folder for each test, so that a listing of it shows
 * every leftover. A watched file system records the steps of a write and can let a chosen one
 * fail, which shows the order of syncs and moves and what stands after a failure.
 */
import { mkdir, readdir, readFile, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "@vantorel/testing";
import { watchFileSystem } from "@vantorel/testing/watchedFileSystem";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { createFileOnce, removeLeftovers, replaceFile } from "../src/index.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let target: string;
beforeEach(async () => {
  folder = await temporaryFolder();
  target = join(folder.path, "state.bin");
});
afterEach(() => folder.remove());

test("a replaced file is synced before the move and its folder after it", async () => {
  const { fileSystem, steps } = watchFileSystem();
  await replaceFile(target, "new", { fileSystem, platform: "linux" });
  expect(steps).toEqual(["open", "write", "sync", "rename", "sync folder"]);
  expect((await stat(target)).mode & 0o777).toBe(0o600);

  // Empties the same array that the watcher fills; on Windows no folder sync may follow the
  // rename.
  steps.length = 0;
  await replaceFile(target, "new", { fileSystem, platform: "win32" });
  expect(steps.at(-1)).toBe("rename");
});

// Four steps with three codes make twelve cases. The folder's sync isn't among them: by then the
// new file has already taken the old one's place.
test.each(
  (["open", "write", "sync", "rename"] as const).flatMap((step) =>
    ["ENOSPC", "EIO", "EPERM"].map((code) => ({ step, code })),
  ),
)("when $step fails with $code the old file stands alone, and the next write works", async (failing) => {
  await writeFile(target, "old");
  const write = replaceFile(target, "new", watchFileSystem(failing));
  await expect(write).rejects.toMatchObject({ code: failing.code });
  expect(await readFile(target, "utf8")).toBe("old");
  expect(await readdir(folder.path)).toEqual(["state.bin"]);

  await replaceFile(target, "new");
  expect(await readFile(target, "utf8")).toBe("new");
});

test("a file system that can't sync folders is no failure, a folder that can't be synced is one", async () => {
  const { fileSystem, failing } = watchFileSystem({ step: "sync folder", code: "" });
  // Changing the code on the shared `failing` object is enough to let the next write fail
  // differently.
  for (const code of ["EINVAL", "ENOTSUP", "ENOSYS"]) {
    failing.code = code;
    await replaceFile(target, "new", { fileSystem });
  }
  failing.code = "EIO";
  await expect(replaceFile(target, "new", { fileSystem })).rejects.toMatchObject({ code: "EIO" });
});

// When linking fails with EPERM, `createFileOnce` looks for the target by opening it and renames
// only if it is missing; both ways must give the same result.
describe.each([
  ["with hard links", undefined],
  ["without hard links", { step: "link", code: "EPERM" } as const],
])("a file created once, %s", (_name, failing) => {
  test("is never overwritten", async () => {
    const { fileSystem } = watchFileSystem(failing);
    expect(await createFileOnce(target, "first", { fileSystem })).toBe(true);
    expect(await createFileOnce(target, "second", { fileSystem })).toBe(false);
    expect(await readFile(target, "utf8")).toBe("first");
    expect(await readdir(folder.path)).toEqual(["state.bin"]);
  });
});

test("only what interrupted writes left is removed", async () => {
  // None of these ends in a dot, a process number, a further part and ".tmp": "notes.tmp" lacks
  // the number, the backup the ending. In the second name below, "7" is the number and
  // "0123456789ab.rollback" the part, which may hold dots.
  const kept = ["relay-state.json", "notes.tmp", "relay-state.json.unsupported-1-ab.backup"];
  const left = ["a.bin.12.1700000000000.tmp", "relay-state.json.7.0123456789ab.rollback.tmp"];
  for (const name of [...kept, ...left]) await writeFile(join(folder.path, name), "");
  await mkdir(join(folder.path, "browser"));
  await removeLeftovers(folder.path);
  expect((await readdir(folder.path)).sort()).toEqual([...kept, "browser"].sort());
  // A folder that can't be read counts as empty, so this must not throw.
  await removeLeftovers(join(folder.path, "missing"));
});
