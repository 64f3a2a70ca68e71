/*
 * Runs the relay as a process of its own, kills it without warning while edits pour in, and starts
 * it again on the same state file. The text grows over all rounds, and each new snapshot must
 * begin with the last text that the relay had reported. Only what was reported is promised, so the
 * snapshot may contain more.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "@vantorel/testing";
import { bundle } from "@vantorel/testing/bundle";
import { afterAll, beforeAll, expect, test } from "vitest";
import { hello, TestClient } from "./support/relay.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let program: string;
// Bundled once, so that each round can start the relay with plain node.
beforeAll(async () => {
  folder = await temporaryFolder();
  program = await bundle(join(import.meta.dirname, "support/killableRelay.ts"), "relay", folder.path);
});
/**
 * The process started last, which is still alive when the tests end.
 */
let running: ChildProcess;
afterAll(async () => {
  running.kill("SIGKILL");
  await folder.remove();
});

async function start(stateFile: string) {
  const process = spawn("node", [program, stateFile], { stdio: ["ignore", "pipe", "inherit"] });
  running = process;
  // The first thing the program prints is its port, so this also waits until it can be reached.
  const [port] = await once(process.stdout, "data");
  const client = await TestClient.connect(Number(port));
  client.send(hello("one"));
  return { process, client, snapshot: await client.next("snapshot") };
}

test("a relay that is killed in a burst of edits comes back with everything that it has reported", async () => {
  const data = join(folder.path, "data");
  const stateFile = join(data, "relay-state.json");
  let text = "";
  for (let round = 0; round < 8; round++) {
    const { process, client, snapshot } = await start(stateFile);
    // The last edit may have been taken in without a word of it having left.
    expect(snapshot.document.live.text.startsWith(text)).toBe(true);
    let { document } = snapshot;

    // Subscribed before the kill, so that the exit can't be missed.
    const isOver = once(process, "exit");
    // From 20 edits in the first round to 279 in the eighth, so the kill meets bursts of different
    // sizes.
    const edits = 20 + round * 37;
    for (let edit = 0; edit < edits; edit++) {
      const live = { ...document.live, text: `${document.live.text}${round}.${edit} ` };
      // Builds on the client's own last document without waiting for the relay's answer, which
      // lets many edits be under way at once.
      document = { ...document, live, active: live, version: document.version + 1 };
      client.send({ type: "document:update", code: "123456", clientId: "one", document });
    }
    // Killed as soon as half of them are reported, while the others are under way.
    for (let edit = 0; edit < edits / 2; edit++)
      text = (await client.next("document:updated")).document.live.text;
    process.kill("SIGKILL");
    await isOver;
    // Reports may have arrived that nobody has read yet. They were made before the kill, so they
    // count too, and the last of them sets what the next round expects.
    await client.closed;
    for (const message of client.received)
      if (message.type === "document:updated") text = message.document.live.text;
  }
  const { snapshot } = await start(stateFile);
  expect(snapshot.document.live.text.startsWith(text)).toBe(true);
  // Killed writes can leave temporary files behind; after a start there must be none.
  expect((await readdir(data)).filter((name) => name.endsWith(".tmp"))).toEqual([]);
});
