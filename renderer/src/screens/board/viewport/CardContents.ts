import { flushSync } from "react-dom";
import type { PinPosition, Size } from "../geometry/board.js";
import type { BoardViewport } from "./BoardViewport.js";

export type PlacedCard = { readonly id: string } & PinPosition & Size;

/** Cards that are filled within one frame, so that none takes long. */
const FILLED_PER_FRAME = 40;
/** Pixels around the window in which cards are filled before they are seen. */
const AHEAD = 240;

/**
 * Which cards have their text and pictures: those that were near the window once. The others are sheets of paper, which
 * cost next to nothing. On a board that is seen as a whole the middle comes first.
 */
export class CardContents {
  #cards: readonly PlacedCard[] = [];
  #frame = 0;
  readonly #filled = new Set<string>();
  readonly #listeners = new Map<string, () => void>();

  constructor(readonly viewport: BoardViewport) {}

  open(): () => void {
    const stop = this.viewport.subscribe(() => this.#fillLater());
    return () => {
      stop();
      cancelAnimationFrame(this.#frame);
      this.#frame = 0;
    };
  }

  /** The cards as they lie now. What is in view has its content before it is painted. */
  place(cards: readonly PlacedCard[]): void {
    const isFirst = this.#cards.length === 0;
    this.#cards = cards;
    if (isFirst) this.#fill();
    else this.#fillLater();
  }

  isFilled(id: string): boolean {
    return this.#filled.has(id);
  }

  /** Gives cards their content at once, wherever they lie. */
  fill(ids: readonly string[]): void {
    const empty = ids.filter((id) => !this.#filled.has(id));
    if (empty.length > 0) flushSync(() => this.#fillCards(empty));
  }

  /** Tells when that card gets its content; returns what ends it. */
  subscribe(id: string, listener: () => void): () => void {
    this.#listeners.set(id, listener);
    return () => this.#listeners.delete(id);
  }

  #fillLater(): void {
    if (this.#frame === 0) this.#frame = requestAnimationFrame(() => this.#fill());
  }

  #fill(): void {
    this.#frame = 0;
    const near = this.#listEmptyCardsInView();
    this.#fillCards(near.slice(0, FILLED_PER_FRAME).map(({ id }) => id));
    if (near.length > FILLED_PER_FRAME) this.#fillLater();
  }

  #fillCards(ids: readonly string[]): void {
    for (const id of ids) this.#filled.add(id);
    for (const id of ids) this.#listeners.get(id)?.();
  }

  /** Whether the card would be near the window. */
  isNear(card: PlacedCard): boolean {
    return this.viewport.shows(card, AHEAD);
  }

  /** Nearest to the middle of the window first. */
  #listEmptyCardsInView(): PlacedCard[] {
    const { view } = this.viewport;
    const distance = ({ left, top, width, height }: PlacedCard) =>
      Math.hypot(left + width / 2 - view.worldX, top + height / 2 - view.worldY);
    return this.#cards
      .filter((card) => !this.#filled.has(card.id) && this.isNear(card))
      .sort((first, second) => distance(first) - distance(second));
  }
}
