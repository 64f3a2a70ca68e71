import { splitsCharacter } from "@vantorel/protocol";
import styles from "./RichTextView.module.css";

/**
 * After each letter the browser shapes all text around it anew that looks alike. In a paragraph of 100,000 characters that
 * takes 15 ms and more. So a long text lies in parts of this length, and every other one has spaces that are wider by
 * less than anybody sees. A padding would part them too, but every row would get a box, and take half as long again.
 */
const PART_LENGTH = 1024;
/** What is typed makes a part longer, up to this length. Shorter texts have no parts. */
const LONGEST_PART = 2 * PART_LENGTH;

/**
 * Makes an element hold nothing but the text. The browser lays out anew whatever is put in, so of a long one the parts
 * before and behind a change stay. New parts are cut between words: the letters of one may have to be drawn together.
 */
export function writeText(element: HTMLElement, text: string): void {
  const isLong = text.length > LONGEST_PART;
  // With a box around them all, the rows before a change would be laid out too. Only a line through the text needs it.
  element.style.display = isLong && element.style.textDecoration === "" ? "contents" : "";
  if (!isLong) {
    element.textContent = text;
    return;
  }
  const changed = Array.from(element.childNodes);
  let [start, end] = [0, text.length];
  for (let part = changed[0]; isPart(part) && text.startsWith(part.textContent, start); part = changed[0]) {
    start += part.textContent.length;
    changed.shift();
  }
  let following: Element | null = null;
  for (let part = changed.at(-1); isPart(part); part = changed.at(-1)) {
    const partStart = end - part.textContent.length;
    if (partStart < start || !text.startsWith(part.textContent, partStart)) break;
    end = partStart;
    following = part;
    changed.pop();
  }
  // What was written between two parts continues the one before: each letter would become a part of its own.
  const previous = following ? following.previousSibling : element.lastChild;
  if (changed.length === 0 && previous) {
    start -= previous.textContent!.length;
    changed.push(previous);
  }
  for (const node of changed) node.remove();
  const words = new Intl.Segmenter(undefined, { granularity: "word" }); // here: the first one takes 10 ms
  while (start < end) {
    const rest = end - start;
    // Of equal length: where others go on writing, a full part would otherwise lose a word to a new one every few letters.
    const part = text.slice(start, start + Math.ceil(rest / Math.ceil(rest / PART_LENGTH)));
    const isLast = start + part.length === end;
    const word = isLast ? 0 : words.segment(part).containing(part.length - 1)!.index;
    const length = word || part.length - (splitsCharacter(text, start + part.length) ? 1 : 0);
    const node = document.createElement("span");
    node.className = styles.part!;
    node.textContent = text.slice(start, start + length);
    element.insertBefore(node, following);
    start += length;
  }
}

/** Whether an element holds that text as `writeText` does, though perhaps cut elsewhere. */
export function holdsText(element: Node, text: string): boolean {
  if (text.length <= LONGEST_PART) return holdsOnly(element, text);
  return element.textContent === text && Array.from(element.childNodes).every(isPart);
}

const isPart = (node: Node | undefined): node is Element =>
  node instanceof Element &&
  node.className === styles.part &&
  node.textContent.length <= LONGEST_PART &&
  holdsOnly(node, node.textContent);

/** The last text node of an element that `writeText` has filled. */
export function lastTextIn(element: Node | null | undefined): ChildNode | null | undefined {
  const last = element?.lastChild;
  return last instanceof Element && last.className === styles.part ? last.lastChild : last;
}

const holdsOnly = ({ firstChild, lastChild }: Node, text: string): boolean =>
  firstChild !== null && firstChild === lastChild && firstChild.nodeValue === text;
