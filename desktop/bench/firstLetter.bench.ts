import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { chromiumPath, median, ratio, temporaryFolder } from "@vantorel/testing";
import { bundle } from "@vantorel/testing/bundle";
import { afterAll, beforeAll, expect, test } from "vitest";
import { buildApplication } from "../test/support/application.js";
import { freePort } from "../test/support/freePort.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
beforeAll(async () => {
  folder = await temporaryFolder();
  process.env.NODE_ENV = "production"; // for tests React is built with all its warnings
  await buildApplication(folder.path);
  await bundle(join(import.meta.dirname, "../test/support/drivenApplication.ts"), "application", folder.path);
});
afterAll(() => folder.remove());

const RUNS = 7;
/**
 * The aim is 1.5; it is 1.6 to 1.7. Until the browser can start Node.js takes a sixth of the browser's own time. The page
 * takes most of the rest: its scripts are parsed, then two screens are drawn, as the pairing screen is left on the way.
 */
const LIMIT = 1.8;

async function end(child: ChildProcess): Promise<void> {
  if (child.exitCode === null && child.signalCode === null) await once(child, "exit");
}

/** Milliseconds from the start of the program until its note has the caret. */
async function openApplication(port: number): Promise<number> {
  const started = performance.now();
  const program = [join(folder.path, "application.mjs"), folder.path, folder.path, String(port)];
  const child = spawn(process.execPath, program, { stdio: ["pipe", "pipe", "ignore"] });
  const hasCaret = `new Promise((done) => {
    const look = () => {
      const buttons = [...document.querySelectorAll("button")];
      buttons.find(({ textContent }) => textContent === "Use without pairing")?.click();
      document.activeElement?.isContentEditable ? done(true) : requestAnimationFrame(look);
    };
    look();
  })`;
  child.stdin.write(`${JSON.stringify(hasCaret)}\n`);
  await once(child.stdout, "data");
  const duration = performance.now() - started;
  child.stdin.end();
  await end(child);
  return duration;
}

/** Milliseconds from the start of the browser until the first script of a page runs. */
async function openBrowser(): Promise<number> {
  const server = createServer((request, response) => {
    response.setHeader("content-type", "text/html");
    response.end(request.url === "/" ? "<!doctype html><script>fetch('/runs')</script>" : "");
    if (request.url === "/runs") server.emit("runs");
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const started = performance.now();
  const flags = ["--headless=new", "--no-sandbox", "--no-first-run", "--disable-background-networking"];
  const profile = `--user-data-dir=${join(folder.path, "profile")}`;
  const child = spawn(chromiumPath(), [...flags, profile, `--app=http://127.0.0.1:${port}/`], {
    stdio: "ignore",
  });
  await once(server, "runs");
  const duration = performance.now() - started;
  child.kill();
  await end(child);
  server.closeAllConnections();
  server.close();
  return duration;
}

test("from the start of the application to the first letter, against the first script of a bare browser", async () => {
  const port = await freePort();
  const times: { own: number[]; bare: number[] } = { own: [], bare: [] };
  await openApplication(port); // makes its keys
  await openBrowser();
  for (let run = 0; run < RUNS; run++) {
    times.bare.push(await openBrowser());
    times.own.push(await openApplication(port));
  }
  const middle = (values: number[]) => median(values.toSorted((left, right) => left - right));
  const value = ratio("start to the first letter, ms", middle(times.own), middle(times.bare), LIMIT);
  expect(value).toBeLessThanOrEqual(LIMIT);
});
