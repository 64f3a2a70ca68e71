import { splitsCharacter } from "@vantorel/protocol";
import styles from "./RichTextView.module.css";

/**
 * After each letter the browser shapes all text around it anew that looks alike, up to the next element with a padding. In a
 * paragraph of 100,000 characters that takes 15 ms and more. So a long text lies in parts of this length, each in an
 * element with a padding that nobody sees.
 */
const PART_LENGTH = 2048;
/** What is typed makes a part longer, up to this length. Shorter texts have no parts. */
const LONGEST_PART = 4 * PART_LENGTH;

/** Puts a text into an empty element. It is cut between words: the letters of one may have to be drawn together. */
export function writeText(element: HTMLElement, text: string): void {
  if (text.length <= LONGEST_PART) {
    element.textContent = text;
    return;
  }
  // A box around thousands of rows costs a third of the rest. Only a line through the text needs it.
  if (element.style.textDecoration === "") element.style.display = "contents";
  const words = new Intl.Segmenter(undefined, { granularity: "word" }); // here: the first one takes 10 ms
  for (let start = 0; start < text.length; ) {
    const part = text.slice(start, start + PART_LENGTH);
    const isLast = start + part.length === text.length;
    const word = isLast ? 0 : words.segment(part).containing(part.length - 1)!.index;
    const length = word || part.length - (splitsCharacter(text, start + part.length) ? 1 : 0);
    const node = document.createElement("span");
    node.className = styles.part!;
    node.textContent = text.slice(start, start + length);
    element.append(node);
    start += length;
  }
}

/** Whether an element holds that text as `writeText` does, though perhaps cut elsewhere. */
export function holdsText(element: Node, text: string): boolean {
  if (text.length <= LONGEST_PART) return holdsOnly(element, text);
  return (
    element.textContent === text &&
    Array.from(element.childNodes).every(
      (part) =>
        part instanceof Element &&
        part.className === styles.part &&
        part.textContent.length <= LONGEST_PART &&
        holdsOnly(part, part.textContent),
    )
  );
}

/** The last text node of an element that `writeText` has filled. */
export function lastTextIn(element: Node | null | undefined): ChildNode | null | undefined {
  const last = element?.lastChild;
  return last instanceof Element && last.className === styles.part ? last.lastChild : last;
}

const holdsOnly = ({ firstChild, lastChild }: Node, text: string): boolean =>
  firstChild !== null && firstChild === lastChild && firstChild.nodeValue === text;
