/*
 * Turns the stored texts of a room's board layout into typed values. The readers fetch a text
 * through `getItem`, and except for the manual flag, which is compared as plain text, they parse
 * it as JSON, check its shape and build a new value from the known fields, so other fields are
 * dropped. Positions and sizes share `readEntries` and differ only in the check of a single entry.
 * Nothing is kept between calls, so the readers can run in any order. The order of the key list
 * does matter: `createImportedLayoutView` picks positions, sizes and order from it by index.
 */
import { isRecord } from "@vantorel/protocol";
import {
  pinBoardManualKey,
  pinBoardOrderKey,
  pinBoardPositionsKey,
  pinBoardSizesKey,
  pinBoardViewportKey,
} from "../storage/storageKeys.js";
import type { WindowStorage } from "../storage/windowStorage.js";

// The board skips what it can't read in its records. Who carries them elsewhere must not: what is left out would be
// gone. So everything here throws at the first thing that isn't as it should be; null is a record that isn't there.

/** By pin id. */
export type PinBoardPositions = ReadonlyMap<string, { left: number; top: number }>;
export type PinBoardSizes = ReadonlyMap<
  string,
  { width: number; height: number; manual: true; contentKey?: string }
>;
export interface PinBoardViewport {
  worldX: number;
  worldY: number;
  zoom: number;
  fit?: boolean;
}

/**
 * Needs no more than `getItem`, so a `StagedStorage` or a plain object over the values in a
 * cleanup marker can be read in the same way.
 */
export type LayoutReader = Pick<WindowStorage, "getItem">;

const MAX_PIN_ID_UNITS = 128;

/** Position, manual flag, sizes, order and viewport of a room. */
export const pinBoardLayoutKeys = (code: string): readonly string[] => [
  pinBoardPositionsKey(code),
  pinBoardManualKey(code),
  pinBoardSizesKey(code),
  pinBoardOrderKey(code),
  pinBoardViewportKey(code),
];

function check(isValid: boolean, message: string): asserts isValid {
  if (!isValid) throw new Error(message);
}

/**
 * `Number.isFinite` converts nothing: "12" fails, and so does 1e999, which `JSON.parse` turns into
 * Infinity.
 */
const isNumber = (value: unknown): value is number => Number.isFinite(value);
const isLength = (value: unknown): value is number => isNumber(value) && value > 0;
const isPinId = (id: unknown): id is string =>
  typeof id === "string" && id.length > 0 && id.length <= MAX_PIN_ID_UNITS;

function readPinBoardLayoutValue(storage: LayoutReader, key: string): unknown {
  const text = storage.getItem(key);
  if (text === null) return null;
  try {
    return JSON.parse(text);
  } catch {
    throw new Error(`Pin Board layout value ${key} is malformed.`);
  }
}

function readEntries<Entry>(
  storage: LayoutReader,
  key: string,
  name: string,
  readEntry: (entry: Record<string, unknown>) => Entry,
): ReadonlyMap<string, Entry> | null {
  if (storage.getItem(key) === null) return null;
  const record = readPinBoardLayoutValue(storage, key);
  check(isRecord(record), `Pin Board ${name}s are invalid.`);
  return new Map(
    Object.entries(record).map(([id, entry]) => {
      // One bad entry fails the whole record, so a caller never gets a part of the pins.
      check(isPinId(id) && isRecord(entry), `Pin Board ${name} entry is invalid.`);
      return [id, readEntry(entry)];
    }),
  );
}

export const readPinBoardPositions = (storage: LayoutReader, key: string): PinBoardPositions | null =>
  readEntries(storage, key, "position", ({ left, top }) => {
    check(isNumber(left) && isNumber(top), "Pin Board position coordinates are invalid.");
    return { left, top };
  });

export const readPinBoardSizes = (storage: LayoutReader, key: string): PinBoardSizes | null =>
  readEntries(storage, key, "size", ({ width, height, manual, contentKey }) => {
    const message = "Pin Board size dimensions are invalid.";
    check(isLength(width) && isLength(height) && manual === true, message);
    check(contentKey === undefined || typeof contentKey === "string", message);
    // `contentKey` is left out when absent, not set to undefined, so the entry has no such key.
    return { width, height, manual, ...(contentKey !== undefined && { contentKey }) };
  });

export function readPinBoardOrder(storage: LayoutReader, key: string): readonly string[] | null {
  // Tells a missing record from the stored text "null", which also parses to null but then fails
  // the array check and throws.
  if (storage.getItem(key) === null) return null;
  const order = readPinBoardLayoutValue(storage, key);
  check(Array.isArray(order) && order.every(isPinId), "Pin Board order is invalid.");
  // A repeated id keeps its first place: ["a", "b", "a"] becomes ["a", "b"].
  return [...new Set(order as string[])];
}

export function readPinBoardViewport(storage: LayoutReader, key: string): PinBoardViewport | null {
  if (storage.getItem(key) === null) return null;
  const viewport = readPinBoardLayoutValue(storage, key);
  check(isRecord(viewport), "Pin Board viewport is invalid.");
  const { worldX, worldY, zoom, fit } = viewport;
  const message = "Pin Board viewport values are invalid.";
  // The world coordinates may be zero or negative, but a zoom of 0 throws.
  check(isNumber(worldX) && isNumber(worldY) && isLength(zoom), message);
  check(fit === undefined || typeof fit === "boolean", message);
  return { worldX, worldY, zoom, ...(fit !== undefined && { fit }) };
}

export function readPinBoardManualFlag(storage: LayoutReader, key: string): boolean | null {
  const text = storage.getItem(key);
  // Only these exact texts count; "1" or " true" throws.
  check(text === null || text === "true" || text === "false", "Pin Board manual-layout flag is invalid.");
  return text === null ? null : text === "true";
}
