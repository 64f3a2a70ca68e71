/** A place on the board in board units: the top left corner of a card. Both axes begin at the board's top left. */
export interface PinPosition {
  readonly left: number;
  readonly top: number;
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

/** How large a card is; by the pin's id. */
export interface PinCardSize extends Size {
  /** The user chose it: a width, and the least height. Otherwise it is what the content was measured to need. */
  readonly manual: boolean;
  /** The content that the height was measured for. */
  readonly contentKey?: string;
}

export type PinPositions = ReadonlyMap<string, PinPosition>;
export type PinSizes = ReadonlyMap<string, PinCardSize>;

/** Sides of the square board, and of the one that the first version had. */
export const PIN_BOARD_SIZE = 8000;
export const LEGACY_PIN_BOARD_SIZE = 32_000;
export const PIN_BOARD_CENTRE = PIN_BOARD_SIZE / 2;

/** As wide as the live note, and one unit higher than wide. */
export const PIN_CARD_WIDTH = 424;
export const PIN_CARD_MIN_HEIGHT = 425;
export const PIN_CARD_MAX_WIDTH = 1800;
/** The smallest that a card can be made, as a share of what its content would like. */
export const PIN_CARD_MIN_SIZE_FACTOR = 0.1;

/** Of a card. Near a longer one is near its beginning. */
export const SEEN_AT_ONCE = 1600;

/** Free board between cards that are laid out. */
export const PIN_GAP_X = 64;
export const PIN_GAP_Y = 54;
/** What a layout in rows keeps free of cards; also the place of a card that has none. */
export const PIN_BOARD_MARGIN_X = 43;
export const PIN_BOARD_MARGIN_TOP = 150;

export const NATURAL_CARD: Size = { width: PIN_CARD_WIDTH, height: PIN_CARD_MIN_HEIGHT };
export const UNKNOWN_POSITION: PinPosition = { left: PIN_BOARD_MARGIN_X, top: PIN_BOARD_MARGIN_TOP };

/** The position moved so that the card lies inside the area; at 0 where the area is too small. */
export const clampCardToArea = (
  { left, top }: PinPosition,
  { width, height }: Size,
  areaWidth: number,
  areaHeight: number,
): PinPosition => ({
  left: Math.max(0, Math.min(Math.max(0, areaWidth - width), left)),
  top: Math.max(0, Math.min(Math.max(0, areaHeight - height), top)),
});

export const clampCardToBoard = (position: PinPosition, size: Size): PinPosition =>
  clampCardToArea(position, size, PIN_BOARD_SIZE, PIN_BOARD_SIZE);
