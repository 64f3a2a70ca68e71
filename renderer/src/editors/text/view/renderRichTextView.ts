import type { Attachment, RichText, RichTextMarks } from "@vantorel/protocol";
import type { MediaStates } from "../media.js";
import { createCaretAnchor, isCaretAnchor, isUntouchedAnchor, moveCaretAnchor } from "./caretAnchor.js";
import { describeNote } from "./describeNote.js";
import { MARKER_ATTRIBUTE, markerStyle } from "./listMarker.js";
import { marksToStyle } from "./marksToStyle.js";
import { atomId, findMediaAtoms, isMediaAtom, syncInlineMediaAtom } from "./mediaAtom.js";
import styles from "./RichTextView.module.css";
import { type DescribedLine, placeAttachments } from "./textLines.js";
import { holdsText, writeText } from "./textParts.js";
import { viewLinesOf } from "./ViewLines.js";

/** Gives the atom of an attachment, brought up to date. */
type AtomSource = (attachment: Attachment) => HTMLElement;

/** One node of a line. */
type LineNode =
  { text: string; marks: RichTextMarks } | { attachment: Attachment } | { caretOffset: number } | "empty";

/** The look that a line or a text span was made for. One that the browser made itself has none and is made anew. */
const looks = new WeakMap<Node, string>();

/**
 * Makes the region show the note: one block per line, and in it spans of text and attachments between places for
 * the caret. Whatever shows the note already stays untouched, and so do a caret in it and a pointer over it:
 * after ordinary typing that is everything. Atoms keep their loaded pictures wherever they go.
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
  region.toggleAttribute("data-has-media", placed.size > 0);
  const atoms = new Map(placed.size > 0 ? findMediaAtoms(region).map((atom) => [atomId(atom), atom]) : []);
  const atomOf: AtomSource = (attachment) => {
    const state = mediaStates[attachment.id];
    const atom = syncInlineMediaAtom(atoms.get(attachment.id), attachment, state, surfaceWidth);
    atoms.set(attachment.id, atom);
    return atom;
  };
  const known = viewLinesOf(region);
  const note = describeNote({ text, richText, placed }, known.describedNote);
  syncChildren(region, known.blocks, note.lines, {
    shows: (block, line, index) => known.isShown(index, line) || showsLine(block, line, atomOf),
    update: (block, line) => updateLine(block, line, atomOf),
    create: (line) => {
      const block = document.createElement("div");
      updateLine(block, line, atomOf);
      return block;
    },
  });
  known.setShown(note);
}

interface ChildRules<Item> {
  shows(node: ChildNode, item: Item, index: number): boolean;
  /** Makes a node show another item; false where it has to be replaced. */
  update(node: ChildNode, item: Item): boolean;
  create(item: Item): Node;
}

/**
 * Makes the children of an element, which are the given nodes, show the items. It touches only those between the first
 * and last change.
 */
function syncChildren<Item>(
  parent: Node,
  nodes: readonly ChildNode[],
  items: readonly Item[],
  rules: ChildRules<Item>,
): void {
  let start = 0;
  while (start < items.length && start < nodes.length && rules.shows(nodes[start]!, items[start]!, start))
    start++;
  let end = items.length;
  let nodeEnd = nodes.length;
  while (end > start && nodeEnd > start && rules.shows(nodes[nodeEnd - 1]!, items[end - 1]!, nodeEnd - 1)) {
    end--;
    nodeEnd--;
  }
  const wanted = items.slice(start, end).map((item, index) => {
    const node = start + index < nodeEnd ? nodes[start + index]! : null;
    return node && rules.update(node, item) ? node : rules.create(item);
  });
  // An atom may have found its new place already, here or in another line.
  const kept = new Set(wanted);
  for (const node of nodes.slice(start, nodeEnd))
    if (!kept.has(node) && node.parentNode === parent) node.remove();
  if (wanted.length === 0) return;
  let following = parent.childNodes[start] ?? null;
  for (const node of wanted) {
    if (node === following) following = following.nextSibling;
    else parent.insertBefore(node, following);
  }
}

function nodesOf(line: DescribedLine): LineNode[] {
  if (line.pieces.length === 0) return ["empty"];
  if (!line.hasMedia) return line.pieces as LineNode[];
  return line.pieces.flatMap((piece): LineNode[] =>
    piece.attachment
      ? [{ caretOffset: piece.offset }, { attachment: piece.attachment }, { caretOffset: piece.offset + 1 }]
      : [piece],
  );
}

function showsLine(block: ChildNode, line: DescribedLine, atomOf: AtomSource): boolean {
  if (looks.get(block) !== lookOfLine(line)) return false;
  let node = block.firstChild;
  for (const item of nodesOf(line)) {
    if (!node || !showsNode(node, item)) return false;
    const next: ChildNode | null = node.nextSibling;
    correctNode(node, item, atomOf);
    node = next;
  }
  return node === null;
}

function updateLine(block: ChildNode, line: DescribedLine, atomOf: AtomSource): boolean {
  if (!(block instanceof HTMLDivElement)) return false;
  block.className = `${styles.line} ${line.hasShortWords ? styles.shortWords : ""}`;
  block.dir = line.direction;
  block.dataset.alignment = line.alignment;
  if (line.isListItem) block.dataset.list = "";
  else delete block.dataset.list;
  showMarker(block, line);
  looks.set(block, lookOfLine(line));
  syncChildren(block, Array.from(block.childNodes), nodesOf(line), {
    shows: (node, item) => {
      const isShown = showsNode(node, item);
      if (isShown) correctNode(node, item, atomOf);
      return isShown;
    },
    update: updateText,
    create: (item) => createNode(item, atomOf),
  });
  return true;
}

function showMarker(block: HTMLElement, line: DescribedLine): void {
  if (line.marker === "") block.removeAttribute(MARKER_ATTRIBUTE);
  else block.setAttribute(MARKER_ATTRIBUTE, line.marker);
  block.removeAttribute("style");
  for (const [name, value] of Object.entries(markerStyle(line))) block.style.setProperty(name, value);
}

const lookOfLine = (line: DescribedLine): string => {
  const look = `${line.alignment} ${line.hasShortWords}`;
  return line.isListItem ? `${look} ${line.direction} ${line.marker} ${lookOf(line.markerMarks)}` : look;
};

const lookOf = (marks: RichTextMarks): string =>
  `${marks.bold}${marks.italic}${marks.underline}${marks.strike}${marks.scale}${marks.color}`;

/** Whether a node is the right one for the item, though perhaps not up to date. */
function showsNode(node: ChildNode, item: LineNode): boolean {
  if (item === "empty") return node.nodeName === "BR";
  if ("text" in item) {
    return holdsText(node, item.text) && looks.get(node) === lookOf(item.marks);
  }
  if (!(node instanceof Element)) return false;
  if ("caretOffset" in item) return isCaretAnchor(node) && isUntouchedAnchor(node);
  return isMediaAtom(node) && atomId(node) === item.attachment.id;
}

/** Corrects what an edit elsewhere moved or changed, in place. */
function correctNode(node: ChildNode, item: LineNode, atomOf: AtomSource): void {
  if (item === "empty" || "text" in item) return;
  if ("caretOffset" in item) moveCaretAnchor(node as Element, item.caretOffset);
  else {
    const atom = atomOf(item.attachment);
    if (atom !== node) node.replaceWith(atom);
  }
}

function updateText(node: ChildNode, item: LineNode): boolean {
  if (item === "empty" || !("text" in item) || looks.get(node) !== lookOf(item.marks)) return false;
  writeText(node as HTMLElement, item.text);
  return true;
}

function createNode(item: LineNode, atomOf: AtomSource): Node {
  if (item === "empty") return document.createElement("br");
  if ("caretOffset" in item) return createCaretAnchor(item.caretOffset);
  if ("attachment" in item) return atomOf(item.attachment);
  const span = document.createElement("span");
  Object.assign(span.style, marksToStyle(item.marks));
  writeText(span, item.text);
  looks.set(span, lookOf(item.marks));
  return span;
}
