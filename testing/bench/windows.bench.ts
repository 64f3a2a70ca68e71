import { once } from "node:events";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { Worker } from "node:worker_threads";
import type { LiveDocument, NuvrelNote } from "@vantorel/protocol";
import {
  EDITOR_ENTERED_KEY,
  HAS_PAIRED_DEVICE_KEY,
  PAIRING_CODE_KEY,
} from "@vantorel/renderer/storage/storageKeys";
import { median, ratio, temporaryFolder } from "@vantorel/testing";
import { bundle } from "@vantorel/testing/bundle";
import { afterAll, beforeAll, expect, test } from "vitest";
import { hello, TestClient } from "../../relay/test/support/relay.js";
import { serveReleasedFiles } from "../../renderer/bench/serveReleasedPages.js";
import { BareBrowser, type BareWindow } from "./support/bareBrowser.js";

const LETTERS = 30;
/** Most of the time goes into the bytes: a letter travels with all pins. */
const LIMIT = 3;

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let pages: Awaited<ReturnType<typeof serveReleasedFiles>>;
let browser: BareBrowser;
let relay: Worker;
let port: number;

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
});
afterAll(async () => {
  await browser.close();
  await Promise.all([relay.terminate(), pages.close()]);
  await folder.remove();
});

/** Somebody saves so many pins in the room. */
async function savePins(code: string, count: number): Promise<void> {
  const client = await TestClient.connect(port);
  client.send({ ...hello("filler"), code });
  const { document } = await client.next("snapshot");
  const pins = Array.from(
    { length: count },
    (_, at): NuvrelNote => ({
      ...document.live,
      id: `pin-${String(at).padStart(4, "0")}`,
      text: "All work and no play. ".repeat(5),
    }),
  );
  const filled: LiveDocument = { ...document, pins };
  client.send({
    type: "document:update",
    code,
    clientId: "filler",
    document: filled,
    baseDocument: document,
  });
  await client.next("document:updated");
  client.socket.close();
}

const appear = (selector: string) => `new Promise((done) => {
  const look = () => (document.querySelector(${JSON.stringify(selector)}) ? done(true) : setTimeout(look, 20));
  look();
})`;
const NOTE = "[role=textbox][contenteditable]";

/** Two desktops' main windows in one room, and the pin board of whoever reads. */
async function openWindows(code: string): Promise<[writer: BareWindow, reader: BareWindow]> {
  const address = `${pages.address}?port=${port}`;
  const records = { [PAIRING_CODE_KEY]: code, [HAS_PAIRED_DEVICE_KEY]: "true" };
  const isPaired = `Object.assign(localStorage, ${JSON.stringify(records)});
    sessionStorage.setItem("${EDITOR_ENTERED_KEY}", "true");`;
  const computers = [await browser.createComputer(), await browser.createComputer()] as const;
  const writer = await browser.open(computers[0], address, [484, 638], isPaired);
  const reader = await browser.open(computers[1], address, [484, 638], isPaired);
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

/** Milliseconds from a key in one window to the frame that shows its letter in the other. */
async function typeLetter([writer, reader]: readonly [BareWindow, BareWindow]): Promise<number> {
  const shown = reader.run<number>(SHOWN);
  await reader.run("0"); // it watches now
  await writer.press("e");
  const time = (await shown) - (await writer.run<number>("pressedAt"));
  await setTimeout(100); // until all windows rest
  return time;
}

test("a letter is in another window about as soon with 2000 saved pins as without any", async () => {
  await savePins("222222", 2000);
  const [empty, full] = [await openWindows("111111"), await openWindows("222222")];
  const times: { empty: number[]; full: number[] } = { empty: [], full: [] };
  for (let letter = -5; letter < LETTERS; letter++) {
    // In turns, so that whatever else the computer does slows both.
    const [reference, measured] = [await typeLetter(empty), await typeLetter(full)];
    if (letter < 0) continue;
    times.empty.push(reference);
    times.full.push(measured);
  }
  const name = "A letter from window to window with 2000 pins against none, ms";
  expect(ratio(name, median(times.full), median(times.empty), LIMIT)).toBeLessThanOrEqual(LIMIT);
});
