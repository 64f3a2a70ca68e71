/*
 * Builds the stand-alone service and runs it as a process of its own, so that its memory, file
 * handles and exit can be observed from outside. `beforeAll` builds once into a temporary folder;
 * `start` sets the `service` and `url` that the helpers read. The last test replaces the process
 * with a new one on the same data folder, and `afterAll` ends whichever is current.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { processEnd, temporaryFolder } from "@vantorel/testing";
import { build } from "vite";
import { afterAll, beforeAll, expect, test } from "vitest";
import { WebSocket } from "ws";
import { desktop, phone, protocolsOf, token } from "./device.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let service: ChildProcess;
let url: string;

async function start(): Promise<void> {
  const data = join(folder.path, "data");
  service = spawn(process.execPath, [join(folder.path, "built", "main.js"), "--port", "0", "--data", data], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  let printed = "";
  // Output comes in pieces that may split a word, so they are joined before the search. The
  // address has to be printed before the marker; if the service ends without printing it, there is
  // no match and `start` throws.
  for await (const piece of service.stdout!) {
    printed += piece;
    if (printed.includes("NODE_EXTRA_CA_CERTS")) break;
  }
  url = /wss:\S+/.exec(printed)![0];
}

beforeAll(async () => {
  folder = await temporaryFolder();
  await build({
    configFile: join(import.meta.dirname, "..", "vite.config.ts"),
    build: { outDir: join(folder.path, "built") },
    logLevel: "error",
  });
  await start();
});
afterAll(async () => {
  service.kill();
  await processEnd(service);
  await folder.remove();
});

const connect = async (peer: string, session = desktop.session) => {
  const ca = readFileSync(join(folder.path, "data", "relay.crt"));
  const socket = new WebSocket(url, protocolsOf({ ...desktop, session, peer }), { ca });
  // `once` rejects on an error before the opening. This handler is for later ones, which would be
  // thrown if nobody listened.
  socket.on("error", () => {});
  await once(socket, "open");
  return socket;
};
const handles = () => readdirSync(`/proc/${service.pid}/fd`).length;
const megabytes = () =>
  Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${service.pid}/status`, "utf8"))![1]) / 1024;

test.runIf(process.platform === "linux")(
  "memory and file handles stay bounded while sockets come, go and never read",
  async () => {
    const handlesBefore = handles();
    const memoryBefore = megabytes();
    const frame = Buffer.alloc(65_536);
    const greedy: WebSocket[] = [];
    for (const letter of "abcd") {
      const deaf = await connect(phone.peer, token(letter));
      const loud = await connect(desktop.peer, token(letter));
      deaf.pause();
      // 1024 × 65,536 bytes are 64 MiB for each room, whose other end has stopped reading.
      for (let index = 0; index < 1024; index++) loud.send(frame);
      greedy.push(deaf, loud);
    }
    const visitors = await Promise.all(
      [..."efghijklmnopqrstuvwxyz"].map((room) => connect(phone.peer, token(room))),
    );
    for (const visitor of visitors) visitor.terminate();
    await new Promise((resolve) => setTimeout(resolve, 500));
    // Of the 256 MiB that were sent at most 4 in each of the 4 rooms may wait, and what is on its way.
    expect(megabytes() - memoryBefore).toBeLessThan(128);
    for (const socket of greedy) socket.terminate();
    // Polled, as the service notices the cut connections a little later.
    await expect.poll(handles).toBeLessThanOrEqual(handlesBefore + 2);
  },
);

test("the service stops when it is asked to, and keeps its certificate", async () => {
  const certificate = () => readFileSync(join(folder.path, "data", "relay.crt"), "utf8");
  const first = certificate();
  const socket = await connect(phone.peer);
  service.kill("SIGTERM");
  // Both waits begin together, as a wait begun after its event would never end. Code 0 means that
  // the service exited by itself; death by the signal would give null.
  const [[code]] = await Promise.all([once(service, "exit"), once(socket, "close")]);
  expect(code).toBe(0);
  await start();
  expect(certificate()).toBe(first);
});
