import type { Rect, Size } from "@vantorel/shell";

/** The live-note window without extension: a surface of 424 × 425 px between title bar, header and toolbar. */
const BASE_WINDOW_WIDTH = 484;
export const BASE_WINDOW_HEIGHT = 638;
export const BASE_WINDOW_SIZE: Size = { width: BASE_WINDOW_WIDTH, height: BASE_WINDOW_HEIGHT };
export const BASE_WINDOW_ASPECT = BASE_WINDOW_WIDTH / BASE_WINDOW_HEIGHT;

export const MIN_PIN_BOARD_SIZE: Size = { width: 720, height: 520 };
const PIN_BOARD_SHARE = 0.7; // of the work area, in both directions

/** The bounds of this size, or as much of it as fits, in the middle of a work area. */
export function centredBounds(workArea: Rect, size: Size): Rect {
  const width = Math.min(size.width, workArea.width);
  const height = Math.min(size.height, workArea.height);
  return {
    x: workArea.x + Math.round((workArea.width - width) / 2),
    y: workArea.y + Math.round((workArea.height - height) / 2),
    width,
    height,
  };
}

/** Where the pin board opens for the first time. */
export function initialPinBoardBounds(workArea: Rect): Rect {
  return centredBounds(workArea, {
    width: Math.max(MIN_PIN_BOARD_SIZE.width, Math.round(workArea.width * PIN_BOARD_SHARE)),
    height: Math.max(MIN_PIN_BOARD_SIZE.height, Math.round(workArea.height * PIN_BOARD_SHARE)),
  });
}
