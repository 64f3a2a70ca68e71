import { type RefObject, useEffect } from "react";
import { letterOf } from "../../../controls/letterOf.js";
import { PNG_EXCLUDED_SELECTOR } from "../../png/pngExclusion.js";
import type { CanvasSession } from "../CanvasSession.js";

export interface SelectionInput {
  active: boolean;
  /** The canvas lets input through, but a press on a drawing may select it. */
  passive: boolean;
  /** Given while something is selected: the keys are the selection's then. */
  onCopy: (() => void) | null;
}

/** Follows the presses and keys that concern the selection wherever in the window they land. */
export function useSelectionInput(
  session: CanvasSession,
  element: RefObject<HTMLElement | null>,
  { active, passive, onCopy }: SelectionInput,
): void {
  useEffect(() => {
    if (!active) return;
    return listen("pointerdown", (event) => {
      if (!element.current?.contains(event.target as Node)) session.select([]);
    });
  }, [session, element, active]);

  useEffect(() => {
    if (!passive) return;
    return listen("pointerdown", (event) => {
      if (isOnPaper(event.target as Element, element.current!)) session.handlePassivePress(event);
    });
  }, [session, element, passive]);

  useEffect(() => {
    if (!onCopy) return;
    return listen("keydown", (event) => {
      const { key, ctrlKey, metaKey, altKey, shiftKey, repeat } = event;
      // A line break is typed too, though it isn't the browser that inserts it.
      if (key === "Enter" && (event.target as HTMLElement).isContentEditable) session.select([]);
      const isCopy = letterOf(event) === "c" && (ctrlKey || metaKey) && !altKey && !shiftKey;
      const isDelete = key === "Backspace" || key === "Delete";
      if (!isCopy && !isDelete) return;
      event.preventDefault();
      event.stopPropagation();
      if (isDelete) session.deleteSelection();
      else if (!repeat) onCopy();
    });
  }, [session, onCopy]);

  // Who writes means the text, also with the next Backspace.
  const hasSelection = onCopy !== null;
  useEffect(() => {
    if (!hasSelection) return;
    const ends = [listen("beforeinput", () => session.select([])), listen("paste", () => session.select([]))];
    return () => {
      for (const end of ends) end();
    };
  }, [session, hasSelection]);
}

/** Whether a press is the note's own: a popup, a button or a handle that floats over a drawing is pressed itself. */
const isOnPaper = (target: Element, canvas: Element): boolean =>
  canvas.parentElement!.contains(target) && !target.closest(`button, input, ${PNG_EXCLUDED_SELECTOR}`);

/** Listens before any element does; the result ends it. */
function listen<Type extends "pointerdown" | "keydown" | "beforeinput" | "paste">(
  type: Type,
  handle: (event: WindowEventMap[Type]) => void,
): () => void {
  window.addEventListener(type, handle, { capture: true });
  return () => window.removeEventListener(type, handle, { capture: true });
}
