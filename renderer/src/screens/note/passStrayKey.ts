import { isWrittenIn } from "../../controls/isWrittenIn.js";
import type { DrawingTool } from "../../editors/index.js";

/** Keys that change a text, or lead through it, without being letters. */
const TEXT_KEYS = new Set([
  "Enter",
  "Backspace",
  "Delete",
  "Home",
  "End",
  "PageUp",
  "PageDown",
  "ArrowLeft",
  "ArrowRight",
  "ArrowUp",
  "ArrowDown",
]);

/**
 * Who writes while a button has the focus, or a drawing tool is out, means the text of the note: `focusText` makes it ready,
 * and it gets this key already. `tool` is null while one writes.
 */
export function passStrayKey(event: KeyboardEvent, tool: DrawingTool | null, focusText: () => void): void {
  if (event.defaultPrevented || !isStrayKey(event, tool)) return;
  focusText();
  const text = document.activeElement;
  // A note that is too long to be written in takes no focus: the key would come back here without end.
  if (!isWrittenIn(text)) return;
  // What the text editor does with a key by itself, it does only with those that reach it.
  const isLeftToBrowser = text.dispatchEvent(new KeyboardEvent(event.type, event));
  if (!isLeftToBrowser) event.preventDefault();
}

function isStrayKey({ key, target, ctrlKey, metaKey, altKey }: KeyboardEvent, tool: DrawingTool | null) {
  if (isWrittenIn(target) || altKey) return false;
  const isOnControl = (target as HTMLElement).tabIndex >= 0;
  // Who has just deleted a selected drawing may press the key once more.
  if (TEXT_KEYS.has(key)) return !isOnControl && tool !== null && tool !== "select";
  // The space bar presses buttons.
  return [...key].length === 1 && !(ctrlKey || metaKey) && !(key === " " && isOnControl);
}
