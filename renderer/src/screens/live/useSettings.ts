import { useEffect, useEffectEvent, useRef, useState } from "react";

/** Milliseconds that the settings take to slide away. */
const SLIDE_MS = 360;

export type Settings = ReturnType<typeof useSettings>;

/** The settings are there before they slide in, and until they have slid out. Who closes them may type at once. */
export function useSettings(onHidden: () => void) {
  const [state, setState] = useState<"closed" | "hidden" | "visible">("closed");
  const timer = useRef<number | undefined>(undefined);
  useEffect(() => () => window.clearTimeout(timer.current), []);
  const isVisible = state === "visible";
  const endShowing = useEffectEvent(onHidden);
  useEffect(() => (isVisible ? () => endShowing() : undefined), [isVisible]);
  return {
    isOpen: state !== "closed",
    isVisible,
    open() {
      window.clearTimeout(timer.current);
      setState((before) => (before === "closed" ? "hidden" : before));
      requestAnimationFrame(() => setState("visible"));
    },
    close() {
      setState("hidden");
      window.clearTimeout(timer.current);
      timer.current = window.setTimeout(() => setState("closed"), SLIDE_MS);
    },
  };
}
