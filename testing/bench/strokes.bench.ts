/*
 * Measures how long the points of a growing stroke take from one window's session through a real
 * relay to another client, first in an empty document and then beside 10,000 points. The relay and
 * the reading client run in worker threads, so that their work doesn't hold up the drawing. Each
 * test gets a new relay with its own folder; `openWindow` then connects the session, and the
 * reader has to be ready before `measureLateness` draws. What counts is the ratio of the two
 * averages, which depends less on the machine than milliseconds do.
 */
import { once } from "node:events";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { Worker } from "node:worker_threads";
import type { DrawingPath } from "@vantorel/protocol";
import { systemClock } from "@vantorel/renderer/clock";
import type { RelaySocket } from "@vantorel/renderer/sync/connection/relaySocket";
import type { SyncSession } from "@vantorel/renderer/sync/session/createSyncSession";
import { ratio, temporaryFolder } from "@vantorel/testing";
import { bundle } from "@vantorel/testing/bundle";
import { drawStroke } from "@vantorel/testing/drawStroke";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { TestWindow } from "../../renderer/test/sync/session/testWindow.js";

vi.spyOn(console, "debug").mockImplementation(() => {});

/** As often as the canvas passes on a growing stroke. */
const PREVIEW_INTERVAL_MS = 50;
/**
 * At 50 ms each, a stroke grows for three seconds.
 */
const PREVIEWS = 60;
const LIMIT = 1.5;
/** Of a piece on its way to another window. */
const MAX_BYTES = 2048;

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let url: string;
/**
 * The relay and later the reader; whatever is added here ends with the test.
 */
let threads: Worker[];
let session: SyncSession;
let close: () => void;
beforeEach(async () => {
  folder = await temporaryFolder();
  const program = await bundle(join(import.meta.dirname, "support/relay.ts"), "relay", folder.path);
  const files = { stateFile: join(folder.path, "state.json"), assetDirectory: join(folder.path, "assets") };
  const relay = new Worker(program, { workerData: files });
  threads = [relay];
  // The relay's first message carries its port, so it is awaited before there is a URL.
  const [port] = await once(relay, "message");
  url = `ws://127.0.0.1:${port}/sync`;
});
afterEach(async () => {
  close();
  // The threads end before the folder goes, since the relay has its files there.
  await Promise.all(threads.map((thread) => thread.terminate()));
  await folder.remove();
});

/** A main window's real session, connected to the real relay. */
async function openWindow(): Promise<void> {
  const openSocket = () => new WebSocket(url, { perMessageDeflate: false }) as unknown as RelaySocket;
  // With a real socket and clock, the window only supplies the rest of the environment: `greet`,
  // `receive` and `lose` have no part here.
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
  sharesDocuments: true,
};

/** How long the points of a growing stroke are on their way to another client, on average, in milliseconds. */
async function measureLateness(reader: Worker, known: number): Promise<number> {
  // Replaces the whole list of drawings, so each call has to pass the known strokes again.
  const draw = (drawings: DrawingPath[]) =>
    session.operations.setDocument((document) => {
      const live = { ...document.live, drawings, updatedAt: Date.now() };
      return { ...document, live, active: live };
    });
  // 10,000 points make 50 strokes of 200; 0 makes none.
  const drawn = Array.from({ length: known / 200 }, (_, at) => drawStroke(`known-${at}`, 200));
  // Also removes the stroke "next" of an earlier measurement, so that it grows from nothing again.
  draw(drawn);
  // Time for the known strokes to arrive. The listener comes only afterwards, so their size
  // doesn't count in `longest`.
  await setTimeout(2000);

  const sent: bigint[] = [];
  const ages: number[] = [];
  let longest = 0;
  const isSeen = new Promise<void>((resolve) => {
    reader.on("message", ({ points, time, bytes }) => {
      if (points > 0) longest = Math.max(longest, bytes);
      // One message may bring several points: when `points` goes from 3 to 5, the fourth and the
      // fifth both get this arrival time. The times are nanoseconds of `hrtime`, because
      // `performance.now()` starts anew in each worker.
      while (ages.length < points) ages.push(Number(time - sent[ages.length]!) / 1e6);
      if (points === PREVIEWS) resolve();
    });
  });
  const start = performance.now();
  for (let count = 1; count <= PREVIEWS; count++) {
    // Taken before drawing, so the session's own work counts as lateness. Entry `count - 1`
    // belongs to the point that this round adds.
    sent.push(process.hrtime.bigint());
    draw([...drawn, drawStroke("next", count)]);
    // Waits for a fixed schedule, not a fixed pause: if the third round is done at 120 ms, it
    // waits 30 ms until 150.
    await setTimeout(Math.max(0, start + count * PREVIEW_INTERVAL_MS - performance.now()));
  }
  await isSeen;
  // The next measurement uses the same reader, and this listener would go on adding to the old
  // list.
  reader.removeAllListeners("message");
  expect(longest).toBeLessThan(MAX_BYTES);
  return ages.reduce((sum, age) => sum + age, 0) / ages.length;
}

test("others see a stroke beside 10,000 points soon, however long it takes to draw", async () => {
  await openWindow();
  const program = await bundle(join(import.meta.dirname, "support/reader.ts"), "reader", folder.path);
  const reader = new Worker(program, { workerData: { url, hello: JSON.stringify(HELLO) } });
  threads.push(reader);
  // Awaited before measuring, so that this first message isn't taken for a report on points.
  await once(reader, "message");
  const empty = await measureLateness(reader, 0);
  const full = await measureLateness(reader, 10_000);
  // A point waits for the next piece of its stroke in any case.
  const [measured, reference] = [full, empty].map((time) => time + PREVIEW_INTERVAL_MS) as [number, number];
  // With the interval added to both, small delays sway the result less: 20 ms against 10 count as
  // 70 against 60, about 1.17 instead of 2.
  const value = ratio("How late others see a stroke beside 10,000 points, ms", measured, reference, LIMIT);
  expect(value).toBeLessThanOrEqual(LIMIT);
});
