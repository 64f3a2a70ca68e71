import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { rm, writeFile } from "node:fs/promises";
import { createServer } from "node:net";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { Phone, type PhoneOptions } from "@vantorel/phone";
import { temporaryFolder } from "@vantorel/testing";
import { bundle, bundleForPage } from "@vantorel/testing/bundle";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from "vitest";
import { WebSocket } from "ws";
import { trustCertificate } from "../src/start/cloudRelay.js";
import { buildApplication } from "./support/application.js";
import { freePort } from "./support/freePort.js";

let program: Awaited<ReturnType<typeof temporaryFolder>>;
let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let windowClient: string;
let port: number;
const running = new Set<ChildProcess>();
const phones: Phone[] = [];

beforeAll(async () => {
  program = await temporaryFolder();
  const support = join(import.meta.dirname, "support");
  [windowClient] = await Promise.all([
    bundleForPage(join(support, "page/windowClient.ts"), "bundle"),
    buildApplication(program.path),
    bundle(join(support, "drivenApplication.ts"), "application", program.path),
  ]);
});
afterAll(() => program.remove());
beforeEach(async () => {
  folder = await temporaryFolder();
  port = await freePort();
});
afterEach(async () => {
  for (const phone of phones.splice(0)) phone.close();
  for (const child of running) {
    child.kill("SIGKILL");
    await once(child, "exit");
  }
  await rm(folder.path, { recursive: true, force: true, maxRetries: 5 }); // the browser ends a moment later
});

/** A process of the application, and everything that it says to people. */
function launch(environment: NodeJS.ProcessEnv = {}) {
  const child = spawn(
    process.execPath,
    [join(program.path, "application.mjs"), program.path, folder.path, String(port)],
    { stdio: ["pipe", "pipe", "pipe"], env: { ...process.env, DISPLAY: "", ...environment } },
  );
  running.add(child);
  child.once("exit", () => running.delete(child));
  const said: string[] = [];
  child.stderr.on("data", (data: Buffer) => said.push(data.toString()));
  return { child, said };
}

/** Starts the application and gives what runs a script in the page of its live note. */
async function start(environment?: NodeJS.ProcessEnv) {
  const { child, said } = launch(environment);
  const answers = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
  const run = async <Value = unknown>(script: string): Promise<Value> => {
    child.stdin.write(`${JSON.stringify(script)}\n`);
    const { value: line, done } = await answers.next();
    if (done) throw new Error("The application has ended.");
    const { value, error } = JSON.parse(line);
    if (error) throw new Error(error);
    return value;
  };
  await run(`${windowClient};0`);
  return { child, run, said };
}

async function switchOn(name: string, options: Partial<PhoneOptions> = {}): Promise<Phone> {
  trustCertificate(readFileSync(join(folder.path, "data/cloud-relay/relay.crt"), "utf8"), port + 10_000);
  const cloudRelayUrl = `wss://127.0.0.1:${port + 10_000}/v2/connect`;
  const phone = await Phone.start({ name, cloudRelayUrl, ...options });
  phones.push(phone);
  return phone;
}

/** Of a phone that isn't in the network of the computer. */
const cloudOnly: PhoneOptions["createRawSocket"] = (url, protocols = []) => {
  if (url.startsWith("ws:")) throw new Error("Out of reach.");
  return new WebSocket(url, protocols, { perMessageDeflate: false });
};

test("a window and phones write together, also after the application was killed", {
  timeout: 60_000,
}, async () => {
  let { child, run } = await start();
  expect(await run("windowClient.open()")).toBe("");
  const near = await switchOn("Near");
  await near.pairByLink(await run("windowClient.invite('111111')"));
  const far = await switchOn("Far", { createRawSocket: cloudOnly });
  await run("windowClient.invite('222222')");
  await run("windowClient.approveNext()");
  await far.pairByCode("222222");
  expect(far.transport).toBe("cloud");

  await run("windowClient.write('window ')");
  await expect.poll(() => far.document.live.text).toBe("window ");
  far.write("phone ");
  await expect.poll(() => run("windowClient.text()")).toBe("window phone ");

  child.kill("SIGKILL");
  await once(child, "exit");
  near.write("offline ");
  ({ child, run } = await start());
  await expect.poll(() => [near.status, far.status], { timeout: 15_000 }).toEqual(["online", "online"]);
  expect(await run("windowClient.open()")).toBe("window phone offline ");
  await expect.poll(() => far.document.live.text).toBe("window phone offline ");
});

test("a start whose port is taken ends with one sentence", async () => {
  const other = createServer().listen(port, "127.0.0.1");
  await once(other, "listening");
  const { child, said } = launch();
  expect(await once(child, "close")).toEqual([1, null]);
  expect(said.join("")).toMatch(new RegExp(`\nPort ${port} can't be used .* VANTOREL_PORT.*\n$`));
  other.close();
});

describe("an installation whose key is lost", () => {
  /** What stands for the dialog: its exit code is the user's answer. */
  const answering = async (exitCode: number) => {
    await writeFile(join(folder.path, "zenity"), `#!/bin/sh\nexit ${exitCode}`, { mode: 0o755 });
    return { PATH: `${folder.path}:${process.env.PATH}` };
  };

  test("says so, changes nothing unless the user wants it, and works again after a reset", {
    timeout: 60_000,
  }, async () => {
    const first = await start();
    await first.run("windowClient.open()");
    await first.run("windowClient.write('typed')");
    const state = () => readFileSync(join(folder.path, "data/relay-state.json"), "utf8");
    await expect.poll(state).toContain("typed");
    first.child.kill("SIGTERM");
    await once(first.child, "exit");
    const saved = state();
    await rm(join(folder.path, "configuration/secret-store"));

    const kept = await start(await answering(1));
    expect(kept.said.join("")).toContain("This computer’s identity can’t be read.");
    await expect(kept.run("windowClient.open()")).rejects.toThrow("secure_local_profile_unavailable");
    kept.child.kill("SIGTERM");
    await once(kept.child, "exit");
    expect(state()).toBe(saved);

    // Its output closes with that of the process that takes over, which ends at once for want of input.
    await once(launch(await answering(0)).child, "close");
    const { run } = await start();
    expect(await run("windowClient.open()")).toBe("");
  });
});

test("a quit ends everything within seconds although the cloud relay never answers", async () => {
  const silent = createServer().listen(0, "127.0.0.1");
  await once(silent, "listening");
  const { port: silentPort } = silent.address() as { port: number };
  await writeFile(
    join(folder.path, "cloud-relay-public-config.generated.json"),
    JSON.stringify({ cloudRelayUrl: `wss://127.0.0.1:${silentPort}/v2/connect` }),
  );
  const { child, run } = await start();
  await run("windowClient.open()");
  run("windowClient.invite('111111')").catch(() => {});
  await once(silent, "connection");
  const started = performance.now();
  child.kill("SIGTERM");
  expect(await once(child, "exit")).toEqual([0, null]);
  expect(performance.now() - started).toBeLessThan(3000);
  silent.close();
});
