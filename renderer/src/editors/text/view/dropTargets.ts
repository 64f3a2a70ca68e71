/*
 * Turns a pointer position into the text offset where dropped content goes, together with the
 * rectangle of a caret to draw there. Both drop functions first measure the region's blocks and
 * answer points above the first or below the last one from those measurements. Points in between
 * go through the browser's own hit test, and the node it finds is translated into an offset by the
 * region's view lines. Rectangles are in viewport coordinates, so they hold until the next scroll
 * or layout.
 */
import { clampTextOffset } from "@vantorel/protocol";
import type { ViewPoint } from "./readView.js";
import { viewLinesOf } from "./ViewLines.js";

/** A rectangle in window coordinates. */
export interface CaretRect {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** Where something dropped would go, and the caret that shows it. */
export interface DropTarget {
  offset: number;
  rect: CaretRect;
}

const CARET_WIDTH = 2;
const DEFAULT_LINE_HEIGHT = 24;
const MIN_CARET_HEIGHT = 12;

const caretRect = (left: number, top: number, height: number): CaretRect => ({
  left,
  top,
  width: CARET_WIDTH,
  height,
});

/**
 * Computed lengths come as text: "24px" gives 24, while "normal" parses to NaN and takes the
 * fallback.
 */
const pixels = (value: string, fallback: number): number => {
  const number = Number.parseFloat(value);
  return Number.isFinite(number) ? number : fallback;
};

const lineHeightOf = (region: Element): number =>
  pixels(getComputedStyle(region).lineHeight, DEFAULT_LINE_HEIGHT);

const clamp = (value: number, low: number, high: number): number => Math.min(Math.max(value, low), high);

function caretPointFrom(x: number, y: number): ViewPoint | null {
  // Browsers differ in which of the two hit tests they offer; both results are brought to the same
  // node and offset.
  if (document.caretPositionFromPoint) {
    const position = document.caretPositionFromPoint(x, y);
    return position && { node: position.offsetNode, offset: position.offset };
  }
  const range = document.caretRangeFromPoint(x, y);
  return range && { node: range.startContainer, offset: range.startOffset };
}

/** The caret nearest to a point of the screen, or null when the point isn't over the region's text. */
export function caretTargetFromPoint(region: HTMLElement, x: number, y: number): DropTarget | null {
  const point = caretPointFrom(x, y);
  if (!point || !region.contains(point.node)) return null;
  const range = document.createRange();
  // Setting the start of a fresh range past its end moves the end along, so the range is collapsed
  // and measures as a caret.
  range.setStart(point.node, point.offset);
  const caret = range.getBoundingClientRect();
  const element = point.node instanceof Element ? point.node : point.node.parentElement;
  const box = (element ?? region).getBoundingClientRect();
  // A collapsed range can have an all-zero rectangle, for instance in an empty element. A left of
  // 0 is taken as that case, and the pointer's x, kept within the element, stands in.
  const left = caret.left !== 0 ? caret.left : clamp(x, box.left, box.right);
  const hasHeight = caret.height > 0;
  const top = hasHeight ? caret.top : box.top;
  // Without a measured height, an element 0 high gets 12 pixels and one 300 high gets a single
  // line height, such as 24.
  const height = hasHeight
    ? caret.height
    : Math.min(lineHeightOf(region), Math.max(MIN_CARET_HEIGHT, box.height));
  const lines = viewLinesOf(region);
  const offset = clampTextOffset(lines.offsetOf(point.node, point.offset), lines.length);
  return { offset, rect: caretRect(left, top, height) };
}

interface Surroundings {
  blocks: HTMLElement[];
  left: number;
  right: number;
  top: number;
  bottom: number;
  lineHeight: number;
}

/** The lines of the region and the box that holds their text; null while there are none. */
function measureSurroundings(region: HTMLElement): Surroundings | null {
  const blocks = Array.from(region.children) as HTMLElement[];
  if (blocks.length === 0) return null;
  const box = region.getBoundingClientRect();
  const style = getComputedStyle(region);
  return {
    blocks,
    left: box.left + pixels(style.paddingLeft, 0),
    right: box.right - pixels(style.paddingRight, 0),
    top: blocks[0]!.getBoundingClientRect().top,
    bottom: blocks.at(-1)!.getBoundingClientRect().bottom,
    lineHeight: lineHeightOf(region),
  };
}

const startOfText = ({ top, lineHeight }: Surroundings, x: number): DropTarget => ({
  offset: 0,
  rect: caretRect(x, top, lineHeight),
});

function endOfText(region: HTMLElement, { blocks, bottom, lineHeight }: Surroundings, x: number): DropTarget {
  // The last block may wrap over several rows, and the caret belongs on the lowest. With a block
  // from 100 to 172 and a line height of 24 it starts at 148; a block lower than one line keeps
  // its own top.
  const top = Math.max(blocks.at(-1)!.getBoundingClientRect().top, bottom - lineHeight);
  return { offset: viewLinesOf(region).length, rect: caretRect(x, top, lineHeight) };
}

function nearestBlock(blocks: readonly HTMLElement[], y: number): HTMLElement {
  let nearest = blocks[0]!;
  let smallest = Number.POSITIVE_INFINITY;
  for (const block of blocks) {
    const { top, bottom } = block.getBoundingClientRect();
    // Zero inside the block, otherwise the gap to its nearer edge: y 50 is 10 away from a block
    // from 60 to 80. On a tie the earlier block stays.
    const distance = Math.max(0, top - y, y - bottom);
    if (distance < smallest) {
      nearest = block;
      smallest = distance;
    }
  }
  return nearest;
}

/** Where an image goes: to the beginning of the row under the pointer, which for a centred row is its middle. */
export function blockDropTargetFromPoint(region: HTMLElement, y: number): DropTarget | null {
  const around = measureSurroundings(region);
  if (!around) return caretTargetFromPoint(region, region.getBoundingClientRect().left, y);
  const block = nearestBlock(around.blocks, y);
  const { textAlign } = getComputedStyle(block);
  let x = around.left + CARET_WIDTH;
  if (textAlign === "right" || textAlign === "end") x = around.right - CARET_WIDTH;
  else if (textAlign === "center") x = (around.left + around.right) / 2;
  if (y < around.top) return startOfText(around, x);
  if (y > around.bottom) return endOfText(region, around, x);
  const { top, bottom } = block.getBoundingClientRect();
  // The point is pulled a pixel inside the nearest block, so that a gap between blocks still hits
  // a row: for a block from 40 to 64, y 70 becomes 63.
  return caretTargetFromPoint(region, x, clamp(y, top + 1, bottom - 1));
}

/** Where a file goes: to the character under the pointer. */
export function inlineDropTargetFromPoint(region: HTMLElement, x: number, y: number): DropTarget | null {
  const around = measureSurroundings(region);
  if (!around) return caretTargetFromPoint(region, x, y);
  const inside = clamp(x, around.left, around.right);
  if (y <= around.top) return startOfText(around, inside);
  if (y >= around.bottom) return endOfText(region, around, inside);
  const target = caretTargetFromPoint(region, inside, y);
  if (target) return target;
  const block = nearestBlock(around.blocks, y);
  const box = block.getBoundingClientRect();
  // The hit test found no place in the region, so the nearer half of the block decides: from 100
  // to 500, x 300 and beyond go behind its last child, anything less before its first.
  const isBehind = inside >= (box.left + box.right) / 2;
  const offset = viewLinesOf(region).offsetOf(block, isBehind ? block.childNodes.length : 0);
  const height = Math.min(around.lineHeight, box.height);
  return { offset, rect: caretRect(isBehind ? box.right : box.left, box.top, height) };
}
