/*
 * Runs the shell mostly as whole processes and checks what starting, ending, crashing and starting
 * again do to each other. The small application is bundled once; `start` spawns it and collects
 * its output, `said` waits for a line and `ended` for the exit code. The display and the bundle
 * serve all tests, while the data folder is new for each. Starts that share this folder count as
 * the same application, which is how a test makes a second start meet the first.
 */
import { type ChildProcess, execFile, spawn } from "node:child_process";
import { mkdir, rm, stat, symlink, writeFile } from "node:fs/promises";
import { Server } from "node:net";
import { hostname } from "node:os";
import { promisify } from "node:util";
import { type Display, openDisplay, temporaryFolder } from "@vantorel/testing";
import { bundle } from "@vantorel/testing/bundle";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createChromiumShell } from "../src/index.js";
import { claimInstance } from "../src/system/instanceLock.js";
import { openShell } from "./openShell.js";
import { PAGE, windowOptions } from "./pages.js";

let display: Display;
let program: Awaited<ReturnType<typeof temporaryFolder>>;
let data: Awaited<ReturnType<typeof temporaryFolder>>;
const running = new Set<ChildProcess>();

beforeAll(async () => {
  [display, program] = await Promise.all([openDisplay(), temporaryFolder()]);
  await bundle(`${import.meta.dirname}/application.ts`, "application", program.path);
});
// One for each test: what a failed one leaves running would hold the lock of the others'.
beforeEach(async () => {
  data = await temporaryFolder();
});
afterEach(async () => {
  // SIGKILL also ends the process that the test of a hanging start has stopped, which couldn't act
  // on a SIGTERM.
  for (const child of running) child.kill("SIGKILL");
  await data.remove();
});
afterAll(async () => {
  await display.close();
  await program.remove();
});

interface Application {
  process: ChildProcess;
  lines: string[];
  said(line: string): Promise<void>;
  ended: Promise<number | null>;
}

/**
 * The given environment is laid over that of the tests, so an empty DISPLAY hides the one they run
 * with.
 */
function start(mode = "", environment: NodeJS.ProcessEnv = { DISPLAY: display.name }): Application {
  const child = spawn(process.execPath, [`${program.path}/application.mjs`, data.path, mode], {
    env: { ...process.env, ...environment },
    stdio: ["ignore", "pipe", "inherit"],
  });
  running.add(child);
  const lines: string[] = [];
  // One chunk may bring several lines.
  child.stdout.on("data", (text: Buffer) => lines.push(...text.toString().trim().split("\n")));
  return {
    process: child,
    lines,
    said: (line) => expect.poll(() => lines, { interval: 10 }).toContain(line),
    ended: new Promise((done) =>
      child.once("close", (code) => {
        // On `close`, unlike `exit`, the output has been read to its end, so `lines` is complete
        // for whoever awaits `ended`. The code is null when a signal ended the process.
        running.delete(child);
        done(code);
      }),
    ),
  };
}

/** Those of browsers: a sentence of ours on the screen outlives the start that it is about. */
const shownWindows = async () => {
  const { stdout } = await promisify(execFile)("wmctrl", ["-lx"], {
    env: { ...process.env, DISPLAY: display.name },
  });
  return stdout.split("\n").filter((line) => line && !line.includes("zenity"));
};

test("a second start tells the first one and ends; a quit that is held back goes on when asked again", async () => {
  const first = start("slow");
  await first.said("loaded");
  const second = start();
  expect(await second.ended).toBe(0);
  expect(second.lines).toEqual(["quit"]);
  await first.said("second-start");
  // The signal leads to the first before-quit, which is held back; 50 ms later the application
  // calls quit itself, and the second one goes through to closing and quit.
  first.process.kill("SIGTERM");
  expect(await first.ended).toBe(0);
  expect(first.lines.slice(-4)).toEqual(["before-quit", "before-quit", "closing", "quit"]);
});

test("the windows go with a killed main process, and the next start finds everything free", async () => {
  const first = start();
  await first.said("loaded");
  await expect.poll(shownWindows).toHaveLength(1);
  first.process.kill("SIGKILL");
  // Starts at once in the same data folder, without waiting for the killed one's browser to go.
  const next = start();
  await next.said("loaded");
  // One window, not two: that of the killed process must have gone.
  await expect.poll(shownWindows).toHaveLength(1);
  next.process.kill("SIGTERM");
  expect(await next.ended).toBe(0);
});

test("a relaunch starts the same command again once everything has closed", async () => {
  const { lines, ended } = start("relaunch");
  // The successor isn't the child that `start` spawned, so its number is known only from the line
  // it prints; until then this is 0.
  const successor = () => Number(/process (\d+)/.exec(lines.join("\n"))?.[1] ?? 0);
  await expect.poll(successor).toBeGreaterThan(0);
  process.kill(successor(), "SIGTERM");
  await ended; // when the output has closed, that is after the successor
  const once = ["loaded", "before-quit", "closing", "quit"];
  // The successor writes to the same output: it loads, finds the mark, prints its number and then
  // closes on the SIGTERM.
  expect(lines).toEqual([...once, "loaded", `process ${successor()}`, ...once.slice(1)]);
});

test("of many starts at once one wins, whatever the last owner has left, and only the user can take part", async () => {
  const { path, remove } = await temporaryFolder();
  // All rounds use one folder, so each later one meets what the release before it has left.
  for (let round = 0; round < 10; round++) {
    let knocks = 0;
    const claims = await Promise.all(Array.from({ length: 8 }, () => claimInstance(path, () => knocks++)));
    const [owner, ...others] = claims.filter((lock) => lock !== null);
    expect(others).toEqual([]);
    // Of eight claims seven lose, and each must have reached the owner at least once.
    expect(knocks).toBeGreaterThanOrEqual(7);
    owner!.release();
  }
  // Masks the rights of the group and of others: 0o600 gives 0, while 0o644 would give 0o044.
  expect((await stat(`${path}/instance`)).mode & 0o077).toBe(0);
  await remove();
});

test("a second start ends with a reason when the first one hangs", async () => {
  const first = start();
  await first.said("loaded");
  // A stopped process keeps its lock and its socket but answers nothing. The second start must
  // give up with 1, where an answered one ends with 0.
  first.process.kill("SIGSTOP");
  expect(await start().ended).toBe(1);
});

/**
 * Plays a browser that refuses a command: it writes an error for the request with id 3 to
 * descriptor 4, ended by a zero character as messages on the pipe are. The sleep keeps it alive,
 * so that the start fails for this answer and not because the process ended.
 */
const TOO_OLD = `#!/bin/sh
printf '{"id":3,"error":{"message":"Unknown permission type"}}\\000' >&4
exec sleep 60`;

test.each([
  ["is missing", null, "ENOENT"],
  ["is too old", TOO_OLD, "too old"],
])("a browser that %s closes the window, says so and fails the start", async (name, script, reason) => {
  const chromium = `${program.path}/${name}`;
  // Without a script nothing is written, and starting a path that doesn't exist gives ENOENT.
  if (script) await writeFile(chromium, script, { mode: 0o755 });
  const { shell, logged, ended } = await openShell({ headless: true, chromium });
  shell.on("all-closed", () => shell.quit());
  await expect(shell.openWindow(windowOptions()).load(PAGE)).rejects.toThrow("closed");
  expect(await ended).toBe(1);
  expect(logged.join("\n")).toContain(reason);
});

// The first data folder lies below a regular file, this test itself, so it can't be created
// whatever rights the user has.
test.each([
  [
    "no room for its files",
    { userData: `${import.meta.dirname}/process.test.ts/data` },
    /can't store anything in .*: not a directory\.$/,
  ],
  [
    "a key ring that doesn't answer",
    { keyRing: { lookup: () => Promise.reject(new Error("no answer.")), store: async () => {} } },
    /can't be read or made: no answer\.$/,
  ],
])("a start with %s ends with one sentence", async (_name, options, sentence) => {
  const logged: string[] = [];
  const exitCode = await new Promise((exit) => {
    const log = (text: string) => void logged.push(text);
    const configuration = `${data.path}/unused`;
    const own = { userData: data.path, configuration, headless: true, log, exit };
    // Called directly, as `openShell` returns only after `ready`. The case's options come last and
    // replace the usual data folder or add the key ring.
    createChromiumShell({ bridgeScript: "", version: "1", ...own, ...options });
  });
  // Compared as one value, so that a wrong exit code shows the logged text as well.
  expect([exitCode, logged]).toEqual([1, [expect.stringMatching(sentence)]]);
});

// The lock is a symbolic link whose target names the host and process of its owner. The first
// owner is on another host, where its number says nothing about processes here; the second is on
// this host but can't be running.
test.each([
  "elsewhere-1",
  `${hostname()}-4194305`, // above the highest number of a process
])("what a crashed browser has left, locked by %s, holds nobody up and goes", async (owner) => {
  const [profile, temporary] = [`${data.path}/data/browser`, `${data.path}/temporary`];
  for (const folder of [profile, temporary]) await mkdir(folder, { recursive: true });
  await writeFile(`${temporary}/SingletonSocket`, "");
  // The socket link leads out of the profile, and the folder it points into must be cleared away
  // too, as the last line checks.
  await symlink(`${temporary}/SingletonSocket`, `${profile}/SingletonSocket`);
  await symlink(owner, `${profile}/SingletonLock`);
  await start().said("loaded");
  await expect(stat(temporary)).rejects.toThrow("ENOENT");
});

test("a browser whose profile is damaged doesn't bother the user with it", async () => {
  const profile = `${data.path}/data/browser/Default`;
  await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  // Folders stand where the browser keeps database files, and each holds another folder, so they
  // can be neither opened as files nor removed as empty.
  for (const name of ["History", "Web Data"]) await mkdir(`${profile}/${name}/no file`, { recursive: true });
  const next = start();
  await next.said("loaded");
  // A message of the browser about its profile would be a second window.
  await expect.poll(shownWindows).toHaveLength(1);
  next.process.kill("SIGTERM");
  expect(await next.ended).toBe(0);
});

test("without a display it ends at once", async () => {
  expect(await start("", { DISPLAY: "" }).ended).toBe(1);
});

test("further starts that can't be answered don't end the application", async () => {
  // The spy still calls the real `listen`; it only records on which server, as the lock doesn't
  // hand that out.
  const listen = vi.spyOn(Server.prototype, "listen");
  const lock = await claimInstance(data.path, () => {});
  const [listener] = listen.mock.contexts as Server[];
  listen.mockRestore();
  const fail = () => listener!.emit("error", new Error("accept EMFILE"));
  // `emit` returns true when somebody listens, and throws for an `error` that nobody handles. The
  // second call shows that the handler stays after the first.
  expect([fail(), fail()]).toEqual([true, true]);
  lock!.release();
});
