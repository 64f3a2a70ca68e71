import { MEDIA_PLACEHOLDER, type TextSelection } from "@vantorel/protocol";
import { readFocusOffset } from "../view/viewSelection.js";

const FAR_DELETION = /^delete(Word|SoftLine|HardLine)(Backward|Forward)$/;
const GRANULARITY = { Word: "word", SoftLine: "lineboundary", HardLine: "paragraphboundary" };

/**
 * What an input that deletes a word or a line at the caret takes away; null for other inputs, and where it finds
 * nothing. The browser doesn't announce it, and on its own would take words of the next line too.
 */
export function findFarDeletion(
  region: Element,
  inputType: string,
  text: string,
  caret: number,
): TextSelection | null {
  const [, unit, direction] = FAR_DELETION.exec(inputType) ?? [];
  const selection = region.ownerDocument.getSelection();
  if (!unit || !selection?.anchorNode) return null;
  const { anchorNode, anchorOffset } = selection;
  selection.modify("extend", direction!.toLowerCase(), GRANULARITY[unit as keyof typeof GRANULARITY]);
  const reached = readFocusOffset(region) ?? caret;
  selection.collapse(anchorNode, anchorOffset);
  const range =
    direction === "Backward"
      ? { start: stopBefore(text, caret, reached), end: caret }
      : { start: caret, end: stopBehind(text, caret, reached) };
  return range.start < range.end ? range : null;
}

const isBarrier = (character: string | undefined): boolean =>
  character === "\n" || character === MEDIA_PLACEHOLDER;

/** A line break or an attachment beside the caret goes alone; further away it ends the way. */
function stopBefore(text: string, caret: number, reached: number): number {
  if (isBarrier(text[caret - 1])) return caret - 1;
  let start = caret;
  while (start > reached && !isBarrier(text[start - 1])) start--;
  return start;
}

function stopBehind(text: string, caret: number, reached: number): number {
  if (isBarrier(text[caret])) return caret + 1;
  let end = caret;
  while (end < reached && !isBarrier(text[end])) end++;
  return end;
}
