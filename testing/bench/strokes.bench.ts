import { once } from "node:events";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { Worker } from "node:worker_threads";
import type { DrawingPath, DrawingPoint } from "@vantorel/protocol";
import { systemClock } from "@vantorel/renderer/clock";
import type { RelaySocket } from "@vantorel/renderer/sync/connection/relaySocket";
import type { SyncSession } from "@vantorel/renderer/sync/session/createSyncSession";
import { ratio, temporaryFolder } from "@vantorel/testing";
import { bundle } from "@vantorel/testing/bundle";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { TestWindow } from "../../renderer/test/sync/session/testWindow.js";

vi.spyOn(console, "debug").mockImplementation(() => {});

/** As often as the canvas passes on a growing stroke. */
const PREVIEW_INTERVAL_MS = 50;
const PREVIEWS = 60;
/** A window that sent each piece at once would be at 12 after three seconds, and ever later from then on. */
const LIMIT = 3;

/** Another client, which reads every message and tells how long the stroke in it is. */
const READER = `
  const { parentPort, workerData } = require("node:worker_threads");
  const socket = new (require("ws").WebSocket)(workerData.url, { perMessageDeflate: false });
  socket.on("open", () => socket.send(workerData.hello));
  socket.on("message", (data) => {
    const { document } = JSON.parse(data.toString());
    if (!document) return;
    const stroke = document.live.drawings.find(({ id }) => id === "next");
    parentPort.postMessage({ points: stroke?.points.length ?? 0, time: process.hrtime.bigint() });
  });`;

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let url: string;
let threads: Worker[];
let session: SyncSession;
let close: () => void;
beforeEach(async () => {
  folder = await temporaryFolder();
  const program = await bundle(join(import.meta.dirname, "support/relay.ts"), "relay", folder.path);
  const files = { stateFile: join(folder.path, "state.json"), assetDirectory: join(folder.path, "assets") };
  const relay = new Worker(program, { workerData: files });
  threads = [relay];
  const [port] = await once(relay, "message");
  url = `ws://127.0.0.1:${port}/sync`;
});
afterEach(async () => {
  close();
  await Promise.all(threads.map((thread) => thread.terminate()));
  await folder.remove();
});

/** A main window's real session, connected to the real relay. */
async function openWindow(): Promise<void> {
  const openSocket = () => new WebSocket(url, { perMessageDeflate: false }) as unknown as RelaySocket;
  const window = new TestWindow({}, undefined, undefined, { clock: systemClock, openSocket });
  session = window.session;
  close = window.close;
  await vi.waitFor(() => expect(session.getState().status).toBe("connected"), 5000);
}

const HELLO = {
  type: "hello",
  code: "123456",
  clientId: "reader",
  deviceId: "reader",
  deviceKind: "desktop",
  deviceName: "Reader",
  deviceCredential: "r".repeat(43),
};

const createStroke = (id: string, points: DrawingPoint[]): DrawingPath => ({
  id,
  kind: "pen",
  color: "#222222",
  opacity: 1,
  width: 0.01,
  points,
});
const createPoints = (count: number): DrawingPoint[] =>
  Array.from({ length: count }, (_, at) => ({
    x: (0.1234567 + at * 0.0071) % 1,
    y: (0.7654321 + at * 0.0053) % 1,
    pressure: 0.5,
    timestamp: 1_790_000_000_000 + at * 8,
  }));

/** How long the points of a growing stroke are on their way to another client, on average, in milliseconds. */
async function measureLateness(reader: Worker, known: number): Promise<number> {
  const draw = (drawings: DrawingPath[]) =>
    session.operations.setDocument((document) => {
      const live = { ...document.live, drawings, updatedAt: Date.now() };
      return { ...document, live, active: live };
    });
  const drawn = Array.from({ length: known / 200 }, (_, at) =>
    createStroke(`known-${at}`, createPoints(200)),
  );
  draw(drawn);
  await setTimeout(2000);

  const sent: bigint[] = [];
  const ages: number[] = [];
  const isSeen = new Promise<void>((resolve) => {
    reader.on("message", ({ points, time }) => {
      while (ages.length < points) ages.push(Number(time - sent[ages.length]!) / 1e6);
      if (points === PREVIEWS) resolve();
    });
  });
  const start = performance.now();
  for (let count = 1; count <= PREVIEWS; count++) {
    sent.push(process.hrtime.bigint());
    draw([...drawn, createStroke("next", createPoints(count))]);
    await setTimeout(Math.max(0, start + count * PREVIEW_INTERVAL_MS - performance.now()));
  }
  await isSeen;
  reader.removeAllListeners("message");
  return ages.reduce((sum, age) => sum + age, 0) / ages.length;
}

test("others see a stroke beside 10,000 points soon, however long it takes to draw", async () => {
  await openWindow();
  const reader = new Worker(READER, {
    eval: true,
    workerData: { url, hello: JSON.stringify(HELLO) },
  });
  threads.push(reader);
  await once(reader, "message");
  const empty = await measureLateness(reader, 0);
  const full = await measureLateness(reader, 10_000);
  // A point waits for the next piece of its stroke in any case.
  const [measured, reference] = [full, empty].map((time) => time + PREVIEW_INTERVAL_MS) as [number, number];
  const value = ratio("How late others see a stroke beside 10,000 points, ms", measured, reference, LIMIT);
  expect(value).toBeLessThanOrEqual(LIMIT);
});
