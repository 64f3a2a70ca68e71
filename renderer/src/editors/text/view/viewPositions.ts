import { findCaretAnchor, isCaretAnchor, ZERO_WIDTH_SPACE } from "./caretAnchor.js";
import { markerOfBlock } from "./listMarker.js";
import { isMediaAtom } from "./mediaAtom.js";
import type { ViewPoint } from "./readView.js";
import { viewLinesOf } from "./ViewLines.js";

/**
 * The place in the region of an offset of the text; its end for an offset beyond the text. Before a list marker no
 * caret can stand, but a selection may begin there.
 */
export function offsetToViewPoint(region: Element, offset: number, beginsSelection = false): ViewPoint {
  const lines = viewLinesOf(region);
  const { blocks } = lines;
  const line = lines.findLine(offset);
  const anchor = findCaretAnchor(blocks[line.index], offset);
  if (anchor) return { node: anchor.firstChild!, offset: ZERO_WIDTH_SPACE.length };
  const remaining = { count: Math.max(0, offset - line.start) };
  for (let { index } = line; index < blocks.length; index++) {
    const block = blocks[index]!;
    const marker = markerOfBlock(block).length;
    if (beginsSelection && marker > 0 && remaining.count === 0) return { node: region, offset: index };
    remaining.count = Math.max(0, remaining.count - marker);
    const point = findOffsetInNode(block, remaining);
    if (point) return point;
    if (remaining.count === 0) return endOfLine(block);
    remaining.count--;
  }
  return { node: region, offset: blocks.length };
}

/** In an empty line the caret stands before the break that keeps its height. */
const endOfLine = (block: Node): ViewPoint => ({
  node: block,
  offset: block.firstChild?.nodeName === "BR" ? 0 : block.childNodes.length,
});

/** Looks for the offset in a node and takes from the count what the node holds in front of it. */
function findOffsetInNode(parent: Node, remaining: { count: number }): ViewPoint | null {
  let index = 0;
  for (let child = parent.firstChild; child; child = child.nextSibling, index++) {
    if (child.nodeType === Node.TEXT_NODE) {
      const { length } = child.nodeValue ?? "";
      if (remaining.count <= length) return { node: child, offset: remaining.count };
      remaining.count -= length;
    } else if (child instanceof Element && isMediaAtom(child)) {
      if (remaining.count <= 1) return { node: parent, offset: index + remaining.count };
      remaining.count--;
    } else if (child instanceof Element && isCaretAnchor(child)) {
      const point = findOffsetInCaretAnchor(child, remaining);
      if (point) return point;
    } else {
      const point = findOffsetInNode(child, remaining);
      if (point) return point;
    }
  }
  return null;
}

/** Text that was typed into an anchor counts, the space that keeps the anchor open doesn't. */
function findOffsetInCaretAnchor(anchor: Element, remaining: { count: number }): ViewPoint | null {
  const typed = (anchor.textContent ?? "").replaceAll(ZERO_WIDTH_SPACE, "").length;
  if (typed === 0) return null;
  if (remaining.count > typed) {
    remaining.count -= typed;
    return null;
  }
  const texts = document.createTreeWalker(anchor, NodeFilter.SHOW_TEXT);
  for (let text = texts.nextNode(); text; text = texts.nextNode()) {
    const data = text.nodeValue ?? "";
    for (let offset = 0; offset < data.length; offset++) {
      if (data[offset] === ZERO_WIDTH_SPACE) continue;
      if (remaining.count === 0) return { node: text, offset };
      remaining.count--;
      if (remaining.count === 0) return { node: text, offset: offset + 1 };
    }
  }
  return { node: anchor, offset: anchor.childNodes.length };
}
