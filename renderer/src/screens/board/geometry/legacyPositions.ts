import {
  clampCardToBoard,
  NATURAL_CARD,
  PIN_BOARD_CENTRE,
  PIN_BOARD_SIZE,
  PIN_GAP_X,
  PIN_GAP_Y,
  type PinPosition,
  type PinPositions,
} from "./board.js";

/** Cards farther apart than this, from middle to middle, were lost on the larger boards of earlier versions. */
const PIN_NEIGHBOUR_LIMIT = 1200;

const PITCH_X = NATURAL_CARD.width + PIN_GAP_X;
const PITCH_Y = NATURAL_CARD.height + PIN_GAP_Y;

/** The same pins in a square around the middle of the board, in the order in which they lay. */
export function arrangePositionsInSquareGrid(positions: PinPositions): PinPositions {
  if (positions.size === 0) return positions;
  const sorted = [...positions].sort(
    ([id, first], [otherId, second]) =>
      first.top - second.top || first.left - second.left || id.localeCompare(otherId),
  );
  const columns = Math.max(1, Math.ceil(Math.sqrt(sorted.length)));
  const rows = Math.ceil(sorted.length / columns);
  const left = PIN_BOARD_CENTRE - (NATURAL_CARD.width + (columns - 1) * PITCH_X) / 2;
  const top = PIN_BOARD_CENTRE - (NATURAL_CARD.height + (rows - 1) * PITCH_Y) / 2;
  return new Map(
    sorted.map(([id], index) => {
      const place = {
        left: left + (index % columns) * PITCH_X,
        top: top + Math.floor(index / columns) * PITCH_Y,
      };
      return [id, clampCardToBoard(place, NATURAL_CARD)];
    }),
  );
}

/** Positions of an earlier version moved to the middle of the board, and closer together where they were scattered. */
export function recentreLegacyPositions(positions: PinPositions): PinPositions {
  if (positions.size === 0) return positions;
  const { width, height } = NATURAL_CARD;
  const lefts = Array.from(positions.values(), ({ left }) => left);
  const tops = Array.from(positions.values(), ({ top }) => top);
  const middle = (values: readonly number[], size: number) =>
    (values.reduce((least, value) => Math.min(least, value), Infinity) +
      values.reduce((most, value) => Math.max(most, value), -Infinity) +
      size) /
    2;
  const x = PIN_BOARD_CENTRE - middle(lefts, width);
  const y = PIN_BOARD_CENTRE - middle(tops, height);
  const moved = new Map(
    Array.from(positions, ([id, { left, top }]) => [id, { left: left + x, top: top + y }] as const),
  );
  const cards = [...moved.values()];
  const isOutside = ({ left, top }: PinPosition) =>
    left < 0 || top < 0 || left + width > PIN_BOARD_SIZE || top + height > PIN_BOARD_SIZE;
  const isAlone = (card: PinPosition) =>
    !cards.some(
      (other) =>
        other !== card && Math.hypot(other.left - card.left, other.top - card.top) <= PIN_NEIGHBOUR_LIMIT,
    );
  if (cards.some(isOutside) || (cards.length > 1 && cards.some(isAlone)))
    return arrangePositionsInSquareGrid(moved);
  return new Map(Array.from(moved, ([id, position]) => [id, clampCardToBoard(position, NATURAL_CARD)]));
}
