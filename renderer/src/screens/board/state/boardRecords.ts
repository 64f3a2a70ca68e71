import { isRecord } from "@vantorel/protocol";
import {
  type PinBoardPositionsVersion,
  pinBoardManualKey,
  pinBoardOrderKey,
  pinBoardPositionsKey,
  pinBoardSizesKey,
  pinBoardViewportKey,
} from "../../../storage/storageKeys.js";
import { parseJson, readStorageKey, type WindowStorage } from "../../../storage/windowStorage.js";
import {
  LEGACY_PIN_BOARD_SIZE,
  PIN_BOARD_CENTRE,
  PIN_BOARD_SIZE,
  type PinCardSize,
  type PinPosition,
  type PinPositions,
  type PinSizes,
} from "../geometry/board.js";
import { isManualPinSize } from "../geometry/cardSize.js";
import { recentreLegacyPositions } from "../geometry/legacyPositions.js";
import { clampZoom } from "../geometry/zoom.js";

/** How the pins of a room lie on this desktop's board. Nobody else knows of it. */
export interface BoardLayout {
  readonly positions: PinPositions;
  readonly sizes: PinSizes;
  /** From back to front. It may name pins that have left, and miss some that have just come. */
  readonly order: readonly string[];
  /** The positions are the board's own, not those of the automatic rows. */
  readonly isManual: boolean;
}

/** What one sees of the board: the place in the middle of the window, and how large it is. */
export interface BoardView {
  readonly worldX: number;
  readonly worldY: number;
  readonly zoom: number;
  /** It is the smallest zoom, and follows that when the window changes its size. */
  readonly fit: boolean;
}

const DEFAULT_VIEW: BoardView = { worldX: PIN_BOARD_CENTRE, worldY: PIN_BOARD_CENTRE, zoom: 1, fit: false };

const VERSIONS: readonly PinBoardPositionsVersion[] = [4, 3, 2, 1];

const isNumber = (value: unknown): value is number => Number.isFinite(value);

/** The members of a stored object that can be read. */
function readEntries<Value>(
  text: string | null,
  read: (value: Record<string, unknown>) => Value | null,
): Map<string, Value> {
  const record = parseJson(text);
  const entries = new Map<string, Value>();
  if (!isRecord(record)) return entries;
  for (const [id, value] of Object.entries(record)) {
    const entry = isRecord(value) ? read(value) : null;
    if (entry) entries.set(id, entry);
  }
  return entries;
}

export function parsePinBoardPositions(text: string | null, scale = 1, isLegacy = false): PinPositions {
  const positions = readEntries<PinPosition>(text, ({ left, top }) =>
    isNumber(left) && isNumber(top) ? { left: left * scale, top: top * scale } : null,
  );
  return isLegacy ? recentreLegacyPositions(positions) : positions;
}

/** From the newest record there is, also where it can't be read. */
export function loadPinBoardPositions(storage: WindowStorage, code: string): PinPositions {
  for (const version of VERSIONS) {
    const text = readStorageKey(storage, pinBoardPositionsKey(code, version));
    if (text === null) continue;
    const scale = version === 1 ? PIN_BOARD_SIZE / LEGACY_PIN_BOARD_SIZE : 1;
    return parsePinBoardPositions(text, scale, version !== 4);
  }
  return new Map();
}

function loadManualFlag(storage: WindowStorage, code: string): boolean {
  const texts = VERSIONS.map((version) => readStorageKey(storage, pinBoardManualKey(code, version)));
  return texts.find((text) => text !== null) === "true";
}

export const loadPinBoardSizes = (storage: WindowStorage, code: string): PinSizes =>
  readEntries<PinCardSize>(readStorageKey(storage, pinBoardSizesKey(code)), ({ width, height, manual }) =>
    isNumber(width) && isNumber(height) && manual === true ? { width, height, manual } : null,
  );

export function loadPinBoardOrder(storage: WindowStorage, code: string): string[] {
  const order = parseJson(readStorageKey(storage, pinBoardOrderKey(code)));
  return Array.isArray(order) ? order.filter((id) => typeof id === "string") : [];
}

export const loadBoardLayout = (storage: WindowStorage, code: string): BoardLayout => ({
  positions: loadPinBoardPositions(storage, code),
  sizes: loadPinBoardSizes(storage, code),
  order: loadPinBoardOrder(storage, code),
  isManual: loadManualFlag(storage, code),
});

export function loadPinBoardViewport(storage: WindowStorage, code: string, fitZoom: number): BoardView {
  const view = parseJson(readStorageKey(storage, pinBoardViewportKey(code)));
  if (!isRecord(view)) return DEFAULT_VIEW;
  const { worldX, worldY, zoom } = view;
  if (!isNumber(worldX) || !isNumber(worldY) || !isNumber(zoom)) return DEFAULT_VIEW;
  const fit = view.fit === true;
  const onBoard = (value: number) => Math.max(0, Math.min(PIN_BOARD_SIZE, value));
  return {
    worldX: onBoard(worldX),
    worldY: onBoard(worldY),
    zoom: fit ? fitZoom : clampZoom(zoom, fitZoom),
    fit,
  };
}

/** The sizes that are worth keeping: the others are measured again. */
export const keepManualPinSizes = (sizes: PinSizes): PinSizes =>
  new Map([...sizes].filter(([, entry]) => isManualPinSize(entry)));

/** The records as they are stored, by key. `order` names the pins that are there. */
export const writeBoardLayout = (
  code: string,
  { positions, sizes, isManual }: BoardLayout,
  order: readonly string[],
): [key: string, text: string][] => [
  [pinBoardPositionsKey(code), JSON.stringify(Object.fromEntries(positions))],
  [pinBoardManualKey(code), String(isManual)],
  [pinBoardSizesKey(code), JSON.stringify(Object.fromEntries(keepManualPinSizes(sizes)))],
  [pinBoardOrderKey(code), JSON.stringify(order)],
];

export const writeBoardView = (
  code: string,
  { worldX, worldY, zoom, fit }: BoardView,
): [key: string, text: string] => [pinBoardViewportKey(code), JSON.stringify({ worldX, worldY, zoom, fit })];
