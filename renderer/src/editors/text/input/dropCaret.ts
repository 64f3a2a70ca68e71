import type { CaretRect } from "../view/dropTargets.js";
import styles from "../view/RichTextView.module.css";

const MIN_HEIGHT = 12;

let caret: HTMLElement | null = null;

/** Shows where something would be dropped. There is one pointer, and so one such caret. */
export function showDropCaret({ left, top, height }: CaretRect): void {
  if (!caret) {
    caret = document.createElement("div");
    caret.className = styles.dropCaret!;
    caret.setAttribute("aria-hidden", "true");
    document.body.append(caret);
  }
  caret.style.left = `${left}px`;
  caret.style.top = `${top}px`;
  caret.style.height = `${Math.max(MIN_HEIGHT, height)}px`;
}

export function hideDropCaret(): void {
  caret?.remove();
  caret = null;
}
