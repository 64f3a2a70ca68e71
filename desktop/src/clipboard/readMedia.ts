import { basename } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { ClipboardMedia } from "@vantorel/renderer/bridge/desktopBridge";
import type { Clipboard } from "@vantorel/shell";
import type { Copied } from "../bridge/register.js";
import { isSafeClipboardPngBytes } from "../security.js";
import { readBoundedClipboardFile, readClipboardFilePaths } from "./copiedFiles.js";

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
