import type { NuvrelNote } from "@vantorel/protocol";
import {
  clampCardToBoard,
  PIN_BOARD_CENTRE,
  PIN_CARD_MIN_HEIGHT,
  PIN_GAP_X,
  PIN_GAP_Y,
  type PinPosition,
  type PinPositions,
  type PinSizes,
  SEEN_AT_ONCE,
  type Size,
} from "./board.js";
import { estimateLargestCardSize, resolvePinCardSize } from "./cardSize.js";
import type { Point } from "./zoom.js";

/** Free board that a new card keeps from all others. */
const PIN_SLOT_CLEARANCE = 28;
/** Rings of places around the anchor that are tried. */
const RINGS = 24;

type Card = PinPosition & Size;

/** With all the room that they may need: to measure those that nobody has seen yet, hundreds would have to be drawn. */
export const listPlacedCards = (
  pins: readonly NuvrelNote[],
  positions: PinPositions,
  sizes: PinSizes,
): Card[] =>
  pins.flatMap((pin) => {
    const position = positions.get(pin.id);
    return position ? [{ ...position, ...resolvePinCardSize(pin, sizes, estimateLargestCardSize) }] : [];
  });

/** Whether a card there would keep clear of all others. */
export const isPinSlotFree = (
  { left, top }: PinPosition,
  { width, height }: Size,
  placed: readonly Card[],
): boolean =>
  placed.every(
    (card) =>
      left + width + PIN_SLOT_CLEARANCE <= card.left ||
      left >= card.left + card.width + PIN_SLOT_CLEARANCE ||
      top + height + PIN_SLOT_CLEARANCE <= card.top ||
      top >= card.top + card.height + PIN_SLOT_CLEARANCE,
  );

export const findNewestPin = (pins: readonly NuvrelNote[]): NuvrelNote | undefined =>
  pins.reduce<NuvrelNote | undefined>(
    (newest, pin) => (newest && newest.updatedAt >= pin.updatedAt ? newest : pin),
    undefined,
  );

/** The middle of the pin that was changed last, near which new pins belong; else that of the board. */
export function findNewestPinAnchor(
  pins: readonly NuvrelNote[],
  positions: PinPositions,
  sizes: PinSizes,
): Point {
  const newest = findNewestPin(pins);
  const position = newest && positions.get(newest.id);
  if (!newest || !position) return { x: PIN_BOARD_CENTRE, y: PIN_BOARD_CENTRE };
  const { width, height } = resolvePinCardSize(newest, sizes);
  return { x: position.left + width / 2, y: position.top + Math.min(height, SEEN_AT_ONCE) / 2 };
}

/** The cells of a ring as steps from its middle, from the top left to the bottom right. */
function* listRing(ring: number): Generator<readonly [column: number, row: number]> {
  for (let row = -ring; row <= ring; row++) {
    const step = Math.abs(row) === ring ? 1 : 2 * ring;
    for (let column = -ring; column <= ring; column += step) yield [column, row];
  }
}

/**
 * The places around an anchor, ring by ring; without an end. Once the board is full, they are around it: a card that lay
 * on others would hide them.
 */
function* listSlots(anchor: Point, size: Size): Generator<PinPosition, never> {
  const first = centreCard(anchor, size);
  const stepX = size.width + PIN_GAP_X;
  const stepY = Math.max(PIN_CARD_MIN_HEIGHT, size.height) + PIN_GAP_Y;
  const placeOf = ([column, row]: readonly [number, number]): PinPosition => ({
    left: first.left + column * stepX,
    top: first.top + row * stepY,
  });
  for (let ring = 0; ring <= RINGS; ring++)
    for (const cell of listRing(ring)) yield clampCardToBoard(placeOf(cell), size);
  for (let ring = 1; ; ring++) for (const cell of listRing(ring)) yield placeOf(cell);
}

const centreCard = ({ x, y }: Point, size: Size): PinPosition =>
  clampCardToBoard({ left: x - size.width / 2, top: y - size.height / 2 }, size);

/**
 * Finds free places near one anchor, for one card after the other. Places only ever get taken, so the search for a card
 * goes on where it ended for the last one of that size: a whole board can arrive at once.
 */
export function createSlotFinder(
  anchor: Point,
  pins: readonly NuvrelNote[],
  positions: PinPositions,
  sizes: PinSizes,
): (size: Size) => PinPosition {
  const placed = listPlacedCards(pins, positions, sizes);
  const searches = new Map<string, Generator<PinPosition, never>>();
  return (size) => {
    const key = `${size.width} ${size.height}`;
    const slots = searches.get(key) ?? listSlots(anchor, size);
    searches.set(key, slots);
    let position = slots.next().value;
    while (!isPinSlotFree(position, size, placed)) position = slots.next().value;
    placed.push({ ...position, ...size });
    return position;
  };
}

/** The nearest free place for one card. */
export const findFreePinSlot = (
  anchor: Point,
  size: Size,
  pins: readonly NuvrelNote[],
  positions: PinPositions,
  sizes: PinSizes,
): PinPosition => createSlotFinder(anchor, pins, positions, sizes)(size);
