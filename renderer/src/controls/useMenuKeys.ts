import { type RefObject, useLayoutEffect } from "react";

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
  // biome-ignore lint/correctness/useExhaustiveDependencies: each page has its own entries.
  useLayoutEffect(() => {
    const element = menu.current!;
    const listEntries = () => [...element.querySelectorAll<HTMLElement>("button:not(:disabled)")];
    const step = (event: KeyboardEvent) => {
      const entries = listEntries();
      const next = STEPS[event.key]?.(entries.indexOf(document.activeElement as HTMLElement));
      if (next === undefined || event.ctrlKey || event.altKey || event.metaKey) return;
      event.preventDefault();
      entries.at(next % entries.length)?.focus();
    };
    element.addEventListener("keydown", step);
    const opener = document.activeElement;
    // Who opened it with the pointer needs no mark on its first entry.
    const isOpenedByKey = opener instanceof HTMLButtonElement && opener.matches(":focus-visible");
    element.tabIndex = -1;
    (isOpenedByKey ? listEntries()[0] : element)?.focus({ preventScroll: true });
    return () => {
      element.removeEventListener("keydown", step);
      if (opener instanceof HTMLElement && element.contains(document.activeElement)) opener.focus();
    };
  }, [menu, page]);
}
