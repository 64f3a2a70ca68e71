export interface PointerGesture {
  /** Pixels from where the pointer went down. */
  move: (x: number, y: number, event: PointerEvent) => void;
  end: () => void;
}

/** Follows the pointer that went down until it is released, wherever it goes; `signal` ends the gesture too. */
export function followPointer(
  { clientX, clientY, pointerId }: Pick<PointerEvent, "clientX" | "clientY" | "pointerId">,
  signal: AbortSignal,
  gesture: PointerGesture,
): void {
  const released = new AbortController();
  const options = { signal: AbortSignal.any([signal, released.signal]), capture: true };
  const follow = (event: PointerEvent) => {
    if (event.pointerId !== pointerId) return;
    if (event.type === "pointermove") {
      gesture.move(event.clientX - clientX, event.clientY - clientY, event);
      return;
    }
    released.abort();
    gesture.end();
  };
  for (const type of ["pointermove", "pointerup", "pointercancel"] as const)
    window.addEventListener(type, follow, options);
  signal.addEventListener("abort", gesture.end, { signal: released.signal });
}
