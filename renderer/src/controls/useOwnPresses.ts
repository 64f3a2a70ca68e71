import { type MouseEvent, useRef } from "react";

/**
 * Attributes of what holds all buttons of a window. A press counts for a button only if the first one of its double click
 * was on that button, too: otherwise the button has just appeared under the pointer. One that stays takes every press.
 */
export function useOwnPresses() {
  const first = useRef<Element | null>(null);
  const holdBack = (event: MouseEvent) => {
    const button = (event.target as Element).closest("button");
    if (event.detail < 2) first.current = button;
    else if (button && button !== first.current) {
      event.preventDefault();
      event.stopPropagation();
    }
  };
  return { onClickCapture: holdBack, onDoubleClickCapture: holdBack };
}
