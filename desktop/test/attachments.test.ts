/*
 * Follows attachments from a paste in the window to a paired phone, to a saved file and over a
 * restart. The application runs headless and a GroupPhone stands for the other device; both use
 * the application's own relay. Files are made inside the page from scripts, and whole content is
 * compared by SHA-256. The single test is one long sequence in which each stage needs what the
 * earlier ones left in the note and in the folder.
 */
import { createHash } from "node:crypto";
import { readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { GroupPhone } from "@vantorel/phone/groupPhone";
import type { ShellWindow } from "@vantorel/shell";
import { temporaryFolder } from "@vantorel/testing";
import { bundleForPage } from "@vantorel/testing/bundle";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { buildApplication, type RunningApplication, startApplication } from "./support/application.js";
import { trustCloudRelay } from "./support/trustCloudRelay.js";

/**
 * Has to be a multiple of four, as FILM is made of 32-bit numbers: 24 MiB are 25,165,824 bytes, or
 * 6,291,456 numbers.
 */
const FILM_BYTES = 24 * 1024 * 1024;

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let application: RunningApplication;
let phone: GroupPhone;
let user: string;

const until = (condition: () => unknown) => expect.poll(condition, { interval: 20 });
const sha256 = (content: Uint8Array) => createHash("sha256").update(content).digest("hex");

/**
 * The folder is also the home, so a second call after a quit finds what the first application
 * stored.
 */
async function start(): Promise<ShellWindow> {
  application = await startApplication(folder.path, folder.path, { headless: true });
  const window = await vi.waitUntil(() => application.shell.windows()[0]);
  await until(() => has(window, "header")).toBe(true);
  return window;
}
/**
 * The selector is put between double quotes and so can't contain any. A page that can't be
 * evaluated yet counts as not having the element, and the caller polls on.
 */
const has = (window: ShellWindow, selector: string) =>
  window.evaluate(`document.querySelector("${selector}") !== null`).catch(() => false);

beforeAll(async () => {
  folder = await temporaryFolder();
  [user] = await Promise.all([
    bundleForPage(join(import.meta.dirname, "support/page/user.ts"), "user"),
    buildApplication(folder.path),
  ]);
});
afterAll(async () => {
  // Either may be unset if the setup or the test failed early.
  await phone?.close();
  await application?.quit();
  await rm(folder.path, { recursive: true, force: true, maxRetries: 5 }); // the browser ends a moment later
});

/** Pastes files into the note. Each is made in the page from a name and a script for its content. */
const paste = (files: [name: string, type: string, content: string][]) => `(async () => {
  const data = new DataTransfer();
  ${files.map(([name, type, content]) => `data.items.add(new File([await ${content}], "${name}", { type: "${type}" }));`).join("\n")}
  const region = document.querySelector("[contenteditable=plaintext-only]");
  region.focus();
  region.dispatchEvent(new ClipboardEvent("paste", { clipboardData: data, bubbles: true, cancelable: true }));
})()`;

const PICTURE = `(() => {
  const canvas = new OffscreenCanvas(320, 200);
  canvas.getContext("2d").fillRect(20, 20, 99, 99);
  return canvas.convertToBlob();
})()`;
/** Different everywhere, and made in a moment. */
const FILM = `(() => {
  const numbers = new Uint32Array(${FILM_BYTES / 4});
  for (let at = 0; at < numbers.length; at++) numbers[at] = Math.imul(at + 1, 0x9e3779b1);
  return numbers;
})()`;
const PROGRESS =
  "[...document.querySelectorAll('[role=progressbar]')].map((bar) => Number(bar.ariaValueNow))";

test("a picture and a large file reach a phone whole, though the connection is cut, and are there after a restart", async () => {
  let window = await start();
  await window.evaluate(`${user};globalThis.user = user;0`);
  const cloudRelayUrl = trustCloudRelay(folder.path, application.relayPort);
  phone = await GroupPhone.start({ name: "Phone", cloudRelayUrl });
  await phone.pairByLink((await window.evaluate("user.invite().then(({ link }) => link)")) as string);
  await until(() => has(window, "[contenteditable=plaintext-only]")).toBe(true); // it has seen the phone come
  // So that the test can cut the connection on which the window has announced the file.
  await window.evaluate(`(() => {
    const { send } = WebSocket.prototype;
    const bytes = new Map();
    WebSocket.prototype.send = function (data) {
      bytes.set(this, (bytes.get(this) ?? 0) + (data.byteLength ?? data.length));
      return send.call(this, data);
    };
    globalThis.cut = () => [...bytes].sort((a, b) => b[1] - a[1])[0][0].close();
  })()`);

  await window.evaluate(
    paste([
      ["lake.png", "image/png", PICTURE],
      ["film.bin", "", FILM],
    ]),
  );
  // Bars at 99 or more are left out, so a finished picture can't stand in for the film: 99 and 62
  // give 62, and no bar at all gives 0. The cut thus falls in the middle of a transfer.
  await until(async () =>
    Math.max(0, ...((await window.evaluate(PROGRESS)) as number[]).filter((value) => value < 99)),
  ).toBeGreaterThanOrEqual(50);
  // Closes the socket that has sent the most bytes since send was wrapped, which by now is the one
  // carrying the film.
  await window.evaluate("cut()");
  await until(
    () => phone.document.live.attachments.filter((attachment) => !attachment.uploadingDeviceId).length,
  ).toBe(2);

  const [picture, film] = phone.document.live.attachments;
  // The page makes both files anew from the same scripts and sends back only their digests, in the
  // hex form that sha256 gives.
  const expected = (await window.evaluate(`(async () => {
    const digest = async (content) => [...new Uint8Array(await crypto.subtle.digest("SHA-256", content))]
      .map((byte) => byte.toString(16).padStart(2, "0")).join("");
    return [await digest(await (await ${PICTURE}).arrayBuffer()), await digest(${FILM})];
  })()`)) as string[];
  const files = [await phone.loadAttachment(picture!.assetId!), await phone.loadAttachment(film!.assetId!)];
  expect(files.map(({ content }) => sha256(content))).toEqual(expected);

  // Saved where the user wants it.
  const savedAs = join(folder.path, "saved.bin");
  application.shell.dialogs.save = async () => savedAs;
  await window.evaluate(`(() => {
    const chip = document.querySelector('[aria-label="File: film.bin"]');
    chip.scrollIntoView();
    chip.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  })()`);
  // Answers false until the button is there, so polling repeats the search; the first true ends
  // it, and the button is clicked once.
  const pressDownload = `(() => {
    const button = [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Download");
    button?.click();
    return button !== undefined;
  })()`;
  await until(() => window.evaluate(pressDownload)).toBe(true);
  // A file that is missing gives null and one still being written gives another digest; both are
  // polled again.
  await until(() => readFile(savedAs).then(sha256, () => null)).toBe(expected[1]);

  // Refused with one sentence: it stays here, marked, and nothing of it lies anywhere else.
  const room = (await window.evaluate("localStorage.getItem('nuvrel.desktopPairingCode')")) as string;
  const stored = await readdir(join(folder.path, "data/assets", room));
  // A GIF header alone: after the signature come width and height, two bytes each, so four bytes
  // of 255 claim 65535 by 65535 pixels.
  const huge = "new Blob(['GIF89a', new Uint8Array(4).fill(255)])";
  await window.evaluate(paste([["huge.gif", "image/gif", huge]]));
  await until(() => window.evaluate("document.querySelector('[data-unshared]')?.title")).toBe(
    "Other devices can’t get this. Image dimensions exceed the safe rendering limit.",
  );
  expect(await window.evaluate("document.body.textContent")).toContain(
    "Couldn’t attach this file. Try again.",
  );
  expect(await readdir(join(folder.path, "data/assets", room))).toEqual(stored);

  await window.evaluate(paste([["last.png", "image/png", PICTURE]]));
  await application.quit();
  // Without this folder the pictures can't come from there after the restart. Both must still
  // load, the one pasted just before the quit too: naturalWidth is 0 for an image that didn't.
  await rm(join(folder.path, "data/assets"), { recursive: true });
  window = await start();
  await until(() =>
    window.evaluate(
      "[...document.querySelectorAll('[contenteditable=plaintext-only] img')].map((image) => image.naturalWidth)",
    ),
  ).toEqual([320, 320]);
});
