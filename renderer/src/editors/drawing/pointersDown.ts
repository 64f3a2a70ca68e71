import type { ContentScroll } from "./contentScroll.js";

const mean = (values: readonly number[]): number =>
  values.reduce((total, value) => total + value, 0) / values.length;

/** The pointers that are down on the canvas, two or more of which scroll its content. */
export class PointersDown {
  /** The screen's y of each pointer. */
  readonly #places = new Map<number, number>();
  #pen: number | null = null;
  /** Where the fingers and the content were at the last step; null while nothing scrolls. */
  #anchor: { y: number; offset: number } | null = null;

  get areScrolling(): boolean {
    return this.#places.size > 1;
  }

  get isEmpty(): boolean {
    return this.#places.size === 0;
  }

  has(id: number): boolean {
    return this.#places.has(id);
  }

  put({ pointerId, pointerType, clientY }: PointerEvent): void {
    this.#places.set(pointerId, clientY);
    if (pointerType === "pen") this.#pen = pointerId;
  }

  /** Whether a touch is the hand that holds the pen. */
  isPalm({ pointerType }: PointerEvent): boolean {
    return pointerType === "touch" && this.#pen !== null && this.#places.has(this.#pen);
  }

  /** False for a pointer that didn't go down here. */
  remove(id: number): boolean {
    return this.#places.delete(id);
  }

  clear(): void {
    this.#places.clear();
    this.#anchor = null;
  }

  /** Starts from where the fingers are now, so that one more or less of them doesn't move the content. */
  anchor(content: ContentScroll): void {
    this.#anchor = this.isEmpty ? null : { y: this.#getMiddle(), offset: content.offset };
  }

  /** Moves the content with the fingers. */
  scroll(content: ContentScroll): void {
    if (!this.#anchor) return;
    const y = this.#getMiddle();
    this.#anchor = { y, offset: content.scrollTo(this.#anchor.offset + this.#anchor.y - y) };
  }

  #getMiddle(): number {
    return mean([...this.#places.values()]);
  }
}
