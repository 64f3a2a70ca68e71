import { caretAnchorAround } from "./caretAnchor.js";

/**
 * Moves the selection's end within a caret anchor to the side that the next step goes to. The anchor's own
 * character takes no room, and the browser would spend a key press on it.
 */
export function leaveCaretAnchor(region: Element, direction: "backward" | "forward"): void {
  const selection = region.ownerDocument.getSelection();
  const anchor = caretAnchorAround(selection?.focusNode);
  if (!selection || !anchor || !region.contains(anchor)) return;
  const text = anchor.firstChild!;
  const before = anchor.previousSibling?.firstChild;
  const isText = before?.nodeType === Node.TEXT_NODE && caretAnchorAround(before) === null;
  let [node, offset]: [Node, number] = [text, text.nodeValue!.length];
  if (direction === "backward") [node, offset] = isText ? [before, before.nodeValue!.length] : [text, 0];
  if (selection.isCollapsed) selection.collapse(node, offset);
  else selection.extend(node, offset);
}
