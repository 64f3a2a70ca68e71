/*
 * Compares the processor time that the relay needs for the same edits with one client and with
 * ten. Each run starts a relay in this process, joins a typist, starts the receivers and waits
 * until they are all listed; then it sends edits one by one, each after the answer to the last.
 * The bound is three times the cost for ten times the clients.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { fileURLToPath } from "node:url";
import { ratio } from "@vantorel/testing";
import { expect, test } from "vitest";
import { hello, startRelay } from "../test/support/relay.js";

/** Receivers run in a process of their own, so that this one's time is the relay's and its one typist's. */
async function startReceivers(port: number, count: number): Promise<ChildProcess> {
  const hellos = Array.from({ length: count }, (_, index) =>
    // One device with a main window, and further windows of it: a group has no more than five devices.
    JSON.stringify(hello(`receiver-${index}`, index < 4 ? {} : AUXILIARY)),
  );
  const script = `
    import { WebSocket } from "ws";
    for (const hello of ${JSON.stringify(hellos)}) {
      const socket = new WebSocket("ws://127.0.0.1:${port}/sync", { perMessageDeflate: false });
      await new Promise((resolve) => socket.once("open", resolve));
      socket.send(hello);
      await new Promise((resolve) => socket.once("message", resolve));
    }
    console.log("ready");`;
  const child = spawn(process.execPath, ["--input-type=module", "-e", script], {
    cwd: fileURLToPath(new URL("..", import.meta.url)),
    stdio: ["ignore", "pipe", "inherit"],
  });
  await once(child.stdout!, "data");
  return child;
}

const TOKEN = "t".repeat(40);
/**
 * Carries the token that the typist joins with. Of 9 receivers, the first four are devices of
 * their own and the other five count as windows of the typist's device.
 */
const AUXILIARY = { deviceId: "device-typist", deviceName: "Windows Pin Board", auxiliaryToken: TOKEN };

/** Milliseconds of processor time for 300 edits of a note of 50,000 characters. */
async function measureEdits(receivers: number): Promise<number> {
  const relay = await startRelay();
  const typist = await relay.join("typist", { auxiliaryToken: TOKEN });
  const child = await startReceivers(relay.port, receivers);
  await typist.settle();
  const lists = typist.received.filter((message) => message.type === "peers:updated");
  expect(lists.at(-1)?.peers).toHaveLength(receivers + 1);
  const { document } = typist;
  // The test client's own handling of messages would be counted as the relay's time. From here on
  // its next can't be used, so each edit listens on the socket itself, before it sends.
  typist.socket.removeAllListeners("message");
  const edit = async (index: number) => {
    // 22 characters * 2300 are 50,600; the exclamation marks make each edit differ from the last.
    const live = { ...document.live, text: `${"All work and no play. ".repeat(2300)}${"!".repeat(index)}` };
    const next = { ...document, live, active: live };
    const answer = once(typist.socket, "message");
    typist.send({ type: "document:update", code: "123456", clientId: "typist", document: next });
    await answer;
  };
  // The first 100 edits warm the code up and aren't counted; the 300 from 100 to 399 are.
  for (let index = 0; index < 100; index++) await edit(index);
  const before = process.cpuUsage();
  for (let index = 100; index < 400; index++) await edit(index);
  const { user, system } = process.cpuUsage(before);
  child.kill();
  await relay.close();
  // cpuUsage counts in microseconds.
  return (user + system) / 1000;
}

test("ten clients cost little more than one: a broadcast is encoded once", async () => {
  const one = await measureEdits(0);
  const ten = await measureEdits(9);
  expect(ratio("Processor time for 10 clients against 1, ms", ten, one, 3)).toBeLessThanOrEqual(3);
});
