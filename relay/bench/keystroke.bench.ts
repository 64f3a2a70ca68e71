import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { EMPTY_DOCUMENT } from "@vantorel/protocol";
import { measure, median, percentile, ratio, temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type WebSocket, WebSocketServer } from "ws";
import { hello, startRelay, TestClient, type TestRelay } from "../test/support/relay.js";

const RECEIVERS = 4;

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let relay: TestRelay;
/** Sends on what it gets, as fast as anything can. */
let bare: WebSocketServer;
beforeEach(async () => {
  folder = await temporaryFolder();
  bare = new WebSocketServer({ port: 0, host: "127.0.0.1", perMessageDeflate: false });
  bare.on("connection", (socket) =>
    socket.on("message", (data) => {
      for (const client of bare.clients) client.send(data, { binary: false });
    }),
  );
  await once(bare, "listening");
});
afterEach(async () => {
  for (const client of bare.clients) client.terminate();
  bare.close();
  await relay.close();
  await folder.remove();
});

/** A sender and its receivers. What a client makes of a message is no part of the way that it takes. */
async function connect(port: number): Promise<WebSocket[]> {
  const sockets: WebSocket[] = [];
  for (let index = 0; index <= RECEIVERS; index++) {
    const { socket } = await TestClient.connect(port);
    socket.removeAllListeners("message");
    const answer = once(socket, "message");
    socket.send(JSON.stringify(hello(`bench-${index}`)));
    await answer;
    sockets.push(socket);
  }
  return sockets;
}

/** Resolves when every socket has got that many documents; presence beside them is a few bytes. */
const documentsArrive = (sockets: readonly WebSocket[], count: number) =>
  Promise.all(
    sockets.map(
      (socket) =>
        new Promise<void>((resolve) => {
          let left = count;
          const listener = (data: Buffer) => {
            if (!data.subarray(0, 32).includes("document:upd") || --left > 0) return;
            socket.off("message", listener);
            resolve();
          };
          socket.on("message", listener);
        }),
    ),
  );

function createTypist([sender, ...receivers]: readonly WebSocket[], length: number) {
  const empty = EMPTY_DOCUMENT(1);
  let text = "All work and no play. ".repeat(length / 22 + 1).slice(0, length);
  const press = () => {
    text += "a";
    const live = { ...empty.live, id: "live", text };
    const document = { ...empty, active: live, live };
    sender!.send(JSON.stringify({ type: "document:update", code: "123456", clientId: "bench-0", document }));
  };
  return async (keystrokes: number) => {
    const arrived = documentsArrive(receivers, keystrokes);
    for (let pressed = 0; pressed < keystrokes; pressed++) press();
    await arrived;
  };
}

test.each([
  ["in memory", false],
  ["on the disk", true],
])(
  "with rooms %s, a keystroke reaches four others in at most twice the time of its bare bytes",
  async (_, isStored) => {
    relay = await startRelay(isStored ? { stateFile: join(folder.path, "relay-state.json") } : {});
    const ports = [(bare.address() as AddressInfo).port, relay.port];
    const [bareSockets, relaySockets] = [await connect(ports[0]!), await connect(ports[1]!)];
    for (const length of [0, 10_000, 100_000]) {
      const time = (sockets: WebSocket[]) => {
        const type = createTypist(sockets, length);
        return measure(300, () => type(1), 2000);
      };
      const [reference, measured] = [await time(bareSockets), await time(relaySockets)];
      const name = `A keystroke in ${length} characters, ms`;
      ratio(`${name}, p95`, percentile(measured, 0.95), percentile(reference, 0.95));
      expect(ratio(`${name}, p50`, median(measured), median(reference), 2)).toBeLessThanOrEqual(2);
    }
    const burst = (sockets: WebSocket[]) => {
      const type = createTypist(sockets, 1000);
      return measure(20, () => type(500), 10);
    };
    const [reference, measured] = [await burst(bareSockets), await burst(relaySockets)];
    const value = ratio("A burst of 500 edits, ms, p50", median(measured), median(reference), 2);
    expect(value).toBeLessThanOrEqual(2);
  },
);
