/*
 * Runs the real `start` command in a temporary copy of the scripts, where PATH leads only to small
 * shell scripts that play npm, sudo and apt-get. One test checks the sentence with which each
 * failed setup ends, the other that simultaneous starts share one installation.
 */
import { execFile, spawnSync } from "node:child_process";
import { cp, mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "@vantorel/testing";
import { expect, test } from "vitest";

const root = join(import.meta.dirname, "../..");
/**
 * Sets its own PATH, since the clone's has no `mkdir`. The folder must exist because setup writes
 * its stamp there once npm succeeds.
 */
const npm = "PATH=/usr/bin:/bin mkdir -p node_modules";

/** A clone on a machine that has nothing but these programs. */
async function makeClone(programs: Readonly<Record<string, string>>) {
  const folder = await temporaryFolder();
  const path = join(folder.path, "programs");
  await mkdir(path);
  for (const [name, script] of Object.entries(programs))
    await writeFile(join(path, name), `#!/bin/sh\n${script}`, { mode: 0o755 });
  // The scripts take the folder above their own as the root, so the copies install into the clone.
  // The lock file is needed for its hash.
  await cp(join(root, "scripts"), join(folder.path, "scripts"), { recursive: true });
  await cp(join(root, "package-lock.json"), join(folder.path, "package-lock.json"));
  return { folder, path };
}

test.each([
  ["an old Node.js", {}, ["--no-experimental-require-module"], "Please install Node.js 22.12 or newer"],
  ["no npm", {}, [], "Please install npm"],
  ["packages that can't be fetched", { npm: "exit 1" }, [], "The npm packages could not be installed"],
  [
    "another Linux",
    { npm },
    [],
    "Please install chromium openssl xclip zenity with this system's package manager",
  ],
  [
    "no right to install programs",
    { npm, sudo: "exit 1", "apt-get": "exit 1" },
    [],
    "Please run `apt-get install chromium openssl xclip zenity` as administrator",
  ],
])("a start with %s ends with what to do", async (_name, programs, options, sentence) => {
  // The cases get further one by one. As root, the last skips sudo and fails at the installation,
  // with the same sentence.
  const { folder, path } = await makeClone(programs);
  const start = () => {
    const args = [...options, join(folder.path, "scripts/run.mjs"), "start"];
    const { status, stderr } = spawnSync(process.execPath, args, { env: { PATH: path }, encoding: "utf8" });
    return [status, stderr];
  };
  // Without the `m` flag, `^` and `$` hold for the whole output, and `.` stops at a line break:
  // stderr is exactly one line.
  const outcome = [1, expect.stringMatching(new RegExp(`^${sentence}.*\n$`))];
  expect(start()).toEqual(outcome);
  // But for the old Node.js, the first start exits while it holds `dist/.lock`, so this one must
  // also clear that away.
  expect(start()).toEqual(outcome); // what was left half done doesn't pass for done
  await folder.remove();
});

test("of two first starts at the same moment, one sets up what both need, also after one that was killed", async () => {
  // Leaves one line for each run, and takes long enough for the other start to meet the lock.
  const slowNpm = "PATH=/usr/bin:/bin; echo npm >> installations; sleep 0.5; mkdir -p node_modules";
  const { folder, path } = await makeClone({ npm: slowNpm });
  // The process has ended by the time `spawnSync` returns, so a lock with its id counts as
  // abandoned.
  const { pid } = spawnSync(process.execPath, ["--version"]);
  await mkdir(join(folder.path, "dist"));
  await writeFile(join(folder.path, "dist/.lock"), String(pid));
  const start = () =>
    new Promise<string>((done) => {
      const args = [join(folder.path, "scripts/run.mjs"), "start"];
      execFile(process.execPath, args, { env: { PATH: path } }, (_error, _stdout, stderr) => done(stderr));
    });
  const nextStep = expect.stringMatching(/^Please install chromium/);
  // Both get past npm to the next missing thing, so the one that waited did go on.
  expect(await Promise.all([start(), start()])).toEqual([nextStep, nextStep]);
  expect(await readFile(join(folder.path, "installations"), "utf8")).toBe("npm\n");
  await folder.remove();
});
