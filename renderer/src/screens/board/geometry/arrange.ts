import type { NuvrelNote } from "@vantorel/protocol";
import {
  PIN_BOARD_CENTRE,
  PIN_BOARD_MARGIN_TOP,
  PIN_BOARD_MARGIN_X,
  PIN_CARD_WIDTH,
  PIN_GAP_X,
  PIN_GAP_Y,
  type PinPosition,
  type PinPositions,
  type PinSizes,
  SEEN_AT_ONCE,
  type Size,
} from "./board.js";
import { resolvePinCardSize } from "./cardSize.js";
import { PIN_FIT_PADDING_X, PIN_FIT_PADDING_Y, SMALLEST_READABLE_ZOOM } from "./zoom.js";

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

/** Of a card and the gap beside it. */
const COLUMN_PITCH = PIN_CARD_WIDTH + PIN_GAP_X;

/**
 * Columns side by side. Each pin goes where the most room is, from the left: a long one takes a column for itself and pushes
 * none of the others away. Of the height, it counts with its beginning.
 */
function layoutPinsInPage(pins: readonly NuvrelNote[], sizes: PinSizes, columns: number): PinLayout {
  const ends: number[] = Array(columns).fill(0);
  const positions = new Map<string, PinPosition>();
  let width = 0;
  let height = 0;
  for (const pin of pins) {
    const card = resolvePinCardSize(pin, sizes);
    const taken = Math.min(columns, Math.ceil((card.width + PIN_GAP_X) / COLUMN_PITCH));
    const tops = ends.slice(taken - 1).map((_, column) => Math.max(...ends.slice(column, column + taken)));
    const top = Math.min(...tops);
    const column = tops.indexOf(top);
    positions.set(pin.id, { left: column * COLUMN_PITCH, top });
    ends.fill(top + card.height + PIN_GAP_Y, column, column + taken);
    width = Math.max(width, column * COLUMN_PITCH + card.width);
    height = Math.max(height, top + Math.min(card.height, SEEN_AT_ONCE));
  }
  return { positions, width, height };
}

/** So much smaller than they could be, all pins together are a thin strip. */
const STRIP_FACTOR = 2;

/**
 * A page as wide as the window where one can read it. Of many pins that would be a thin strip: then it is wider, as long as that
 * shows it larger as a whole.
 */
function layoutPinsToRead(pins: readonly NuvrelNote[], sizes: PinSizes, area: Size): PinLayout {
  const widest = area.width / SMALLEST_READABLE_ZOOM;
  let columns = Math.min(pins.length, Math.max(1, Math.floor((widest + PIN_GAP_X) / COLUMN_PITCH)));
  const narrow = layoutPinsInPage(pins, sizes, columns);
  let page = narrow;
  while (columns < pins.length) {
    const wider = layoutPinsInPage(pins, sizes, ++columns);
    if (fitZoom(wider, area) <= fitZoom(page, area) + ZOOM_TOLERANCE) break;
    page = wider;
  }
  return fitZoom(page, area) > STRIP_FACTOR * fitZoom(narrow, area) ? page : narrow;
}

/** Zooms closer than this are the same: then the layout whose form is nearer to the window's is better. */
const ZOOM_TOLERANCE = 0.0001;

/** The largest zoom at which all of it is in view. */
const fitZoom = ({ width, height }: Size, area: Size): number =>
  Math.min(1, area.width / Math.max(1, width), area.height / Math.max(1, height));

export interface Arrangement extends PinLayout, PinPosition {
  /** The largest at which they could all be in view. */
  readonly zoom: number;
}

/**
 * The number of columns with which the cards are shown largest in a window; every number is tried. Where nobody could read
 * them like that, they make a page that one can go through.
 */
export function arrangePinsToFit(
  pins: readonly NuvrelNote[],
  sizes: PinSizes,
  viewportWidth: number,
  viewportHeight: number,
  paddingX: number = PIN_FIT_PADDING_X,
  paddingY: number = PIN_FIT_PADDING_Y,
): Arrangement {
  const area: Size = {
    width: Math.max(MIN_AREA, viewportWidth - 2 * paddingX),
    height: Math.max(MIN_AREA, viewportHeight - 2 * paddingY),
  };
  const cards = pins.map((pin) => resolvePinCardSize(pin, sizes));
  let best = { columns: 0, zoom: 1, distance: 0 };
  for (let columns = 1; columns <= pins.length; columns++) {
    const rows = cutIntoRows(cards, columns);
    const width = rows.reduce((most, row) => Math.max(most, row.width), 0);
    const height = heightOf(rows);
    const zoom = fitZoom({ width, height }, area);
    const distance = Math.abs(width / Math.max(1, height) - area.width / area.height);
    const gain = zoom - best.zoom;
    const isNearer = Math.abs(gain) <= ZOOM_TOLERANCE && distance < best.distance;
    if (best.columns === 0 || gain > ZOOM_TOLERANCE || isNearer) best = { columns, zoom, distance };
  }
  const { zoom, columns } = best;
  const { positions, width, height } =
    zoom < SMALLEST_READABLE_ZOOM
      ? layoutPinsToRead(pins, sizes, area)
      : layoutPinsInColumns(pins, sizes, columns);
  const x = PIN_BOARD_CENTRE - width / 2;
  const y = Math.max(PIN_BOARD_MARGIN_TOP, PIN_BOARD_CENTRE - height / 2);
  const centred = Array.from(
    positions,
    ([id, { left, top }]) => [id, { left: left + x, top: top + y }] as const,
  );
  return { positions: new Map(centred), left: x, top: y, width, height, zoom };
}
