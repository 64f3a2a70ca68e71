import type { CaretRect } from "./dropTargets.js";
import { offsetToViewPoint } from "./viewPositions.js";

const CARET_WIDTH = 2;

/** Where a caret at the offset shows, in window coordinates. */
export function caretRectAt(region: HTMLElement, offset: number): CaretRect {
  const point = offsetToViewPoint(region, offset);
  const range = document.createRange();
  range.setStart(point.node, point.offset);
  let box = range.getBoundingClientRect();
  // An empty line has no text to measure, but the break in it is as high as text and stands where the caret does.
  const lineBreak = point.node.childNodes[point.offset];
  if (box.height === 0 && lineBreak instanceof Element) box = lineBreak.getBoundingClientRect();
  return { left: box.left, top: box.top, width: CARET_WIDTH, height: box.height };
}

/** Screen pixels per pixel of the layout: a board shows its pins enlarged or reduced. */
const scaleOf = (region: HTMLElement, box: DOMRect): number => box.height / (region.offsetHeight || 1) || 1;

/** How far below the region's upper edge a caret shows, in pixels of its layout. */
export function caretTopWithin(region: HTMLElement, offset: number): number {
  const box = region.getBoundingClientRect();
  return (caretRectAt(region, offset).top - box.top) / scaleOf(region, box);
}

/**
 * How far the region has to scroll, in pixels of its layout, for a stretch of the window to stand between its paddings,
 * as the browser does it for one who types. Of one that is too high, the upper part shows.
 */
export function scrollToReveal(
  region: HTMLElement,
  { top, height }: Pick<DOMRect, "top" | "height">,
): number {
  const box = region.getBoundingClientRect();
  const scale = scaleOf(region, box);
  const { paddingTop, paddingBottom } = getComputedStyle(region);
  const above = top - box.top - (Number.parseFloat(paddingTop) || 0) * scale;
  const below = top + height - box.bottom + (Number.parseFloat(paddingBottom) || 0) * scale;
  if (below > 0 && above > 0) return Math.min(below, above) / scale;
  return above < 0 ? above / scale : 0;
}
