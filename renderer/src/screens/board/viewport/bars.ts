/** Pixels from the top of the board to the lower edge of its bars. The stylesheets have the same. */
export const BARS_BOTTOM = 60;
/** The same for who searches: the results stand in a bar of their own. */
export const RESULTS_BOTTOM = 116;
/** Pixels at the bottom right that the zoom controls take, with the edges around them. */
export const ZOOM_CORNER = { width: 168, height: 64 };
/** Pixels that stay free between what floats over the board and the edges around it. */
export const FLOATING_EDGE = 8;
/** Pixels by which the window can go beyond the outermost pins: all that floats over the board has room there. */
export const ROOM_AROUND_PINS = RESULTS_BOTTOM + FLOATING_EDGE;
