import { once } from "node:events";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { Worker } from "node:worker_threads";
import type { DrawingPath, LiveDocument } from "@vantorel/protocol";
import {
  EDITOR_ENTERED_KEY,
  HAS_PAIRED_DEVICE_KEY,
  PAIRING_CODE_KEY,
} from "@vantorel/renderer/storage/storageKeys";
import { median, ratio, temporaryFolder } from "@vantorel/testing";
import { bundle } from "@vantorel/testing/bundle";
import { drawStroke } from "@vantorel/testing/drawStroke";
import { afterAll, beforeAll, expect, test } from "vitest";
import { hello, TestClient } from "../../relay/test/support/relay.js";
import { serveReleasedFiles } from "../../renderer/bench/serveReleasedPages.js";
import { BareBrowser, type BareWindow } from "./support/bareBrowser.js";

const LETTERS = 30;
/** Of what a letter sends and what comes back for it, all messages together. */
const MAX_BYTES = 2048;

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let pages: Awaited<ReturnType<typeof serveReleasedFiles>>;
let browser: BareBrowser;
let relay: Worker;
let port: number;
let rooms = 111_111;
/** Windows with a short note and nothing else. */
let empty: Awaited<ReturnType<typeof openWindows>>;

/** The windows are as they are released, but that their relay takes plain connections. */
const connectPlainly = {
  name: "plain-connections",
  enforce: "pre" as const,
  resolveId: (source: string, importer?: string) =>
    source === "./environment.js" && importer?.endsWith("useSyncSession.ts")
      ? join(import.meta.dirname, "../../renderer/test/pages/plainEnvironment.ts")
      : null,
};

beforeAll(async () => {
  folder = await temporaryFolder();
  const program = await bundle(join(import.meta.dirname, "support/relay.ts"), "relay", folder.path);
  pages = await serveReleasedFiles(["index.html"], [connectPlainly]);
  const windowOrigin = new URL(pages.address).origin;
  relay = new Worker(program, {
    workerData: { stateFile: join(folder.path, "state.json"), windowOrigin, disableLanDiscovery: true },
  });
  [port] = await once(relay, "message");
  browser = await BareBrowser.start(join(folder.path, "profile"));
  empty = await openWindows(String(rooms));
});
afterAll(async () => {
  await browser.close();
  await Promise.all([relay.terminate(), pages.close()]);
  await folder.remove();
});

/** Somebody has been in the room before. */
async function prepareRoom(code: string, fill: (document: LiveDocument) => LiveDocument): Promise<void> {
  const client = await TestClient.connect(port);
  const clientId = `filler-${code}`; // a device that the relay knows would come into its former room
  client.send({ ...hello(clientId), code });
  const { document: baseDocument } = await client.next("snapshot");
  const document = fill(baseDocument);
  client.send({ type: "document:update", code, clientId, document, baseDocument });
  await client.next("document:updated");
  client.socket.close();
}

const writeText = (length: number) => "All work and no play. ".repeat(length / 22 + 1).slice(0, length);
const writeParagraphs = (length: number) => `${writeText(599)}\n`.repeat(length / 600);

const savePins = (count: number, drawings: DrawingPath[], text: string) => (document: LiveDocument) => ({
  ...document,
  pins: Array.from({ length: count }, (_, at) => ({ ...document.live, id: `pin-${at}`, text, drawings })),
});
const typeBefore = (text: string) => (document: LiveDocument) => {
  const live = { ...document.live, text };
  return { ...document, active: live, live };
};
/** A page of handwriting: 190 KB. */
const handwriting = Array.from({ length: 47 }, (_, at) => drawStroke(`stroke-${at}`, 50));

const appear = (selector: string) => `new Promise((done) => {
  const look = () => (document.querySelector(${JSON.stringify(selector)}) ? done(true) : setTimeout(look, 20));
  look();
})`;
const NOTE = "[role=textbox][contenteditable]";

const COUNT_BYTES = `wireBytes = 0; WebSocket = class extends WebSocket {
  constructor(...way) {
    super(...way);
    this.addEventListener("message", ({ data }) => { wireBytes += data.length; });
  }
  send(data) {
    wireBytes += data.length;
    super.send(data);
  }
}`;

/** Two desktops' main windows in one room, and the pin board of whoever reads. */
async function openWindows(code: string): Promise<[writer: BareWindow, reader: BareWindow]> {
  const address = `${pages.address}?port=${port}`;
  const records = { [PAIRING_CODE_KEY]: code, [HAS_PAIRED_DEVICE_KEY]: "true" };
  const first = `${COUNT_BYTES}; Object.assign(localStorage, ${JSON.stringify(records)});
    sessionStorage.setItem("${EDITOR_ENTERED_KEY}", "true");`;
  const computers = [await browser.createComputer(), await browser.createComputer()] as const;
  const writer = await browser.open(computers[0], address, [484, 638], first);
  const reader = await browser.open(computers[1], address, [484, 638], first);
  await Promise.all([writer.run(appear(NOTE)), reader.run(appear(NOTE))]);
  const board = await browser.open(computers[1], `${address}&view=pinboard`, [1120, 700]);
  await board.run(appear("header"));
  await writer.run(`document.querySelector("${NOTE}").focus();
    addEventListener("keydown", () => { pressedAt = performance.timeOrigin + performance.now(); }, true)`);
  return [writer, reader];
}

/** Resolves right after the frame that shows a change of the note. */
const SHOWN = `new Promise((resolve) => {
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = () => resolve(performance.timeOrigin + performance.now());
  const observer = new MutationObserver(() => {
    observer.disconnect();
    requestAnimationFrame(() => port2.postMessage(null));
  });
  observer.observe(document.querySelector("${NOTE}"), { subtree: true, childList: true, characterData: true });
})`;

/** From a key in one window to the frame that shows its letter in the other. */
async function typeLetter([writer, reader]: readonly [BareWindow, BareWindow]) {
  const shown = reader.run<number>(SHOWN);
  await Promise.all([reader.run("0"), writer.run("wireBytes = 0")]); // the reader watches now
  await writer.press("e");
  const milliseconds = (await shown) - (await writer.run<number>("pressedAt"));
  await setTimeout(100); // until all windows rest
  return { milliseconds, bytes: await writer.run<number>("wireBytes") };
}

test.each<[string, (document: LiveDocument) => LiveDocument, number]>([
  ["beside 2000 pins of text", savePins(2000, [], writeText(100)), 1.3],
  ["beside 12 handwritten pins", savePins(12, handwriting, ""), 1.3],
  ["in a note of 10,000 characters", typeBefore(writeText(10_000)), 1.3],
  ["in a note of 99,000 characters", typeBefore(writeParagraphs(99_000)), 2],
  // The browser goes through all lines a few times in both windows, but works out the style of one only.
  ["in a note of 5,000 lines", typeBefore("An ordinary line.\n".repeat(5000)), 5],
  // The browser lays out a paragraph as a whole, 3,000 rows here, in both windows.
  ["in a paragraph of 99,000 characters", typeBefore(writeText(99_000)), 3],
])("a letter %s costs what was typed", async (place, fill, limit) => {
  const code = String(++rooms);
  await prepareRoom(code, fill);
  const full = await openWindows(code);
  const times: { empty: number[]; full: number[] } = { empty: [], full: [] };
  for (let letter = -5; letter < LETTERS; letter++) {
    // In turns, so that whatever else the computer does slows both.
    const [reference, measured] = [await typeLetter(empty), await typeLetter(full)];
    if (letter < 0) continue;
    times.empty.push(reference.milliseconds);
    times.full.push(measured.milliseconds);
    expect(measured.bytes).toBeLessThan(MAX_BYTES);
  }
  const name = `A letter from window to window ${place}, ms`;
  expect(ratio(name, median(times.full), median(times.empty), limit)).toBeLessThanOrEqual(limit);
});
