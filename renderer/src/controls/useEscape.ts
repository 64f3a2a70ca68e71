import { useEffect, useEffectEvent } from "react";

/** Something on the screen that Escape closes. */
export interface Closable {
  isOpen: boolean;
  close: () => void;
}

/** Each press of Escape closes the first of these that is open, and nothing else. */
export function useEscape(closables: readonly Closable[]): void {
  const closeFirst = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== "Escape" || event.defaultPrevented || event.isComposing) return;
    const open = closables.find(({ isOpen }) => isOpen);
    if (!open) return;
    event.preventDefault();
    open.close();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => closeFirst(event);
    window.addEventListener("keydown", listen);
    return () => window.removeEventListener("keydown", listen);
  }, []);
}
