/*
 * Measures the shell as ratios, each failing above its limit: a message round trip against a plain
 * loopback socket, start-up against the browser alone, and the memory of two windows against that
 * of one. One shell, opened before the tests, holds the windows for the first and last and lends
 * its display to the second, which starts and ends a fresh shell and a fresh browser in each run.
 */
import { execFileSync, spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { chromiumPath, median, ratio, temporaryFolder } from "@vantorel/testing";
import { afterAll, beforeAll, expect, test } from "vitest";
import { WebSocketServer } from "ws";
import { openShell, type TestShell } from "../test/openShell.js";
import { htmlPage, PAGE, windowOptions } from "../test/pages.js";

let opened: TestShell;
beforeAll(async () => {
  opened = await openShell();
  opened.shell.servePages(async () => htmlPage("<h1>Page</h1>"));
  opened.shell.handle("echo", (_sender, data) => data);
});
afterAll(() => opened.close());

test("44 KB there and back against a bare loopback socket", async () => {
  const window = opened.shell.openWindow(windowOptions());
  await window.load(PAGE);
  const bare = new WebSocketServer({ host: "127.0.0.1", port: 0, perMessageDeflate: false });
  bare.on("connection", (socket) => socket.on("message", (data) => socket.send(data)));
  await new Promise((done) => bare.once("listening", done));
  const { port } = bare.address() as AddressInfo;
  // The script runs inside the page, so both ways share one clock and the same 45,056 random
  // bytes. They take turns within each run, so a slow spell touches both; the first 100 of 600
  // runs only warm up, which leaves 500 times for each median.
  const times = (await window.evaluate(`(async () => {
    const data = crypto.getRandomValues(new Uint8Array(44 * 1024));
    const socket = new WebSocket("ws://127.0.0.1:${port}");
    socket.binaryType = "arraybuffer";
    await new Promise((done) => { socket.onopen = done; });
    const calls = {
      request: () => bridge.request("echo", data),
      bare: () => new Promise((done) => { socket.onmessage = done; socket.send(data); }),
    };
    const times = { request: [], bare: [] };
    for (let run = 0; run < 600; run++)
      for (const [name, call] of Object.entries(calls)) {
        const start = performance.now();
        await call();
        if (run >= 100) times[name].push(performance.now() - start);
      }
    return [times.request, times.bare];
  })()`)) as [number[], number[]];
  for (const socket of bare.clients) socket.terminate();
  bare.close();
  expect(ratio("44 KB there and back, ms", median(times[0]), median(times[1]), 3)).toBeLessThanOrEqual(3);
  window.close();
});

test("start to the first script of a page, against the browser alone", async () => {
  const environment = { ...process.env, DISPLAY: opened.display!.name };
  const times = { shell: [] as number[], browser: [] as number[] };
  // Five starts of each, in turn: the median is the third of the sorted times, so two outliers
  // can't move it.
  for (let run = 0; run < 5; run++) {
    times.shell.push(await startShell(environment));
    times.browser.push(await startBrowser(environment));
  }
  const [own, bare] = [times.shell, times.browser].map(median);
  expect(ratio("start to the first script, ms", own!, bare!, 2)).toBeLessThanOrEqual(2);
});

async function startShell(environment: NodeJS.ProcessEnv): Promise<number> {
  const start = performance.now();
  const { shell, close } = await openShell({ environment });
  // Registered before the page loads, so that its request finds a handler.
  const ran = new Promise((done) => shell.handle("ran", done));
  shell.servePages(async () => htmlPage("<script>bridge.request('ran')</script>"));
  // Not awaited: the clock stops at the script's request, wherever the load stands by then.
  void shell.openWindow(windowOptions()).load(PAGE);
  await ran;
  const time = performance.now() - start;
  await close();
  return time;
}

async function startBrowser(environment: NodeJS.ProcessEnv): Promise<number> {
  const profile = await temporaryFolder();
  // Replaced once the browser has been spawned; no request can be handled in between, as that
  // stretch runs without an await.
  let ran = () => {};
  const server = createServer(({ url }, response) => {
    if (url === "/ran") ran();
    response.setHeader("content-type", "text/html");
    response.end("<script>fetch('/ran')</script>");
  }).listen(0, "127.0.0.1");
  await new Promise((done) => server.once("listening", done));
  const { port } = server.address() as AddressInfo;
  // The profile and the listening server are ready by now, so only the browser's own start is
  // timed.
  const start = performance.now();
  const flags = ["--no-first-run", "--no-sandbox", "--test-type", `--user-data-dir=${profile.path}`];
  const browser = spawn(chromiumPath(), [...flags, `--app=http://127.0.0.1:${port}/`], {
    env: environment,
    stdio: "ignore",
  });
  await new Promise<void>((done) => {
    ran = done;
  });
  const time = performance.now() - start;
  // Listens before the kill, and waits for the exit so that the profile isn't removed under a
  // running process.
  const ended = new Promise((done) => browser.once("exit", done));
  browser.kill();
  await ended;
  server.closeAllConnections();
  server.close();
  await profile.remove();
  return time;
}

test("memory of a second window", async () => {
  const memory: number[] = [];
  // The first window stays open, so the second measurement covers both: after 300 MiB for one, two
  // may take up to 390.
  for (let count = 0; count < 2; count++) {
    const window = opened.shell.openWindow(windowOptions());
    await window.load(PAGE);
    await window.reveal();
    memory.push(memoryOfChildren(process.pid));
  }
  expect(ratio("two windows against one, MiB", memory[1]!, memory[0]!, 1.3)).toBeLessThanOrEqual(1.3);
});

/** Memory of all that a process has started; what several share is counted once. */
function memoryOfChildren(root: number): number {
  const children = new Map<number, number[]>();
  // The list includes `ps` itself, which has ended before its memory is read and so adds 0.
  for (const line of execFileSync("ps", ["-eo", "pid=,ppid="]).toString().trim().split("\n")) {
    const [pid = 0, parent = 0] = line.trim().split(/\s+/).map(Number);
    children.set(parent, [...(children.get(parent) ?? []), pid]);
  }
  // Leaves out the process it is given. With 10 under 1, and 11 and 12 under 10, `sum(1)` adds up
  // 10, 11 and 12.
  const sum = (pid: number): number =>
    (children.get(pid) ?? []).reduce((total, child) => total + proportionalMemory(child) + sum(child), 0);
  return sum(root);
}

function proportionalMemory(pid: number): number {
  try {
    // Pss splits shared pages among the processes that map them: 30 MiB shared by three count as
    // 10 in each. The value is in kB, so 204800 gives 200 MiB.
    const kilobytes = /^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, "utf8"))?.[1];
    return Number(kilobytes ?? 0) / 1024;
  } catch {
    return 0; // it has ended meanwhile
  }
}
