import styles from "./RichTextView.module.css";
import { lastTextIn } from "./textParts.js";

/** Holds the caret where there is no text: beside an attachment, which isn't editable itself. */
export const ZERO_WIDTH_SPACE = "\u200B";

const OFFSET_ATTRIBUTE = "data-inline-caret-offset";

/** A place for the caret that stands for an offset of the text. What is typed into it is text. */
export function createCaretAnchor(offset: number): HTMLElement {
  const anchor = document.createElement("span");
  anchor.className = styles.caretAnchor!;
  anchor.setAttribute(OFFSET_ATTRIBUTE, String(offset));
  anchor.setAttribute("aria-hidden", "true");
  anchor.textContent = ZERO_WIDTH_SPACE;
  return anchor;
}

export const isCaretAnchor = (element: Element): boolean => element.hasAttribute(OFFSET_ATTRIBUTE);

/** Nothing was typed into the anchor since it was made. */
export const isUntouchedAnchor = (element: Element): boolean =>
  element.childNodes.length === 1 && element.firstChild!.nodeValue === ZERO_WIDTH_SPACE;

export function moveCaretAnchor(anchor: Element, offset: number): void {
  const value = String(offset);
  if (anchor.getAttribute(OFFSET_ATTRIBUTE) !== value) anchor.setAttribute(OFFSET_ATTRIBUTE, value);
}

/** The first anchor in a line that stands for the offset of the text and still is as it was made. */
export function findCaretAnchor(line: Node | undefined, offset: number): Element | null {
  if (!(line instanceof Element)) return null;
  const anchor = line.querySelector(`[${OFFSET_ATTRIBUTE}="${offset}"]`);
  return anchor && isUntouchedAnchor(anchor) ? anchor : null;
}

export const withoutZeroWidthSpaces = (text: string): string => text.replaceAll(ZERO_WIDTH_SPACE, "");

/** The anchor that holds the node and nothing typed, or null. */
export function caretAnchorAround(node: Node | null | undefined): Element | null {
  const element = node instanceof Element ? node : node?.parentElement;
  return element && isCaretAnchor(element) && isUntouchedAnchor(element) ? element : null;
}

/**
 * Moves the selection's end within a caret anchor to the side that the next step goes to. The anchor's own
 * character takes no room, and the browser would spend a key press on it.
 */
export function leaveCaretAnchor(region: Element, direction: "backward" | "forward"): void {
  const selection = region.ownerDocument.getSelection();
  const anchor = caretAnchorAround(selection?.focusNode);
  if (!selection || !anchor || !region.contains(anchor)) return;
  const text = anchor.firstChild!;
  const before = lastTextIn(anchor.previousSibling);
  const isText = before?.nodeType === Node.TEXT_NODE && caretAnchorAround(before) === null;
  let [node, offset]: [Node, number] = [text, text.nodeValue!.length];
  if (direction === "backward") [node, offset] = isText ? [before, before.nodeValue!.length] : [text, 0];
  if (selection.isCollapsed) selection.collapse(node, offset);
  else selection.extend(node, offset);
}
