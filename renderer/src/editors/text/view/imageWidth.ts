import { imageDisplayWidthToPixels } from "@vantorel/protocol";

/** Widths closer than this are the same, or measuring and layout would feed each other. */
const WIDTH_TOLERANCE = 0.25;

/** The stylesheet also places the text by it. */
export const IMAGE_WIDTH = "--image-width";

/** Gives the atom of an image its share of the text's width. */
export function setImageWidth(
  { style }: HTMLElement,
  displayWidth: number | undefined,
  containerWidth: number,
): void {
  const width = imageDisplayWidthToPixels(displayWidth, containerWidth);
  const current = Number.parseFloat(style.getPropertyValue(IMAGE_WIDTH));
  if (!(Math.abs(current - width) <= WIDTH_TOLERANCE)) style.setProperty(IMAGE_WIDTH, `${width}px`);
}
