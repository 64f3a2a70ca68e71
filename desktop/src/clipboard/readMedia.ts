import { constants, open } from "node:fs/promises";
import { basename } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { ClipboardMedia } from "@vantorel/renderer/bridge/desktopBridge";
import type { Clipboard } from "@vantorel/shell";
import type { Copied } from "../bridge/register.js";
import {
  isSafeClipboardFileSize,
  MAX_CLIPBOARD_FILE_LIST_BYTES,
  parseClipboardFilePaths,
} from "../security/clipboardContent.js";
import { isSafeClipboardPngBytes } from "../security/png.js";

// Some programs announce a picture a few milliseconds before they have it.
const IMAGE_RETRY_MS = 18;

/** What can be pasted besides text: the copied files, else the copied picture. */
export async function readClipboardMedia(clipboard: Clipboard): Promise<Copied<ClipboardMedia>[]> {
  const files: Copied<ClipboardMedia>[] = [];
  let total = 0;
  for (const path of await readClipboardFilePaths(clipboard)) {
    const data = await readBoundedClipboardFile(path, total, files.length).catch(() => null); // gone since it was copied
    if (!data) continue;
    files.push({ name: basename(path), mimeType: "", data });
    total += data.length;
  }
  if (files.length > 0) return files;

  const data = await readPicture(clipboard);
  if (!isSafeClipboardPngBytes(data)) return [];
  return [{ name: `Pasted image ${Date.now()}.png`, mimeType: "image/png", data: data! }];
}

async function readPicture(clipboard: Clipboard): Promise<Uint8Array | null> {
  const png = await clipboard.readPng();
  if (png) return png;
  const formats = await clipboard.formats();
  if (!formats.some((format) => /image/i.test(format))) return null;
  await wait(IMAGE_RETRY_MS);
  return clipboard.readPng();
}

// A named pipe would keep the opening waiting for somebody who writes into it. Windows has no such flag.
const READ_WITHOUT_WAITING = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

/** The paths of the files that were copied, in the clipboard's order. */
export async function readClipboardFilePaths(clipboard: Clipboard): Promise<string[]> {
  const formats = await clipboard.formats();
  const read = async (name: string) => {
    const format = formats.find((candidate) => candidate.toLowerCase() === name);
    return format === undefined ? undefined : clipboard.read(format);
  };
  const fileNameBuffer = await read("filenamew");
  const uriBytes = await read("text/uri-list");
  const uriList = uriBytes && new TextDecoder().decode(uriBytes);
  const isTooLong = (list?: { length: number }) => (list?.length ?? 0) > MAX_CLIPBOARD_FILE_LIST_BYTES;
  if (isTooLong(fileNameBuffer) || isTooLong(uriList)) return [];
  return parseClipboardFilePaths({ fileNameBuffer, uriList });
}

/**
 * The file's bytes, or null when it is no regular file, changes meanwhile, or is too large beside the `fileCount`
 * files of `aggregateBytes` that the paste already holds. Fails when it can't be read.
 */
export async function readBoundedClipboardFile(
  filePath: string,
  aggregateBytes: number,
  fileCount: number,
): Promise<Uint8Array | null> {
  const file = await open(filePath, READ_WITHOUT_WAITING);
  try {
    const before = await file.stat();
    if (!before.isFile() || !isSafeClipboardFileSize(before.size, aggregateBytes, fileCount)) return null;
    const bytes = Buffer.alloc(before.size);
    for (let at = 0; at < bytes.length; ) {
      const { bytesRead } = await file.read(bytes, at, bytes.length - at, at);
      if (bytesRead === 0) return null;
      at += bytesRead;
    }
    const after = await file.stat();
    return after.isFile() && after.size === before.size ? bytes : null;
  } finally {
    await file.close();
  }
}
