import { type RefObject, useLayoutEffect } from "react";
import { isWrittenIn } from "./isWrittenIn.js";

/** Where a key leads from one entry to another; what lies beyond an end is the other end. */
const STEPS: Readonly<Record<string, (index: number) => number>> = {
  ArrowDown: (index) => index + 1,
  ArrowUp: (index) => Math.max(index, 0) - 1,
  Home: () => 0,
  End: () => -1,
};

/**
 * An open menu has the keys: the arrows lead through its buttons. It gives the focus back to where it was. Another `page`
 * is as good as another menu.
 */
export function useMenuKeys(menu: RefObject<HTMLElement | null>, page?: unknown): void {
  useLayoutEffect(() => {
    const element = menu.current!;
    const opener = document.activeElement as HTMLElement | null;
    const step = (event: KeyboardEvent) => {
      if (event.ctrlKey || event.altKey || event.metaKey) return;
      // Whoever simply writes on means the text.
      if (/^\S$/u.test(event.key) && isWrittenIn(opener)) opener.focus();
      const entries = listEntries(element);
      const next = STEPS[event.key]?.(entries.indexOf(document.activeElement as HTMLElement));
      if (next === undefined) return;
      event.preventDefault();
      entries.at(next % entries.length)?.focus();
    };
    element.addEventListener("keydown", step);
    return () => {
      element.removeEventListener("keydown", step);
      if (element.contains(document.activeElement)) opener?.focus();
    };
  }, [menu]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each page has its own entries.
  useLayoutEffect(() => {
    const element = menu.current!;
    // Who opened it with the pointer needs no mark on its first entry.
    const isOpenedByKey = document.activeElement?.matches("button:focus-visible");
    element.tabIndex = -1;
    (isOpenedByKey ? listEntries(element)[0] : element)?.focus({ preventScroll: true });
  }, [menu, page]);
}

const listEntries = (menu: HTMLElement): HTMLElement[] => [
  ...menu.querySelectorAll<HTMLElement>("button:not(:disabled, [hidden] *)"),
];
