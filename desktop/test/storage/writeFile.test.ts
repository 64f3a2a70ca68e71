/*
 * Checks how files reach the disk: the order of steps in a replacement, what remains when one step
 * fails, a file that may be made only once, and the clearing of leftovers. Each test works in a
 * fresh folder of its own. A wrapper around the real file system records the steps and can fail
 * one with a chosen code, so the contents that the tests read back are really on disk.
 */
import { mkdir, readdir, readFile, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { type FileSystem, realFileSystem } from "../../src/storage/fileSystem.js";
import { createFileOnce, removeInterruptedWrites, replaceFile } from "../../src/storage/writeFile.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let target: string;
beforeEach(async () => {
  folder = await temporaryFolder();
  target = join(folder.path, "state.bin");
});
afterEach(() => folder.remove());

type Step = "open" | "write" | "sync" | "rename" | "link" | "sync folder";

/** The real file system, which reports each step and fails the one named. */
function observed(steps: Step[], failing?: { step: Step; code: string }): FileSystem {
  const step = (name: Step) => {
    steps.push(name);
    // Except for a write, this throws before the real call, so the failed step has changed nothing
    // on disk.
    if (failing?.step === name) throw Object.assign(new Error(failing.code), { code: failing.code });
  };
  return {
    ...realFileSystem,
    async open(path, flags, mode) {
      // A folder is opened with "r" just to be synced. That opening is not recorded, and its sync
      // gets a name of its own.
      const isFolder = flags === "r";
      if (!isFolder) step("open");
      const file = await realFileSystem.open(path, flags, mode);
      // Taken before both are replaced below; otherwise the replacements would call themselves
      // without end.
      const { writeFile: write, sync } = file;
      file.writeFile = async (...args) => {
        // A failing write first leaves part of its data, as a full disk can, so the cleanup has a
        // partial file to deal with.
        if (failing?.step === "write") await write.call(file, "half");
        step("write");
        return write.call(file, ...args);
      };
      file.sync = async () => {
        step(isFolder ? "sync folder" : "sync");
        return sync.call(file);
      };
      return file;
    },
    async rename(from, to) {
      step("rename");
      return realFileSystem.rename(from, to);
    },
    async link(from, to) {
      step("link");
      return realFileSystem.link(from, to);
    },
  };
}

test("a replaced file is synced before the move and its folder after it", async () => {
  const steps: Step[] = [];
  await replaceFile(target, Buffer.from("new"), { fileSystem: observed(steps), platform: "linux" });
  expect(steps.filter((step) => step !== "write")).toEqual(["open", "sync", "rename", "sync folder"]);
  // The mask drops the file type bits: 0o100600 becomes 0o600, which lets the owner alone read and
  // write.
  expect((await stat(target)).mode & 0o777).toBe(0o600);

  steps.length = 0;
  await replaceFile(target, Buffer.from("new"), { fileSystem: observed(steps), platform: "win32" });
  expect(steps.at(-1)).toBe("rename");
});

// Four steps with three codes each make twelve cases.
test.each(
  (["open", "write", "sync", "rename"] as const).flatMap((step) =>
    ["ENOSPC", "EIO", "EPERM"].map((code) => ({ step, code })),
  ),
)("when $step fails with $code the old file stands alone, and the next write works", async (failing) => {
  await writeFile(target, "old");
  const write = replaceFile(target, Buffer.from("new"), { fileSystem: observed([], failing) });
  await expect(write).rejects.toMatchObject({ code: failing.code });
  expect(await readFile(target, "utf8")).toBe("old");
  // The single entry shows that no temporary file stayed behind either.
  expect(await readdir(folder.path)).toEqual(["state.bin"]);

  await replaceFile(target, Buffer.from("new"));
  expect(await readFile(target, "utf8")).toBe("new");
});

// In the second row every link fails with EPERM, so the same promises must hold without one.
describe.each([
  ["with hard links", undefined],
  ["without hard links", { step: "link", code: "EPERM" } as const],
])("a file created once, %s", (_name, failing) => {
  test("is never overwritten", async () => {
    const fileSystem = observed([], failing);
    expect(await createFileOnce(target, Buffer.from("first"), { fileSystem })).toBe(true);
    expect(await createFileOnce(target, Buffer.from("second"), { fileSystem })).toBe(false);
    expect(await readFile(target, "utf8")).toBe("first");
    expect(await readdir(folder.path)).toEqual(["state.bin"]);
  });
});

test("only what interrupted writes left is removed", async () => {
  // "notes.tmp" ends like a leftover but lacks the middle parts, such as "12" and "1700000000000".
  const kept = ["relay-state.json", "notes.tmp", "relay-state.json.unsupported-1-ab.backup"];
  const left = ["a.bin.12.1700000000000.tmp", "relay-state.json.7.0123456789ab.rollback.tmp"];
  for (const name of [...kept, ...left]) await writeFile(join(folder.path, name), "");
  await mkdir(join(folder.path, "browser"));
  await removeInterruptedWrites(folder.path);
  expect((await readdir(folder.path)).sort()).toEqual([...kept, "browser"].sort());
  // A folder that does not exist must not cause a rejection, which would fail the test.
  await removeInterruptedWrites(join(folder.path, "missing"));
});
