/*
 * Measures the element before the browser paints, then again at each report of a ResizeObserver;
 * both ways end in the same setter.
 */
import { type RefObject, useLayoutEffect, useState } from "react";

export interface ElementSize {
  width: number;
  height: number;
}

/** The size of an element in layout pixels, at any zoom; null before the first layout, never below 1. */
export function useElementSize(ref: RefObject<HTMLElement | null>): ElementSize | null {
  const [size, setSize] = useState<ElementSize | null>(null);
  useLayoutEffect(() => {
    const element = ref.current!;
    const take = (width: number, height: number) =>
      setSize((before) => {
        const next = { width: Math.max(1, width), height: Math.max(1, height) };
        // Keeping the old object spares a render when nothing changed; 300 against 300.4 still
        // counts as new.
        return before?.width === next.width && before.height === next.height ? before : next;
      });
    take(element.offsetWidth, element.offsetHeight);
    const observer = new ResizeObserver(([entry]) => {
      // Border box, because offsetWidth includes padding and border too; inline size is the width
      // only in horizontal writing.
      const box = entry!.borderBoxSize[0]!;
      take(box.inlineSize, box.blockSize);
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [ref]);
  return size;
}
