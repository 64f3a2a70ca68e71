import { constants, open } from "node:fs/promises";
import type { Clipboard } from "@vantorel/shell";
import {
  isSafeClipboardFileSize,
  MAX_CLIPBOARD_FILE_LIST_BYTES,
  parseClipboardFilePaths,
} from "../security.js";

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
