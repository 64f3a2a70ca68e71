import { clampTextSelection, type TextSelection } from "@vantorel/protocol";
import { isCaret, isSameSelection } from "../model/editDiff.js";
import { viewLinesOf } from "./ViewLines.js";
import { offsetToViewPoint } from "./viewPositions.js";

/** The browser's selection as offsets of the text, or null when it doesn't lie in the region as a whole. */
export function readViewSelection(region: Element): TextSelection | null {
  const selection = region.ownerDocument.getSelection();
  if (!selection?.anchorNode || !selection.focusNode) return null;
  const { anchorNode, anchorOffset, focusNode, focusOffset, isCollapsed } = selection;
  if (!region.contains(anchorNode) || !region.contains(focusNode)) return null;
  const start = viewLinesOf(region).offsetOf(anchorNode, anchorOffset);
  const end = isCollapsed ? start : viewLinesOf(region).offsetOf(focusNode, focusOffset);
  return clampTextSelection({ start, end }, Number.MAX_SAFE_INTEGER);
}

/** What an input is about to replace, or null when the browser doesn't say. */
export function readInputTargetRange(
  region: Element,
  event: InputEvent,
  textLength: number,
): TextSelection | null {
  const range = event.getTargetRanges?.()[0];
  if (!range || !region.contains(range.startContainer) || !region.contains(range.endContainer)) return null;
  const start = viewLinesOf(region).offsetOf(range.startContainer, range.startOffset);
  const isEmpty = range.startContainer === range.endContainer && range.startOffset === range.endOffset;
  const end = isEmpty ? start : viewLinesOf(region).offsetOf(range.endContainer, range.endOffset);
  return clampTextSelection({ start, end }, textLength);
}

/**
 * Selects the stretch in the region while it has the focus. A selection that already stands there is left alone:
 * setting it again would turn a backward selection round and close the browser's own menus.
 */
export function applyViewSelection(region: HTMLElement, wanted: TextSelection, isBackward = false): void {
  const { activeElement } = region.ownerDocument;
  if (activeElement !== region) return;
  const selection = region.ownerDocument.getSelection();
  if (!selection) return;
  const current = readViewSelection(region);
  const isAtText = holdsCaret(selection.anchorNode) && holdsCaret(selection.focusNode);
  if (isAtText && current && isSameSelection(current, wanted)) return;
  const start = offsetToViewPoint(region, wanted.start, !isCaret(wanted));
  const end = isCaret(wanted) ? start : offsetToViewPoint(region, wanted.end);
  const [anchor, focus] = isBackward ? [end, start] : [start, end];
  selection.setBaseAndExtent(anchor.node, anchor.offset, focus.node, focus.offset);
}

/**
 * Sets the selection to where it stands. One that the browser made when it gave the region its focus is bound to
 * the region's first line, and typing would go there after a line was put in front of the caret.
 */
export function confirmViewSelection(region: Element): void {
  const selection = region.ownerDocument.getSelection();
  if (!selection?.anchorNode || !selection.focusNode || !region.contains(selection.anchorNode)) return;
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
  selection.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
}

/** The offset of the end of the selection that moves with the keys; null when it isn't in the region. */
export function readFocusOffset(region: Element): number | null {
  const selection = region.ownerDocument.getSelection();
  if (!selection?.focusNode || !region.contains(selection.focusNode)) return null;
  return viewLinesOf(region).offsetOf(selection.focusNode, selection.focusOffset);
}

/** Moves that end, and the rest of the selection with it unless it is being extended. */
export function moveFocusOffset(region: Element, offset: number, isExtended: boolean): void {
  const point = offsetToViewPoint(region, offset);
  const selection = region.ownerDocument.getSelection();
  if (isExtended) selection?.extend(point.node, point.offset);
  const selected = readViewSelection(region);
  // A selection that is back where it began may still hold a caret anchor's own character, and typing would take that away.
  if (!isExtended || (selected && isCaret(selected))) selection?.collapse(point.node, point.offset);
}

/** Typing goes where it belongs only from a text, or from the break of an empty line. */
const holdsCaret = (node: Node | null): boolean =>
  node?.nodeType === Node.TEXT_NODE || node?.firstChild?.nodeName === "BR";
