/*
 * Checks what a paste takes from the clipboard and what the clipboard requests of a window accept
 * or refuse. Real files in a temporary folder, shared by the whole run, are offered to the reader
 * as a list of file links, while texts and pictures come from a fake clipboard that also records
 * what is written to it. Pictures are bare PNG headers, so refusals can be tested by dimensions
 * without any large data.
 */
import { execFileSync } from "node:child_process";
import { mkdir, truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { temporaryFolder } from "@vantorel/testing";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createClipboardRequests } from "../../src/clipboard/clipboardRequests.js";
import { readClipboardMedia } from "../../src/clipboard/readMedia.js";
import { FakeWindow, fakeClipboard } from "../support/fakeShell.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
beforeAll(async () => {
  folder = await temporaryFolder();
  await mkdir(join(folder.path, "folder"));
  await writeFile(join(folder.path, "note.txt"), "text");
  await writeFile(join(folder.path, "empty.txt"), "");
  // The sizes are in MiB. Truncating an empty file upwards sets its length without writing the
  // contents, which keeps the setup quick.
  for (const [name, size] of Object.entries({ large: 200, middle: 100, small: 50 })) {
    await writeFile(join(folder.path, name), "");
    await truncate(join(folder.path, name), size * 2 ** 20);
  }
});
afterAll(() => folder.remove());

const uriList = (...names: string[]) =>
  names.map((name) => pathToFileURL(join(folder.path, name)).href).join("\r\n");
/**
 * Reduces each pasted file to its name and byte count, so that a failed comparison doesn't print
 * hundreds of megabytes.
 */
const pastedNames = async (formats: Record<string, string | Uint8Array>, pictures?: (Uint8Array | null)[]) =>
  (await readClipboardMedia(fakeClipboard(formats, pictures))).map(({ name, data }) => [name, data.length]);

/** The header of a PNG of this size, which is all that is looked at here. */
function png(width: number, height: number): Buffer {
  // In a PNG the width is the big-endian number at byte 16 and the height the one at byte 20,
  // right after the name of the first chunk.
  const header = Buffer.from("89504e470d0a1a0a0000000d494844520000000000000000", "hex");
  header.writeUInt32BE(width, 16);
  header.writeUInt32BE(height, 20);
  return header;
}

test("copied files are pasted with their contents; what is no regular file is left out", async () => {
  // The folder and the missing file are dropped without failing the rest, the second mention of
  // the note adds nothing, and an empty file still counts. The picture offered alongside is
  // ignored, because copied files come first.
  const formats = { "text/uri-list": uriList("note.txt", "folder", "gone.txt", "empty.txt", "note.txt") };
  expect(await readClipboardMedia(fakeClipboard(formats, [png(1, 1)]))).toEqual([
    { name: "note.txt", mimeType: "", data: Buffer.from("text") },
    { name: "empty.txt", mimeType: "", data: Buffer.from("") },
  ]);
});

test("files that would pass the limit of a paste are skipped one by one", async () => {
  // 200 and 100 MiB together are too much, so the middle file is left out; the small one is still
  // tried and fits, at 250 MiB in all.
  const pasted = await pastedNames({ "text/uri-list": uriList("large", "middle", "small") });
  expect(pasted).toEqual([
    ["large", 200 * 2 ** 20],
    ["small", 50 * 2 ** 20],
  ]);
});

test.skipIf(process.platform === "win32")("a copied named pipe holds nothing up", async () => {
  // Opening a named pipe for reading normally waits until somebody writes to it, and nobody does
  // here, so a reader that just opened each path would hang.
  execFileSync("mkfifo", [join(folder.path, "pipe")]);
  expect(await pastedNames({ "text/uri-list": uriList("pipe", "note.txt") })).toEqual([["note.txt", 4]]);
});

test("without copied files the copied picture is pasted, also when it comes a moment later", async () => {
  const names = /^Pasted image \d+\.png$/;
  // A web link is no copied file, so the picture is used; 24 is the length of the bare header.
  expect(await pastedNames({ "text/uri-list": "https://vantorel.example" }, [png(2, 2)])).toEqual([
    [expect.stringMatching(names), 24],
  ]);
  // The first look finds no picture and the second does. It is waited for because a PNG format is
  // announced, in whatever case; the next line announces text alone and gets nothing.
  expect(await pastedNames({ "IMAGE/png": "" }, [null, png(2, 2)])).toHaveLength(1);
  expect(await pastedNames({ "text/plain": "text" }, [null, png(2, 2)])).toEqual([]);
  // The data is just 24 bytes long, so the refusal must come from the dimensions: 16,384 × 4097 is
  // 67,125,248 pixels.
  expect(await pastedNames({}, [png(16_384, 4097)])).toEqual([]);
});

test("text and pictures beyond the limits are neither read nor written", async () => {
  const window = new FakeWindow({ bounds: { width: 100, height: 100 } });
  const long = "x".repeat(1_000_001);
  const clipboard = fakeClipboard({ "text/plain": long, "text/html": long });
  const requests = createClipboardRequests(clipboard);
  const dataUrl = (bytes: Buffer) => `data:image/png;base64,${bytes.toString("base64")}`;
  expect(await requests["nuvrel:clipboard-read-text"]()).toBe("");
  expect(await requests["nuvrel:clipboard-read-html"]()).toBe("");
  expect(await requests["nuvrel:clipboard-write-text"](window, long)).toBe(false);
  // This is only 200,000 pixels, so here it is the width that is too much.
  expect(await requests["nuvrel:clipboard-write-png"](window, dataUrl(png(20_000, 10)))).toBe(false);
  // The window is 100 wide and the rectangle begins at 200, so nothing of it lies inside.
  expect(await requests["nuvrel:clipboard-capture-rect"](window, { x: 200, y: 0, width: 9, height: 9 })).toBe(
    false,
  );
  expect(clipboard.written).toEqual([]);

  expect(await requests["nuvrel:clipboard-write-text"](window, "text")).toBe(true);
  expect(await requests["nuvrel:clipboard-write-png"](window, dataUrl(png(20, 10)))).toBe(true);
  expect(clipboard.written).toEqual(["text", png(20, 10)]);
});
