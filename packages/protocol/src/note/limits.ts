/** The largest note that devices exchange; each value is still allowed. Lengths are UTF-16 code units. */

export const MAX_SYNC_NOTE_TEXT_LENGTH = 1_000_000;
export const MAX_SYNC_ATTACHMENTS_PER_NOTE = 256;
export const MAX_SYNC_DRAWINGS_PER_NOTE = 2048;
/** Holds for a path and for an erasure alike. */
export const MAX_SYNC_POINTS_PER_DRAWING = 50_000;
/** Erasure points included. */
export const MAX_SYNC_TOTAL_DRAWING_POINTS_PER_NOTE = 250_000;
export const MAX_SYNC_ERASURES_PER_DRAWING = 2048;
export const MAX_SYNC_RICH_TEXT_RANGES = 50_000;
export const MAX_SYNC_RICH_TEXT_PARAGRAPHS = 50_000;
/** Pixels. */
export const MAX_SYNC_LAYOUT_DIMENSION = 1_000_000;
/** Heights of the surface: a note can grow far below its card. */
export const MAX_SYNC_DRAWING_Y = 10_000;
/** Shorter sides of the surface. */
export const MAX_SYNC_DRAWING_WIDTH = 100;
/** Pixels. */
export const MAX_SYNC_ATTACHMENT_PIXEL_DIMENSION = 100_000;
/** 9 MiB of content in base64. */
export const MAX_SYNC_LEGACY_DATA_URL_CHARACTERS = 12 * 1024 * 1024;
export const MAX_ATTACHMENT_NAME_LENGTH = 255;
