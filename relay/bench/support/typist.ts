/*
 * Runs one client as a process of its own, to time how fast document updates travel. The start
 * argument gives the port and, for a secure line, the phone's memory; "ready" is printed for a
 * snapshot. Then each line on standard input is a task, answered by one line with a JSON array of
 * times: when letters were sent, or when updates arrived. Tasks run one after another and share
 * the list of arrivals, which is emptied after each.
 */
import { randomUUID } from "node:crypto";
import { createInterface } from "node:readline";
import { setTimeout } from "node:timers/promises";
import type { PhoneMemory } from "@vantorel/phone";
import { EMPTY_DOCUMENT, type RelayMessage } from "@vantorel/protocol";
import { SecureClientSocket } from "@vantorel/protocol/v2";
import { startTestDevice } from "@vantorel/testing/nativeCrypto";
import { WebSocket } from "ws";
import { hello, TestClient } from "../../test/support/relay.js";

/** Types so many letters among so many characters, or waits for that many of another client. */
export interface TypistTask {
  readonly count: number;
  readonly length?: number;
}

/** A client that does with messages only what every client must: no screen, no merging. */
interface Line {
  readonly identity: { readonly code: string; readonly clientId: string };
  send(message: object): void;
  listen(listener: (message: RelayMessage) => void): void;
}

async function openPlainLine(port: number): Promise<Line> {
  const { socket } = await TestClient.connect(port);
  // From here on, only what listen adds gets the messages.
  socket.removeAllListeners("message");
  return {
    identity: { code: "222222", clientId: randomUUID() },
    send: (message) => socket.send(JSON.stringify(message)),
    listen: (listener) => socket.on("message", (data) => listener(JSON.parse(data.toString()))),
  };
}

async function openSecureLine(memory: PhoneMemory): Promise<Line> {
  const { privateKeyBase64, deviceId, deviceCredential, profile } = memory;
  const { native } = await startTestDevice(Buffer.from(privateKeyBase64, "base64"));
  const socket = new SecureClientSocket({
    native,
    target: { mode: "reconnect", profile: profile! },
    createRawSocket: (url, protocols = []) => new WebSocket(url, protocols, { perMessageDeflate: false }),
    createMessageId: randomUUID,
  });
  await new Promise<void>((resolve) => {
    socket.onopen = () => resolve();
  });
  const identity = { code: "123456", clientId: deviceId, deviceId, deviceCredential, deviceKind: "mobile" };
  return {
    identity,
    send: (message) => socket.send(JSON.stringify(message), message),
    listen(listener) {
      socket.onmessage = ({ value }) => listener(value as RelayMessage);
    },
  };
}

/** By the one clock that all processes have in common, in milliseconds. */
const now = () => Number(process.hrtime.bigint()) / 1e6;

/**
 * With a memory the port goes unused: the profile in it says where to connect.
 */
const [port, memory] = JSON.parse(process.argv[2]!) as [number, PhoneMemory?];
const { identity, send, listen } = await (memory ? openSecureLine(memory) : openPlainLine(port));
const { code, clientId } = identity;
const arrivals: number[] = [];
let onArrival = () => {};
listen(({ type }) => {
  if (type === "snapshot") console.log("ready");
  if (type !== "document:updated") return;
  arrivals.push(now());
  onArrival();
});
/**
 * There is one slot for a waiter: a second call before an arrival would leave the first promise
 * pending forever.
 */
const nextArrival = () =>
  new Promise<void>((resolve) => {
    onArrival = resolve;
  });
send(hello(clientId, { deviceName: "Typist", ...identity }));

let letters = 0;
async function type(text: string): Promise<number> {
  const empty = EMPTY_DOCUMENT(1);
  // The client id and the counter make every text differ from the last, and come on top of the
  // length asked for.
  const live = { ...empty.live, id: "live", text: `${text}${clientId}${++letters}` };
  const confirmed = nextArrival();
  const start = now();
  send({ type: "document:update", code, clientId, document: { ...empty, active: live, live } });
  await confirmed;
  // As between any two letters, everybody falls asleep.
  await setTimeout(3);
  // The start, not a duration: another process subtracts it from its own arrival times.
  return start;
}

for await (const line of createInterface({ input: process.stdin })) {
  const { count, length } = JSON.parse(line) as TypistTask;
  const times: number[] = [];
  if (length === undefined) {
    // Updates may have come before the task was read, so the count is checked before any wait.
    while (arrivals.length < count) await nextArrival();
    times.push(...arrivals);
  } else {
    // The phrase has 22 characters, and repeat drops the fraction: for 50 it is 3.27, so 66
    // characters, cut to 50.
    const text = "All work and no play. ".repeat(length / 22 + 1).slice(0, length);
    while (times.length < count) times.push(await type(text));
  }
  // Typing fills this list too, with the client's own confirmations; left there, they would count
  // for the next task.
  arrivals.length = 0;
  console.log(JSON.stringify(times));
}
