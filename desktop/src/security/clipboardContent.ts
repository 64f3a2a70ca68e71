import { fileURLToPath } from "node:url";
import { isRecord } from "@vantorel/protocol";
import { MAX_CLIPBOARD_TEXT_LENGTH } from "@vantorel/renderer/bridge/desktopBridge";
import { isSafeClipboardImageDimensions } from "./png.js";

export const MAX_CLIPBOARD_FILE_COUNT = 256;
export const MAX_CLIPBOARD_FILE_BYTES = 256 * 1024 * 1024; // a paste is held in memory
export const MAX_CLIPBOARD_AGGREGATE_BYTES = 256 * 1024 * 1024;
export const MAX_CLIPBOARD_FILE_LIST_BYTES = 1024 * 1024;
export const MAX_CLIPBOARD_PATH_LENGTH = 32_768; // UTF-16 code units, the longest path of any platform

export function isSafeClipboardText(value: unknown): value is string {
  return typeof value === "string" && value.length <= MAX_CLIPBOARD_TEXT_LENGTH;
}

/** True when a file may join a paste that already holds `fileCount` files of `aggregateBytes` together. */
export function isSafeClipboardFileSize(size: unknown, aggregateBytes = 0, fileCount = 0): boolean {
  return (
    isCount(size) &&
    isCount(aggregateBytes) &&
    isCount(fileCount) &&
    size <= MAX_CLIPBOARD_FILE_BYTES &&
    size + aggregateBytes <= MAX_CLIPBOARD_AGGREGATE_BYTES &&
    fileCount < MAX_CLIPBOARD_FILE_COUNT
  );
}

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;

export function isSafeClipboardPath(value: unknown): value is string {
  return (
    typeof value === "string" &&
    value.length > 0 &&
    value.length <= MAX_CLIPBOARD_PATH_LENGTH &&
    !value.includes("\0")
  );
}

/**
 * The copied files in the clipboard's order, each once: those of the file-name list (UTF-16LE, separated by NUL),
 * then those of the list of file URLs. What is no local file is left out.
 */
export function parseClipboardFilePaths({
  fileNameBuffer,
  uriList,
}: {
  fileNameBuffer?: unknown;
  uriList?: unknown;
}): string[] {
  const paths = new Set<string>();
  const add = (path: string) => {
    if (paths.size < MAX_CLIPBOARD_FILE_COUNT && isSafeClipboardPath(path)) paths.add(path);
  };
  if (
    fileNameBuffer instanceof Uint8Array &&
    fileNameBuffer.length <= MAX_CLIPBOARD_FILE_LIST_BYTES &&
    fileNameBuffer.length % 2 === 0
  )
    for (const name of Buffer.from(fileNameBuffer).toString("utf16le").split("\0")) add(name.trim());

  if (typeof uriList === "string" && uriList.length <= MAX_CLIPBOARD_FILE_LIST_BYTES)
    for (const line of uriList.split(/\r?\n/)) {
      if (paths.size >= MAX_CLIPBOARD_FILE_COUNT) break;
      add(localPathOf(line.trim()) ?? "");
    }
  return [...paths];
}

function localPathOf(line: string): string | null {
  if (!line || line.startsWith("#")) return null;
  try {
    return fileURLToPath(line);
  } catch {
    return null; // ordinary text, or a file of another machine
  }
}

interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

/**
 * The part of the requested rectangle that lies in the window's content area, in whole pixels of the page, or null
 * when nothing of it does or the request is no rectangle at all.
 */
export function normalizeClipboardCaptureRect(
  requested: unknown,
  contentBounds: { width: number; height: number },
): Rectangle | null {
  if (!isRecord(requested)) return null;
  const { x, y, width, height } = requested;
  if (![x, y, width, height].every(Number.isFinite) || Number(width) <= 0 || Number(height) <= 0) return null;
  const horizontal = clip(x as number, width as number, contentBounds.width);
  const vertical = clip(y as number, height as number, contentBounds.height);
  const result = {
    x: horizontal.start,
    y: vertical.start,
    width: horizontal.end - horizontal.start,
    height: vertical.end - vertical.start,
  };
  return isSafeClipboardImageDimensions(result) ? result : null;
}

/** Rounds outwards, so that no pixel of the requested range is cut. */
function clip(start: number, length: number, limit: number): { start: number; end: number } {
  return {
    start: Math.max(0, Math.floor(start)),
    end: Math.min(Math.floor(limit), Math.ceil(start + length)),
  };
}
