import { PIN_BOARD_SIZE, type Size } from "./board.js";

/** The zoom is the number of screen pixels for each board unit. */
export const PIN_BOARD_MIN_ZOOM = 0.001;
export const PIN_BOARD_MAX_ZOOM = 3;
/** Letters are 8 pixels high there. */
export const SMALLEST_READABLE_ZOOM = 0.5;
/** Screen pixels that stay free around what is fitted into the window: the bars stand there. */
export const PIN_FIT_PADDING_X = 48;
export const PIN_FIT_PADDING_Y = 96;

export interface Point {
  readonly x: number;
  readonly y: number;
}

/** A part of the board in board units. */
export interface BoardRect {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

export const WHOLE_BOARD: BoardRect = { left: 0, top: 0, right: PIN_BOARD_SIZE, bottom: PIN_BOARD_SIZE };

/** The board, or more where pins with so many units around them take more. */
export const extendBoard = ({ left, top, right, bottom }: BoardRect, margin: number): BoardRect => ({
  left: Math.min(WHOLE_BOARD.left, left - margin),
  top: Math.min(WHOLE_BOARD.top, top - margin),
  right: Math.max(WHOLE_BOARD.right, right + margin),
  bottom: Math.max(WHOLE_BOARD.bottom, bottom + margin),
});

/** The zoom at which all of the board is just in view: the smallest there is. */
export const computeBoardFitZoom = (
  boardWidth: number,
  boardHeight: number,
  viewportWidth: number,
  viewportHeight: number,
): number =>
  Math.max(
    PIN_BOARD_MIN_ZOOM,
    Math.min(1, viewportWidth / Math.max(1, boardWidth), viewportHeight / Math.max(1, boardHeight)),
  );

export const clampZoom = (zoom: number, fitZoom: number): number =>
  Math.max(fitZoom, Math.min(PIN_BOARD_MAX_ZOOM, zoom));

/** What a window can scroll over, in screen pixels, and where the board's origin lies in it. */
export interface WorldGeometry extends Size {
  readonly offsetX: number;
  readonly offsetY: number;
}

/** A board that is smaller than the window lies in its middle. */
export function computeBoardWorldGeometry(
  viewportWidth: number,
  viewportHeight: number,
  zoom: number,
  { left, top, right, bottom }: BoardRect = WHOLE_BOARD,
): WorldGeometry {
  const width = Math.max(viewportWidth, (right - left) * zoom);
  const height = Math.max(viewportHeight, (bottom - top) * zoom);
  return {
    width,
    height,
    offsetX: (width - (right - left) * zoom) / 2 - left * zoom,
    offsetY: (height - (bottom - top) * zoom) / 2 - top * zoom,
  };
}

/** Where to look to see all of a rectangle. It is never shown larger than life. */
function fitRectInViewport({ left, top, right, bottom }: BoardRect, viewport: Size) {
  const width = Math.max(1, right - left);
  const height = Math.max(1, bottom - top);
  const zoomX = Math.max(1, viewport.width - 2 * PIN_FIT_PADDING_X) / width;
  const zoomY = Math.max(1, viewport.height - 2 * PIN_FIT_PADDING_Y) / height;
  const zoom = Math.max(PIN_BOARD_MIN_ZOOM, Math.min(1, zoomX, zoomY));
  return { centerX: left + width / 2, centerY: top + height / 2, zoom };
}

/** The part of the board that pins take. */
export interface PinsExtent extends BoardRect {
  /** The same as `bottom` where only the beginning of long pins counts. */
  readonly beginningsBottom: number;
}

/** So much smaller than they could be, pins are specks beside a long one. */
const SPECKS_FACTOR = 2;

/** Where to look to see all pins: as a whole, or only the beginning of long ones where these would make all others specks. */
export function fitPinsInViewport(pins: PinsExtent, viewport: Size) {
  const whole = fitRectInViewport(pins, viewport);
  const beginnings = fitRectInViewport({ ...pins, bottom: pins.beginningsBottom }, viewport);
  return beginnings.zoom > SPECKS_FACTOR * whole.zoom ? beginnings : whole;
}

export const computeCardFocusZoom = (
  { width, height }: Size,
  viewportWidth: number,
  viewportHeight: number,
): number =>
  Math.max(
    PIN_BOARD_MIN_ZOOM,
    Math.min(
      1,
      (viewportWidth - 2 * PIN_FIT_PADDING_X) / Math.max(1, width),
      (viewportHeight - 2 * PIN_FIT_PADDING_Y) / Math.max(1, height),
    ),
  );

/** The percentage that the controls show: 0 for the whole board, 100 for life size, 300 at the most. */
export function zoomToPercent(zoom: number, fitZoom: number): number {
  if (zoom > 1) return zoom * 100;
  return Math.max(0, Math.min(100, ((zoom - fitZoom) / Math.max(0.001, 1 - fitZoom)) * 100));
}

export const percentToZoom = (percent: number, fitZoom: number): number =>
  percent > 100 ? percent / 100 : fitZoom + ((1 - fitZoom) * Math.max(0, percent)) / 100;
