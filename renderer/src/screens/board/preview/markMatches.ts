import { findMatches } from "./findMatches.js";
import styles from "./preview.module.css";

/** Under which the stylesheet knows the matches. */
const MATCH = "match";
/** Milliseconds after which the window gets a chance to take the next letter. */
const SLICE_MS = 5;
/** Cards that are filled, written in or moved one after the other are looked through together. */
const SETTLED_AFTER_MS = 100;
/** The window paints and measures no more without a pause. Where many cards are in sight, each shows fewer. */
const MOST_MARKS = 1000;

/**
 * Marks what is searched for in the cards that are in sight, also in those that come there later; returns what ends that.
 * The marks come after the letter and leave the page's elements alone. `follow` tells whenever the board moves.
 */
export function markMatches(
  cards: HTMLElement,
  query: string,
  follow: (moved: () => void) => () => void,
): () => void {
  if (query.trim() === "") {
    CSS.highlights.delete(MATCH);
    return () => {};
  }
  let timer = 0;
  const begin = () => {
    const matches = listMatches(cards, query);
    const marks = new Highlight();
    const goOn = () => {
      const end = performance.now() + SLICE_MS;
      while (performance.now() < end) {
        const { done, value } = matches.next();
        if (value) marks.add(value);
        if (done) {
          CSS.highlights.set(MATCH, marks);
          return;
        }
      }
      timer = window.setTimeout(goOn);
    };
    goOn();
  };
  const beginAfter = (delay: number) => {
    window.clearTimeout(timer);
    timer = window.setTimeout(begin, delay);
  };
  const observer = new MutationObserver((changes) => {
    if (changes.some(({ target }) => isInPreview(target))) beginAfter(SETTLED_AFTER_MS);
  });
  observer.observe(cards, { childList: true, characterData: true, subtree: true });
  const stopFollowing = follow(() => beginAfter(SETTLED_AFTER_MS));
  beginAfter(0);
  return () => {
    observer.disconnect();
    stopFollowing();
    window.clearTimeout(timer);
  };
}

const isInPreview = (node: Node): boolean =>
  (node instanceof Element ? node : node.parentElement)?.closest(`.${styles.text}`) != null;

function isInSight(element: Element): boolean {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  return right > 0 && left < innerWidth && bottom > 0 && top < innerHeight;
}

/** Null for each text that was looked through, so that nobody waits long for the next. */
function* listMatches(cards: HTMLElement, query: string): Generator<StaticRange | null> {
  const previews = [...cards.querySelectorAll(`.${styles.text}`)].filter(isInSight);
  const mostInEach = Math.ceil(MOST_MARKS / previews.length);
  for (const preview of previews) {
    let left = mostInEach;
    for (const match of listMatchesIn(preview, query)) {
      yield match;
      if (match && --left === 0) break;
    }
  }
}

/** Looks through whole lines: whoever made half a word bold still finds it. */
function* listMatchesIn(preview: Element, query: string): Generator<StaticRange | null> {
  for (const line of preview.querySelectorAll("[dir=auto]")) {
    yield null;
    const matches = findMatches(line.textContent, query);
    const texts = document.createTreeWalker(line, NodeFilter.SHOW_TEXT);
    let passed = 0;
    let text = texts.nextNode() as Text;
    /** The text that holds this character of the line. Each call goes on from the one before. */
    const goTo = (character: number): Text => {
      for (; passed + text.length <= character; text = texts.nextNode() as Text) passed += text.length;
      return text;
    };
    for (const [start, end] of matches) {
      const startContainer = goTo(start);
      const startOffset = start - passed;
      const endContainer = goTo(end - 1);
      yield new StaticRange({ startContainer, startOffset, endContainer, endOffset: end - passed });
    }
  }
}

/** The text that a card shows; null before it has its content. */
export const findPreview = (card: Element): HTMLElement | null => card.querySelector(`.${styles.text}`);

/** A line of such a text, by its number from 0: the last one that is shown, where there are fewer. */
export function findLine(preview: Element, line: number): Element | undefined {
  const lines = [...preview.querySelectorAll("[dir=auto]")];
  return lines[line] ?? lines.at(-1);
}

/** Where the matches in such a text stand in the window, or would: the first ones, of very many. */
export function measureMatches(preview: Element, query: string): DOMRect[] {
  const range = document.createRange();
  const places: DOMRect[] = [];
  for (const match of listMatchesIn(preview, query)) {
    if (!match) continue;
    range.setStart(match.startContainer, match.startOffset);
    range.setEnd(match.endContainer, match.endOffset);
    if (places.push(range.getBoundingClientRect()) === MOST_MARKS) break;
  }
  return places;
}
