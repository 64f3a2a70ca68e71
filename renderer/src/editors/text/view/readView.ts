import { MEDIA_PLACEHOLDER } from "@vantorel/protocol";
import { cleanInsertedText } from "../model/cleanInsertedText.js";
import { isCaretAnchor, withoutZeroWidthSpaces } from "./caretAnchor.js";
import { markerOfBlock } from "./listMarker.js";
import { atomId, isMediaAtom } from "./mediaAtom.js";

/** What an editable region says, read back as the text of a note. */
export interface ViewText {
  text: string;
  /** By attachment id. */
  attachmentOffsets: ReadonlyMap<string, number>;
}

/** The same of one line; offsets count from its beginning. */
export type ReadLine = ViewText;

/** A place in the region as the browser names it: a text node and a character, or an element and a child. */
export interface ViewPoint {
  node: Node;
  offset: number;
}

interface Reading {
  text: string;
  attachmentOffsets: Map<string, number>;
  /** Reading ends here. */
  stop?: ViewPoint | undefined;
}

/** The region's text, and where its attachments stand in it. */
export function readViewTextWithAttachments(region: Node): ViewText {
  const reading: Reading = { text: "", attachmentOffsets: new Map() };
  readLines(region, reading);
  return reading;
}

export const readViewText = (region: Node): string => readViewTextWithAttachments(region).text;

export const viewTextLength = (region: Node): number => readViewText(region).length;

/** The offset in the text of a place in the region: the length of everything before it. */
export function viewPointToOffset(region: Node, node: Node, offset: number): number {
  if (!region.contains(node)) return 0;
  const reading: Reading = { text: "", attachmentOffsets: new Map(), stop: { node, offset } };
  readLines(region, reading);
  return reading.text.length;
}

/** What one of the region's blocks says, its list marker included: all of it, or what stands before a place in it. */
export function readLine(block: Node, stop?: ViewPoint): ReadLine {
  const reading: Reading = { text: markerOfBlock(block), attachmentOffsets: new Map(), stop };
  readNodeText(block, reading);
  return reading;
}

/** Reads the blocks as lines; true when the reading ended on the way. */
function readLines(region: Node, reading: Reading): boolean {
  const stop = reading.stop?.node === region ? reading.stop.offset : -1;
  let index = 0;
  for (let block = region.firstChild; block; block = block.nextSibling) {
    if (index > 0) reading.text += "\n";
    if (index === stop) return true;
    reading.text += markerOfBlock(block);
    if (readNodeText(block, reading)) return true;
    index++;
  }
  return false;
}

/**
 * Adds the text of a node; true when the reading ended in it. An attachment is one character, whatever it shows.
 * Everything in a text node was written by someone, so it is cleaned like any text from outside before offsets
 * are counted.
 */
function readNodeText(node: Node, reading: Reading): boolean {
  const { stop } = reading;
  if (node.nodeType === Node.TEXT_NODE) {
    const isEnd = stop?.node === node;
    const data = node.nodeValue ?? "";
    reading.text += cleanInsertedText(isEnd ? data.slice(0, stop.offset) : data);
    return isEnd;
  }
  if (!(node instanceof Element)) return false;
  // Nearly all elements are lines and plain spans; asking them for more would double the time of a key press.
  if (node.nodeName === "DIV" || !node.hasAttributes()) {
    if (node.nodeName !== "BR") return readChildren(node, reading);
  } else if (isMediaAtom(node)) return readAtom(node, reading);
  if (node.nodeName === "BR") {
    const fillsEmptyLine = node.parentNode?.childNodes.length === 1;
    if (!fillsEmptyLine && stop?.node !== node) reading.text += "\n";
    return stop?.node === node;
  }
  if (isCaretAnchor(node)) {
    const content: Reading = { text: "", attachmentOffsets: reading.attachmentOffsets, stop };
    const ended = readChildren(node, content);
    reading.text += withoutZeroWidthSpaces(content.text);
    return ended;
  }
  return readChildren(node, reading);
}

function readChildren(node: Node, reading: Reading): boolean {
  const stop = reading.stop?.node === node ? reading.stop.offset : -1;
  let index = 0;
  for (let child = node.firstChild; child; child = child.nextSibling) {
    if (index === stop || readNodeText(child, reading)) return true;
    index++;
  }
  return stop !== -1;
}

function readAtom(atom: Element, reading: Reading): boolean {
  const id = atomId(atom);
  // The browser may copy an atom when it moves content; a note has each attachment once.
  if (!reading.attachmentOffsets.has(id)) {
    reading.attachmentOffsets.set(id, reading.text.length);
    reading.text += MEDIA_PLACEHOLDER;
  }
  return reading.stop !== undefined && atom.contains(reading.stop.node);
}
