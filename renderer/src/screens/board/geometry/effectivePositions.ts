import type { NuvrelNote } from "@vantorel/protocol";
import { layoutPinsInRows } from "./arrange.js";
import {
  PIN_BOARD_SIZE,
  PIN_GAP_X,
  PIN_GAP_Y,
  type PinPosition,
  type PinPositions,
  type PinSizes,
  type Size,
  UNKNOWN_POSITION,
} from "./board.js";
import { resolvePinCardSize } from "./cardSize.js";
import { listPlacedCards } from "./freeSlot.js";

/**
 * Where every pin lies, the newest first in the list: in rows as long as nobody has arranged them, else where they were
 * put. A pin without a place gets a free one, which isn't kept until the user does something.
 */
export function resolvePinBoardPositions(
  pins: readonly NuvrelNote[],
  stored: PinPositions,
  sizes: PinSizes,
  isManual: boolean,
): PinPositions {
  if (!isManual) return layoutPinsInRows(pins, sizes, PIN_BOARD_SIZE, PIN_BOARD_SIZE);
  const homeless = pins.filter(({ id }) => !stored.has(id));
  if (homeless.length === 0) return stored;
  const rows = layoutPinsInRows(pins, sizes, PIN_BOARD_SIZE, PIN_BOARD_SIZE);
  const positions = new Map(stored);
  const placed = listPlacedCards(pins, stored, sizes);
  for (const pin of homeless) {
    const size = resolvePinCardSize(pin, sizes);
    let { left, top } = rows.get(pin.id) ?? UNKNOWN_POSITION;
    while (placed.some((card) => isTooNear({ left, top }, size, card))) top += size.height + PIN_GAP_Y;
    positions.set(pin.id, { left, top });
    placed.push({ left, top, ...size });
  }
  return positions;
}

const isTooNear = ({ left, top }: PinPosition, { width, height }: Size, card: PinPosition & Size): boolean =>
  left - PIN_GAP_X / 2 < card.left + card.width &&
  left + width + PIN_GAP_X / 2 > card.left &&
  top - PIN_GAP_Y / 2 < card.top + card.height &&
  top + height + PIN_GAP_Y / 2 > card.top;
