import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { parseSecurePairingInvitationUrl } from "@vantorel/protocol/v2";
import { median, ratio, temporaryFolder } from "@vantorel/testing";
import { bundle } from "@vantorel/testing/bundle";
import { afterEach, beforeEach, expect, test } from "vitest";
import { hello, TestClient } from "../test/support/relay.js";
import type { Computer } from "./support/computer.js";

const LETTERS = 400;
/** A relay runs for days: it is measured once its code has been compiled. */
const LETTERS_UNTIL_COMPILED = 6000;
/** Then the note is begun anew: what is measured is the way of a letter, not of a long text. */
const LONGEST_NOTE = 200;
/** Nobody types faster. Without a pause, a letter would wait for the disk that has the ones before it. */
const PAUSE_MS = 10;
/** Two relays merge each letter and note it, and between them it is sealed and goes through the cloud. */
const MOST = 3;

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
const processes: ChildProcess[] = [];
beforeEach(async () => {
  folder = await temporaryFolder();
});
afterEach(async () => {
  await Promise.all(processes.splice(0).map((child) => child.kill() && once(child, "exit")));
  await folder.remove();
});

/** Starts a program in a process of its own and returns what it prints first. Fails when it ends without a word. */
async function run(program: string, input?: Computer): Promise<string> {
  const child = spawn(process.execPath, [program, JSON.stringify(input ?? null)], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  processes.push(child);
  const ended = once(child, "exit").then(() => Promise.reject(new Error(`${program} has ended.`)));
  const [printed] = await Promise.race([once(child.stdout, "data"), ended]);
  return String(printed).trim();
}

async function open(port: number, clientId: string) {
  const client = await TestClient.connect(port);
  client.send(hello(clientId));
  const { document } = await client.next("snapshot");
  return Object.assign(client, { document, clientId });
}
type Window = Awaited<ReturnType<typeof open>>;

/** Resolves when the window shows this in the live note. */
async function waitFor(window: Window, text: string): Promise<void> {
  do window.document = (await window.next("document:updated")).document;
  while (window.document.live.text !== text);
}

/** Milliseconds from a letter that one window sends until the other one has it. */
async function typeLetter([reader, writer]: readonly [Window, Window]): Promise<number> {
  const { clientId, document } = writer;
  const known = document.live.text.length < LONGEST_NOTE ? document.live.text : "";
  const live = { ...document.live, text: `${known}x`, updatedAt: Date.now() };
  const update = { document: { ...document, live, active: live }, baseDocument: document };
  const start = performance.now();
  writer.send({ type: "document:update", code: "123456", clientId, ...update });
  await waitFor(reader, live.text);
  const time = performance.now() - start;
  await waitFor(writer, live.text);
  return time;
}

test("a letter reaches another desktop without a wait that anybody notices", async () => {
  const [computer, cloudRelay] = await Promise.all(
    ["computer", "cloudRelay"].map((name) =>
      bundle(join(import.meta.dirname, `support/${name}.ts`), name, folder.path),
    ),
  );
  const startRelay = async (name: string, cloudRelayUrl?: string) => {
    const place = join(folder.path, name);
    await mkdir(place);
    const { deviceCredential } = hello(name);
    return Number(await run(computer!, { folder: place, deviceCredential, cloudRelayUrl }));
  };
  const port = await startRelay("alone");
  const inside = [await open(port, "reader"), await open(port, "writer")] as const;

  const cloudRelayUrl = await run(cloudRelay!);
  const startDesktop = async (name: string) => open(await startRelay(name, cloudRelayUrl), name);
  const between = [
    await startDesktop("desktop-number-two"),
    await startDesktop("desktop-number-one"),
  ] as const;
  const [two, one] = between;
  one.send({ type: "pairing:invite", code: "123456", clientId: one.clientId, inviteCode: "222222" });
  const { pairingUrl } = await one.next("pairing:invite:ready");
  const invitation = parseSecurePairingInvitationUrl(pairingUrl!);
  two.send({ type: "group:join", code: "123456", clientId: two.clientId, requestId: "join", invitation });
  expect(await two.next("group:join:result")).toMatchObject({ accepted: true });

  const warmUp = async (windows: typeof inside | typeof between) => {
    for (let letter = 0; letter < LETTERS_UNTIL_COMPILED; letter++) await typeLetter(windows);
  };
  await Promise.all([inside, between].map(warmUp));
  const times: [number[], number[]] = [[], []];
  for (let letter = 0; letter < LETTERS; letter++)
    // In turns, so that both meet the machine in the same mood.
    for (const [index, windows] of [inside, between].entries()) {
      await setTimeout(PAUSE_MS);
      times[index]!.push(await typeLetter(windows));
    }
  const [reference, measured] = times.map(median) as [number, number];
  expect(
    ratio("A letter between desktops against inside one relay, ms", measured, reference, MOST),
  ).toBeLessThanOrEqual(MOST);
});
