import type { NuvrelNote } from "@vantorel/protocol";
import {
  PIN_BOARD_CENTRE,
  PIN_BOARD_MARGIN_TOP,
  PIN_BOARD_MARGIN_X,
  PIN_GAP_X,
  PIN_GAP_Y,
  type PinPosition,
  type PinPositions,
  type PinSizes,
  type Size,
} from "./board.js";
import { resolvePinCardSize } from "./cardSize.js";
import { PIN_BOARD_MIN_ZOOM, PIN_FIT_PADDING_X, PIN_FIT_PADDING_Y } from "./zoom.js";

/** Narrower than this no window is taken to be, in pixels. */
const MIN_AREA = 240;

interface Row extends Size {
  /** Its cards are those of the list from here up to `end`. */
  readonly start: number;
  readonly end: number;
}

const heightOf = (rows: readonly Row[]): number =>
  rows.reduce((sum, { height }) => sum + height, 0) + PIN_GAP_Y * Math.max(0, rows.length - 1);

/** The places of the cards in rows, each of which begins where `startOf` says. */
function placeRows(
  pins: readonly NuvrelNote[],
  cards: readonly Size[],
  rows: readonly Row[],
  firstTop: number,
  startOf: (row: Row) => number,
): Map<string, PinPosition> {
  const positions = new Map<string, PinPosition>();
  let top = firstTop;
  for (const row of rows) {
    let left = startOf(row);
    for (let index = row.start; index < row.end; index++) {
      positions.set(pins[index]!.id, { left, top });
      left += cards[index]!.width + PIN_GAP_X;
    }
    top += row.height + PIN_GAP_Y;
  }
  return positions;
}

/** Rows as wide as the area allows, centred in it. */
export function layoutPinsInRows(
  pins: readonly NuvrelNote[],
  sizes: PinSizes,
  areaWidth: number,
  areaHeight: number,
  originX = 0,
  originY = 0,
): PinPositions {
  const cards = pins.map((pin) => resolvePinCardSize(pin, sizes));
  const widest = Math.max(MIN_AREA, areaWidth - 2 * PIN_BOARD_MARGIN_X);
  const rows: Row[] = [];
  for (const [index, { width, height }] of cards.entries()) {
    const row = rows.at(-1);
    if (!row || row.width + PIN_GAP_X + width > widest)
      rows.push({ start: index, end: index + 1, width, height });
    else
      rows[rows.length - 1] = {
        start: row.start,
        end: index + 1,
        width: row.width + PIN_GAP_X + width,
        height: Math.max(row.height, height),
      };
  }
  const highest = originY <= 1 ? PIN_BOARD_MARGIN_TOP : originY + PIN_BOARD_MARGIN_X;
  const firstTop = Math.max(highest, originY + (areaHeight - heightOf(rows)) / 2);
  return placeRows(
    pins,
    cards,
    rows,
    firstTop,
    ({ width }) => originX + Math.max(PIN_BOARD_MARGIN_X, (areaWidth - width) / 2),
  );
}

function cutIntoRows(cards: readonly Size[], columns: number): Row[] {
  const rows: Row[] = [];
  for (let start = 0; start < cards.length; start += columns) {
    const end = Math.min(cards.length, start + columns);
    let width = -PIN_GAP_X;
    let height = 0;
    for (let index = start; index < end; index++) {
      width += cards[index]!.width + PIN_GAP_X;
      height = Math.max(height, cards[index]!.height);
    }
    rows.push({ start, end, width, height });
  }
  return rows;
}

export interface PinLayout extends Size {
  readonly positions: PinPositions;
}

/** Centred rows of so many cards each. */
export function layoutPinsInColumns(
  pins: readonly NuvrelNote[],
  sizes: PinSizes,
  columns: number,
): PinLayout {
  const cards = pins.map((pin) => resolvePinCardSize(pin, sizes));
  const rows = cutIntoRows(cards, columns);
  const width = rows.reduce((most, row) => Math.max(most, row.width), 0);
  const positions = placeRows(pins, cards, rows, 0, (row) => (width - row.width) / 2);
  return { positions, width, height: heightOf(rows) };
}

/** Zooms closer than this are the same: then the layout whose form is nearer to the window's is better. */
const ZOOM_TOLERANCE = 0.0001;

/** The number of columns with which the cards are shown largest in a window; every number is tried. */
export function arrangePinsToFit(
  pins: readonly NuvrelNote[],
  sizes: PinSizes,
  viewportWidth: number,
  viewportHeight: number,
  paddingX: number = PIN_FIT_PADDING_X,
  paddingY: number = PIN_FIT_PADDING_Y,
): PinLayout & { zoom: number } {
  if (pins.length === 0) return { positions: new Map(), width: 0, height: 0, zoom: 1 };
  const areaWidth = Math.max(MIN_AREA, viewportWidth - 2 * paddingX);
  const areaHeight = Math.max(MIN_AREA, viewportHeight - 2 * paddingY);
  const cards = pins.map((pin) => resolvePinCardSize(pin, sizes));
  let best = { columns: 0, zoom: 0, distance: 0 };
  for (let columns = 1; columns <= pins.length; columns++) {
    const rows = cutIntoRows(cards, columns);
    const width = rows.reduce((most, row) => Math.max(most, row.width), 0);
    const height = heightOf(rows);
    const zoom = Math.min(1, areaWidth / Math.max(1, width), areaHeight / Math.max(1, height));
    const distance = Math.abs(width / Math.max(1, height) - areaWidth / areaHeight);
    const gain = zoom - best.zoom;
    const isNearer = Math.abs(gain) <= ZOOM_TOLERANCE && distance < best.distance;
    if (best.columns === 0 || gain > ZOOM_TOLERANCE || isNearer) best = { columns, zoom, distance };
  }
  const { positions, width, height } = layoutPinsInColumns(pins, sizes, best.columns);
  const x = PIN_BOARD_CENTRE - width / 2;
  const y = PIN_BOARD_CENTRE - height / 2;
  const centred = Array.from(
    positions,
    ([id, { left, top }]) => [id, { left: left + x, top: top + y }] as const,
  );
  const zoom = Math.max(PIN_BOARD_MIN_ZOOM, best.zoom);
  return { positions: new Map(centred), width, height, zoom };
}
