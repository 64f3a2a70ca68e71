import { caretRectAt } from "./caretRect.js";
import styles from "./RichTextView.module.css";

/** Shows where someone on another device writes, above the page and out of the pointer's way. */
export class RemoteCaret {
  #offset = 0;
  readonly #marker = document.createElement("div");
  readonly #end = new AbortController();

  constructor(readonly region: HTMLElement) {
    const { signal } = this.#end;
    const place = () => this.#place();
    this.#marker.className = styles.remoteCaret!;
    this.#marker.setAttribute("aria-hidden", "true");
    document.body.append(this.#marker);
    window.addEventListener("scroll", place, { signal, capture: true, passive: true });
    window.addEventListener("resize", place, { signal });
  }

  moveTo(offset: number): void {
    this.#offset = offset;
    this.#place();
  }

  remove(): void {
    this.#end.abort();
    this.#marker.remove();
  }

  #place(): void {
    const { left, top, height } = caretRectAt(this.region, this.#offset);
    const box = this.region.getBoundingClientRect();
    const { color, paddingBottom } = getComputedStyle(this.region);
    // Tools stand on the padding.
    const bottom = box.bottom - Number.parseFloat(paddingBottom);
    // All at the end: to measure after a change, the browser would find all styles anew.
    Object.assign(this.#marker.style, {
      left: `${left}px`,
      top: `${top}px`,
      height: `${height}px`,
      background: color,
      visibility: top >= box.top && top < bottom ? "visible" : "hidden",
    });
  }
}
