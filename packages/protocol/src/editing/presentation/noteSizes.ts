import { LEGACY_NOTE_LAYOUT } from "../../note/appearance.js";
import type { NoteLayout, NuvrelNote } from "../../note/types.js";

/** The width in pixels at which a note's text has its normal size. */
const NORMAL_NOTE_WIDTH = 336;
/** An image's share of the width while nobody has chosen one, and the most that a new image takes. */
const DEFAULT_IMAGE_WIDTH = 0.5;
const DEFAULT_IMAGE_ASPECT = 4 / 3;
/** The share of the visible height that a new image fills. */
const NEW_IMAGE_HEIGHT = 0.8;

/** Screens measure 0, and now and then nothing, before they are laid out. */
const atLeastOnePixel = (pixels: number | undefined): number => Math.max(1, pixels || 1);

const isPositive = (value: number | undefined): value is number =>
  value !== undefined && Number.isFinite(value) && value > 0;

/** The factor by which a note of this width shows its text. */
export const noteDisplayScale = (width: number): number => atLeastOnePixel(width) / NORMAL_NOTE_WIDTH;

/** The share of its container that an image takes. */
export const imageDisplayFraction = (fraction: number | undefined): number =>
  isPositive(fraction) ? Math.min(1, fraction) : DEFAULT_IMAGE_WIDTH;

/** The width in pixels of an image that takes `fraction` of its container. */
export function imageDisplayWidthToPixels(
  fraction: number | undefined,
  containerWidth: number,
  maximum: number = containerWidth,
): number {
  return Math.min(atLeastOnePixel(maximum), atLeastOnePixel(containerWidth) * imageDisplayFraction(fraction));
}

/** The share of the width for a new image: most of the visible height, but never more than half of the width. */
export function defaultImageDisplayWidth(
  pixelWidth: number | undefined,
  pixelHeight: number | undefined,
  box: { width: number; height: number },
): number {
  const aspect =
    isPositive(pixelWidth) && isPositive(pixelHeight) ? pixelWidth / pixelHeight : DEFAULT_IMAGE_ASPECT;
  const share = (NEW_IMAGE_HEIGHT * atLeastOnePixel(box.height) * aspect) / atLeastOnePixel(box.width);
  return Math.max(Number.EPSILON, Math.min(DEFAULT_IMAGE_WIDTH, share));
}

/** The layout of a note that is measured at this size in pixels. */
export const createNoteLayout = (width: number, height: number): NoteLayout => ({
  version: 1,
  width: atLeastOnePixel(width),
  height: atLeastOnePixel(height),
});

/** The note's own layout where it has a usable one. */
export function noteLayoutOrLegacy({ layout }: Pick<NuvrelNote, "layout">): Readonly<NoteLayout> {
  const isUsable = layout?.version === 1 && isPositive(layout.width) && isPositive(layout.height);
  return isUsable ? layout : LEGACY_NOTE_LAYOUT;
}
