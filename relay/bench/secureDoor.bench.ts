import { randomBytes } from "node:crypto";
import { type CloudRelay, createCloudRelay } from "@vantorel/cloud-relay";
import { Phone, type PhoneMemory } from "@vantorel/phone";
import { EMPTY_DOCUMENT } from "@vantorel/protocol";
import { SecureClientSocket } from "@vantorel/protocol/v2";
import { measure, median, percentile, ratio, temporaryFolder } from "@vantorel/testing";
import { startTestDevice } from "@vantorel/testing/nativeCrypto";
import { afterAll, beforeAll, expect, test } from "vitest";
import { WebSocket } from "ws";
import { DesktopWindow } from "../test/gateway/support/desktop.js";
import { buildDesktop, type DesktopProcess } from "../test/gateway/support/desktopProcess.js";
import { hello, TestClient } from "../test/support/relay.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let cloud: CloudRelay;
/** In a process of its own, as phones are none of its work. */
let desktop: DesktopProcess;
beforeAll(async () => {
  folder = await temporaryFolder();
  cloud = await createCloudRelay({ port: 0 });
  const start = await buildDesktop(folder.path);
  desktop = await start({ folder: folder.path, cloudRelayUrl: cloud.url });
});
afterAll(async () => {
  await desktop.kill();
  await cloud.close();
  await folder.remove();
});

/** A client that does nothing with what it gets. */
interface Line {
  readonly clientId: string;
  readonly code: string;
  send(message: object): void;
  onText: (text: string) => void;
}

/** Resolves with the client once the relay has answered its hello. */
function sayHello(
  clientId: string,
  more: { code: string },
  send: (text: string) => void,
  listen: (listener: (text: string) => void) => void,
): Promise<Line> {
  return new Promise((resolve) => {
    const line: Line = {
      clientId,
      code: more.code,
      send: (message) => send(JSON.stringify(message)),
      onText: () => resolve(line),
    };
    listen((text) => line.onText(text));
    line.send(hello(clientId, { deviceName: "Bench", ...more }));
  });
}

async function openPlainLine(clientId: string): Promise<Line> {
  const { socket } = await TestClient.connect(desktop.port);
  socket.removeAllListeners("message");
  const listen = (listener: (text: string) => void) =>
    socket.on("message", (data) => listener(data.toString()));
  return sayHello(clientId, { code: "222222" }, (text) => socket.send(text), listen);
}

async function pairPhone(window: DesktopWindow, digits: string): Promise<PhoneMemory> {
  const phone = await Phone.start({ name: "Phone", cloudRelayUrl: cloud.url });
  await phone.pairByLink(await window.invite(digits));
  phone.close();
  return phone.memory;
}

async function openSecureLine(memory: PhoneMemory): Promise<Line> {
  const { privateKeyBase64, deviceId, deviceCredential, profile } = memory;
  const { native } = await startTestDevice(Buffer.from(privateKeyBase64, "base64"));
  const socket = new SecureClientSocket({
    native,
    target: { mode: "reconnect", profile: profile! },
    createRawSocket: (url, protocols = []) => new WebSocket(url, protocols, { perMessageDeflate: false }),
    createMessageId: () => randomBytes(18).toString("base64url"),
  });
  await new Promise<void>((resolve) => {
    socket.onopen = () => resolve();
  });
  const identity = { code: "123456", deviceId, deviceCredential, deviceKind: "mobile" };
  return sayHello(
    deviceId,
    identity,
    (text) => socket.send(text),
    (listener) => {
      socket.onmessage = ({ data }) => listener(data);
    },
  );
}

/** One call writes one more letter and resolves when the other client has it. */
function createTypist(sender: Line, receiver: Line, length: number): () => Promise<void> {
  const { clientId, code } = sender;
  const empty = EMPTY_DOCUMENT(1);
  let text = "All work and no play. ".repeat(length / 22 + 1).slice(0, length);
  return () =>
    new Promise((resolve) => {
      receiver.onText = (message) => {
        if (message.startsWith('{"type":"document:upd')) resolve();
      };
      text += "a";
      const live = { ...empty.live, id: "live", text };
      const document = { ...empty, active: live, live };
      sender.send({ type: "document:update", code, clientId, document });
    });
}

test("a keystroke takes at most twice its time through the sealed door", async () => {
  const window = await DesktopWindow.open({ port: desktop.port, folder: folder.path });
  const memories = [await pairPhone(window, "111111"), await pairPhone(window, "222222")] as const;
  window.client.socket.terminate();
  const sealed = [await openSecureLine(memories[0]), await openSecureLine(memories[1])] as const;
  const plain = [await openPlainLine("one"), await openPlainLine("two")] as const;

  for (const length of [0, 10_000, 100_000]) {
    const typists = { plain: createTypist(...plain, length), sealed: createTypist(...sealed, length) };
    const times = { plain: [] as number[], sealed: [] as number[] };
    // In turns, so that both meet the machine in the same mood.
    for (let round = 0; round < 10; round++)
      for (const kind of ["plain", "sealed"] as const)
        times[kind].push(...(await measure(50, typists[kind], round === 0 ? 200 : 5)));
    const [reference, measured] = [times.plain, times.sealed].map((list) => list.sort((a, b) => a - b));
    const name = `A sealed keystroke in ${length} characters, ms`;
    ratio(`${name}, p95`, percentile(measured!, 0.95), percentile(reference!, 0.95));
    expect.soft(ratio(`${name}, p50`, median(measured!), median(reference!), 2)).toBeLessThanOrEqual(2);
  }
});
