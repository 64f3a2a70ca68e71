/*
 * Measures what the sealed way to a desktop costs: for letters between two clients, for letters
 * while another phone loads a large file, and for a phone that returns after a restart. The setup
 * pairs three phones once and keeps their memories, from which typists, loader and returning phone
 * start later. Typists are child processes that take one task per line and answer with a list of
 * times. All tests share one desktop, which the last test kills and starts anew.
 */
import { type ChildProcessByStdio, spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { createInterface } from "node:readline";
import type { Readable, Writable } from "node:stream";
import { setTimeout } from "node:timers/promises";
import { type CloudRelay, createCloudRelay } from "@vantorel/cloud-relay";
import { Phone, type PhoneMemory } from "@vantorel/phone";
import {
  createSecureReconnectTranscript,
  NativeReconnectInitiator,
  NativeReconnectResponder,
} from "@vantorel/protocol/v2";
import { measure, median, percentile, ratio, temporaryFolder } from "@vantorel/testing";
import { bundle } from "@vantorel/testing/bundle";
import { startTestDevice } from "@vantorel/testing/nativeCrypto";
import { afterAll, beforeAll, expect, test } from "vitest";
import { DesktopWindow } from "../test/gateway/support/desktop.js";
import { buildDesktop, type DesktopProcess } from "../test/gateway/support/desktopProcess.js";
import type { TypistTask } from "./support/typist.js";

const MEGABYTE = 2 ** 20;

type Child = ChildProcessByStdio<Writable, Readable, null>;

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let cloud: CloudRelay;
/** Each in a process of its own: nobody waits for the others' work. */
let startDesktop: (port?: number) => Promise<DesktopProcess>;
let desktop: DesktopProcess;
/** Who types and who sees it, at either door. */
let typists: Record<"plain" | "sealed", readonly [Child, Child]>;
const children: Child[] = [];
let memories: PhoneMemory[];

beforeAll(async () => {
  folder = await temporaryFolder();
  cloud = await createCloudRelay({ port: 0 });
  const start = await buildDesktop(folder.path);
  // Each start gets the same folder, so a restarted desktop has the files of the one before it.
  // The port is given only for a restart.
  startDesktop = (port) => start({ folder: folder.path, cloudRelayUrl: cloud.url, port });
  desktop = await startDesktop();
  const window = await DesktopWindow.open({ port: desktop.port, folder: folder.path });
  memories = [];
  for (const digits of ["111111", "222222", "333333"]) {
    const phone = await Phone.start({ name: "Phone", cloudRelayUrl: cloud.url });
    await phone.pairByLink(await window.invite(digits));
    // Only the first phone stores the film; the loader, which starts from the third memory,
    // fetches it later.
    if (memories.length === 0) {
      const content = Buffer.alloc(16 * MEGABYTE, "~");
      await phone.storeAttachment("film", { name: "film", mimeType: "video/mp4", content });
    }
    phone.close();
    memories.push(phone.memory);
  }
  window.client.socket.terminate();
  // A missing memory becomes null in the JSON. Typists without one stand for the plain door, those
  // with one for the sealed door.
  const typist = (memory?: PhoneMemory) => run("typist", [desktop.port, memory]);
  typists = {
    plain: [await typist(), await typist()],
    sealed: [await typist(memories[0]), await typist(memories[1])],
  };
});
afterAll(async () => {
  for (const child of children) child.kill("SIGKILL");
  await desktop.kill();
  await cloud.close();
  await folder.remove();
});

/** Resolves when the program has said something. */
async function run(name: string, input: unknown): Promise<Child> {
  const program = await bundle(join(import.meta.dirname, `support/${name}.ts`), name, folder.path);
  const child = spawn(process.execPath, [program, JSON.stringify(input)], {
    stdio: ["pipe", "pipe", "inherit"],
  });
  children.push(child);
  // Stdout goes on flowing after this listener is gone, so what the loader keeps printing is
  // dropped and can't fill the pipe.
  await once(child.stdout, "data");
  return child;
}

async function ask({ stdin, stdout }: Child, task: TypistTask): Promise<number[]> {
  // A child may have only one task open at a time: a second call would take the same line for its
  // own answer.
  const lines = createInterface({ input: stdout });
  stdin.write(`${JSON.stringify(task)}\n`);
  const [line] = await once(lines, "line");
  lines.close();
  return JSON.parse(line);
}

/** How long each letter was on its way to the other client, in milliseconds. */
async function type(door: keyof typeof typists, length: number, count = 40): Promise<number[]> {
  const [writer, reader] = typists[door];
  // The reader is asked once the writer has answered. The subtraction needs both lists in the same
  // order and both processes on one clock: sent at 1000 and arrived at 1003 makes 3 ms.
  const sent = await ask(writer, { count, length });
  const arrived = await ask(reader, { count });
  return arrived.map((time, letter) => time - sent[letter]!);
}

/** In turns, so that both meet the machine in the same mood. */
async function compare(measured: () => Promise<number[]>, reference: () => Promise<number[]>) {
  // Ten rounds of 40 letters give 400 times for each side. The measured side comes first, and
  // callers unpack the result in that order.
  const times = [[], []] as [number[], number[]];
  for (let round = 0; round < 10; round++) {
    times[0].push(...(await measured()));
    times[1].push(...(await reference()));
  }
  return times;
}

test.each([0, 10_000, 100_000])(
  "among %i characters, a letter takes at most twice its time through the sealed door",
  async (length) => {
    // These 200 letters through each door go unrecorded, so that neither is measured cold.
    for (const door of ["plain", "sealed"] as const) await type(door, length, 200);
    const [sealed, plain] = await compare(
      () => type("sealed", length),
      () => type("plain", length),
    );
    const name = `A sealed letter among ${length} characters, ms`;
    ratio(`${name}, p95`, percentile(sealed, 0.95), percentile(plain, 0.95));
    expect(ratio(`${name}, p50`, median(sealed), median(plain), 2)).toBeLessThanOrEqual(2);
  },
);

test("a phone that receives 16 MiB doesn't slow the letters of the others", async () => {
  const loader = await run("loader", [cloud.url, memories[2]]);
  // The same loader runs in one round and is frozen in the next, so the sides differ in its work
  // and not in their setup. SIGKILL ends it even while it is stopped.
  const typeWhile = (signal: NodeJS.Signals) => () => {
    loader.kill(signal);
    return type("sealed", 0);
  };
  const [busy, idle] = await compare(typeWhile("SIGCONT"), typeWhile("SIGSTOP"));
  loader.kill("SIGKILL");
  const value = ratio("A letter while another phone receives 16 MiB, ms, p50", median(busy), median(idle), 2);
  expect(value).toBeLessThanOrEqual(2);
});

test("a phone is back soon after its desktop has started again", async () => {
  const [phone, host] = [await startTestDevice(), await startTestDevice()];
  const transcript = createSecureReconnectTranscript({
    sessionId: "session",
    initiatorDeviceId: "phone",
    responderDeviceId: "desktop",
    groupEpoch: 0,
  });
  // The yardstick is a whole reconnect handshake between two devices within this process, with no
  // relay in between.
  const handshakes = await measure(20, async () => {
    const initiator = new NativeReconnectInitiator(phone.native, transcript, host.fingerprintBase64);
    const responder = new NativeReconnectResponder(host.native, transcript, phone.fingerprintBase64);
    const { frame } = await initiator.accept(await responder.acceptRequest(await initiator.start()));
    await responder.acceptFinalization(frame);
  });
  const returns: number[] = [];
  for (let count = 0; count < 5; count++) {
    await desktop.kill();
    desktop = await startDesktop(desktop.port);
    // The clock starts when the desktop is up again, so its own start isn't counted. The phone has
    // its saved memory and isn't paired again.
    const start = performance.now();
    const back = await Phone.start({ name: "Phone", cloudRelayUrl: cloud.url, memory: memories[0] });
    while (back.status !== "online") await setTimeout(1);
    returns.push(performance.now() - start);
    back.close();
  }
  // This ratio has no limit; a phone that never gets online fails the test by its timeout.
  ratio("A phone's return after a restart, ms", median(returns), median(handshakes));
});
