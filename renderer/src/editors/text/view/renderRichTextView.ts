import type { Attachment, RichText, RichTextMarks } from "@vantorel/protocol";
import type { MediaStates } from "../media.js";
import { createCaretAnchor, isCaretAnchor, isUntouchedAnchor, moveCaretAnchor } from "./caretAnchor.js";
import { marksToStyle } from "./marksToStyle.js";
import { atomId, findMediaAtoms, isMediaAtom, syncInlineMediaAtom } from "./mediaAtom.js";
import styles from "./RichTextView.module.css";
import { type DescribedLine, describeLines, placeAttachments } from "./textLines.js";

/** Gives the atom of an attachment, brought up to date. */
type AtomSource = (attachment: Attachment) => HTMLElement;

/** The look that a text span was made for. A span that the browser made itself has none and is made anew. */
const spanLooks = new WeakMap<Node, string>();

/**
 * Makes the region show the note: one block per line, and in it spans of text and attachments between places for
 * the caret. Lines that show it already stay untouched, and so does the caret in them: after ordinary typing
 * that is every line. Atoms keep their loaded pictures.
 */
export function renderRichTextView(
  region: HTMLElement,
  text: string,
  richText: RichText,
  attachments: readonly Attachment[],
  mediaStates: MediaStates,
  surfaceWidth: number,
): void {
  const placed = placeAttachments(text, attachments);
  const existing = new Map(placed.size > 0 ? findMediaAtoms(region).map((atom) => [atomId(atom), atom]) : []);
  const atomOf: AtomSource = (attachment) =>
    syncInlineMediaAtom(existing.get(attachment.id), attachment, mediaStates[attachment.id], surfaceWidth);
  const lines = describeLines(text, richText, placed);
  const blocks = Array.from(region.childNodes);

  let first = 0;
  while (first < lines.length && first < blocks.length && showsLine(blocks[first]!, lines[first]!, atomOf))
    first++;
  let last = lines.length;
  let lastBlock = blocks.length;
  while (last > first && lastBlock > first && showsLine(blocks[lastBlock - 1]!, lines[last - 1]!, atomOf)) {
    last--;
    lastBlock--;
  }
  if (first === last && first === lastBlock) return;

  const fragment = document.createDocumentFragment();
  for (const line of lines.slice(first, last)) fragment.append(createLineBlock(line, atomOf));
  const following = blocks[lastBlock] ?? null;
  for (const block of blocks.slice(first, lastBlock)) block.remove();
  region.insertBefore(fragment, following);
}

function createLineBlock(line: DescribedLine, atomOf: AtomSource): HTMLElement {
  const block = document.createElement("div");
  block.className = styles.line!;
  block.dataset.alignment = line.alignment;
  if (line.isListItem) block.dataset.list = "";
  for (const piece of line.pieces) {
    if (piece.attachment)
      block.append(
        createCaretAnchor(piece.offset),
        atomOf(piece.attachment),
        createCaretAnchor(piece.offset + 1),
      );
    else block.append(createTextSpan(piece.text, piece.marks));
  }
  if (line.pieces.length === 0) block.append(document.createElement("br"));
  return block;
}

const lookOf = (marks: RichTextMarks): string =>
  `${marks.bold}${marks.italic}${marks.underline}${marks.strike}${marks.scale}${marks.color}`;

function createTextSpan(text: string, marks: RichTextMarks): HTMLElement {
  const span = document.createElement("span");
  Object.assign(span.style, marksToStyle(marks));
  span.textContent = text;
  spanLooks.set(span, lookOf(marks));
  return span;
}

/** Whether a block shows the line as it stands. Only what an edit elsewhere moved is corrected in place. */
function showsLine(block: Node, line: DescribedLine, atomOf: AtomSource): boolean {
  if (!(block instanceof HTMLElement) || block.dataset.alignment !== line.alignment) return false;
  if ((block.dataset.list !== undefined) !== line.isListItem) return false;
  const { pieces } = line;
  let node = block.firstChild;
  if (pieces.length === 0) return node?.nodeName === "BR" && node.nextSibling === null;
  const corrections: (() => void)[] = [];
  for (const piece of pieces) {
    if (!node) return false;
    if (!piece.attachment) {
      if (!showsText(node, piece.text, piece.marks)) return false;
      node = node.nextSibling;
      continue;
    }
    const atom: ChildNode | null = node.nextSibling;
    const end = atom?.nextSibling;
    if (!isAnchor(node) || !isAnchor(end) || !(atom instanceof Element) || !isMediaAtom(atom)) return false;
    if (atomId(atom) !== piece.attachment.id) return false;
    const before = node;
    corrections.push(() => {
      moveCaretAnchor(before, piece.offset);
      moveCaretAnchor(end, piece.offset + 1);
      const current = atomOf(piece.attachment);
      if (current !== atom) atom.replaceWith(current);
    });
    node = end.nextSibling;
  }
  if (node) return false;
  for (const correct of corrections) correct();
  return true;
}

const isAnchor = (node: Node | null | undefined): node is Element =>
  node instanceof Element && isCaretAnchor(node) && isUntouchedAnchor(node);

const showsText = (node: Node, text: string, marks: RichTextMarks): boolean =>
  node.firstChild !== null &&
  node.firstChild === node.lastChild &&
  node.firstChild.nodeValue === text &&
  spanLooks.get(node) === lookOf(marks);
