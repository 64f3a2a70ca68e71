import type { CaretRect } from "./dropTargets.js";
import { offsetToViewPoint } from "./viewPositions.js";

const CARET_WIDTH = 2;
const DEFAULT_LINE_HEIGHT = 20;

/** Where a caret at the offset shows, in window coordinates. */
export function caretRectAt(region: HTMLElement, offset: number): CaretRect {
  const point = offsetToViewPoint(region, offset);
  const range = document.createRange();
  range.setStart(point.node, point.offset);
  const caret = range.getBoundingClientRect();
  if (caret.height > 0) return { left: caret.left, top: caret.top, width: CARET_WIDTH, height: caret.height };
  // An empty line has no text to measure, but its block stands where the caret does.
  return caretRectOfEmptyLine(region, point.node instanceof HTMLElement ? point.node : region);
}

/** Screen pixels per pixel of the layout: a board shows its pins enlarged or reduced. */
const scaleOf = (region: HTMLElement, box: DOMRect): number => box.height / (region.offsetHeight || 1) || 1;

function caretRectOfEmptyLine(region: HTMLElement, block: HTMLElement): CaretRect {
  const style = getComputedStyle(block);
  const box = block.getBoundingClientRect();
  const scale = box.width / (block.offsetWidth || 1) || 1;
  const pixels = (value: string): number => (Number.parseFloat(value) || 0) * scale;
  const left = box.left + pixels(style.paddingLeft);
  const right = box.right - pixels(style.paddingRight) - CARET_WIDTH;
  const height = pixels(getComputedStyle(region).lineHeight) || DEFAULT_LINE_HEIGHT;
  const places: Record<string, number> = { right, center: (left + right) / 2 };
  return {
    left: places[style.textAlign] ?? left,
    top: box.top + pixels(style.paddingTop),
    width: CARET_WIDTH,
    height,
  };
}

/** How far below the region's upper edge a caret shows, in pixels of its layout. */
export function caretTopWithin(region: HTMLElement, offset: number): number {
  const box = region.getBoundingClientRect();
  return (caretRectAt(region, offset).top - box.top) / scaleOf(region, box);
}

/** How far the region has to scroll, in pixels of its layout, for the caret to stand clear of its edges. */
export function scrollToReveal(region: HTMLElement, offset: number): number {
  const caret = caretRectAt(region, offset);
  const box = region.getBoundingClientRect();
  const scale = scaleOf(region, box);
  const style = getComputedStyle(region);
  const top = box.top;
  const bottom = box.bottom - (Number.parseFloat(style.paddingBottom) || 0) * scale;
  if (caret.top + caret.height > bottom) return (caret.top + caret.height - bottom) / scale;
  return caret.top < top ? (caret.top - top) / scale : 0;
}
