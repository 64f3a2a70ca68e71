import { spawn } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { chromiumPath, median, processEnd, ratio, temporaryFolder } from "@vantorel/testing";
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
 * Held where a bare browser takes ten times as long as Node.js to start. Where it shows a page after 150 ms, the ratio is
 * 2.1: Node.js and the program's first files take 70 ms until the browser can start, which is as fast as the bare one
 * then, and the page takes 100 ms to read its scripts and to draw.
 */
const LIMIT = 1.5;

/** Ends when the note has the caret. */
const WAIT_FOR_CARET = `new Promise((done) => {
  const look = () => {
    const buttons = [...document.querySelectorAll("button")];
    buttons.find(({ textContent }) => textContent === "Use without pairing")?.click();
    document.activeElement?.isContentEditable ? done(true) : requestAnimationFrame(look);
  };
  look();
})`;

/** Who has a pin on the board is no longer asked for other devices first. */
const SAVE_PIN = `new Promise((done) => {
  document.execCommand("insertText", false, "Milk");
  const look = () => {
    document.querySelector('[aria-label="Save pin"]')?.click();
    document.activeElement?.textContent.includes("Milk") ? setTimeout(look, 50) : setTimeout(done, 1000, true);
  };
  look();
})`;

/** Milliseconds from the start of the program until the first script has ended in its page. */
async function runApplication(port: number, ...scripts: string[]): Promise<number> {
  const started = performance.now();
  const program = [join(folder.path, "application.mjs"), folder.path, folder.path, String(port)];
  const child = spawn(process.execPath, program, { stdio: ["pipe", "pipe", "ignore"] });
  let duration = 0;
  for (const script of scripts) {
    child.stdin.write(`${JSON.stringify(script)}\n`);
    await once(child.stdout, "data");
    duration ||= performance.now() - started;
  }
  child.stdin.end();
  await processEnd(child);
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
  await processEnd(child);
  server.closeAllConnections();
  server.close();
  return duration;
}

test("from the start of the application to the first letter, against the first script of a bare browser", async () => {
  const port = await freePort();
  const times: { own: number[]; bare: number[] } = { own: [], bare: [] };
  await runApplication(port, WAIT_FOR_CARET, SAVE_PIN); // makes its keys as well
  await openBrowser();
  for (let run = 0; run < RUNS; run++) {
    times.bare.push(await openBrowser());
    times.own.push(await runApplication(port, WAIT_FOR_CARET));
  }
  const value = ratio("start to the first letter, ms", median(times.own), median(times.bare), LIMIT);
  expect(value).toBeLessThanOrEqual(LIMIT);
});
