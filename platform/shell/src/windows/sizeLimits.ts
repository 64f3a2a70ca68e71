import type { Size } from "../types.js";

/** What a window keeps to while it is resized. */
export interface SizeLimits {
  minimum: Size;
  /** Width to height, or null for none. */
  ratio: number | null;
}

/** The limits as far as a screen has room for them: nobody could get at what lies below its edge. */
export function fitLimits({ minimum, ratio }: SizeLimits, room: Size): SizeLimits {
  if (minimum.width <= room.width && minimum.height <= room.height) return { minimum, ratio };
  const width = Math.min(minimum.width, room.width);
  return { minimum: { width, height: Math.min(minimum.height, room.height) }, ratio: null };
}
