import type { ContentScrolling } from "./types.js";

/** How the note's content scrolls below the canvas; all in pixels. */
export interface ContentScroll {
  readonly offset: number;
  readonly maximum: number;
  /** Scrolls as far as the content goes and returns the place it came to. */
  scrollTo(offset: number): number;
}

/** The text surface among the elements next to the canvas. */
const findTextSurface = (canvas: Element | null): HTMLElement | null =>
  canvas?.parentElement?.querySelector<HTMLElement>("[data-scrollable]") ?? null;

/** Scrolls through the host's functions, or the text surface beside the canvas where the host has none. */
export function createContentScroll(
  host: ContentScrolling,
  canvas: Element | null,
  overhang: number,
): ContentScroll {
  const text = findTextSurface(canvas);
  const getMaximum = () => {
    const hidden = text ? text.scrollHeight - text.clientHeight : overhang;
    return Math.max(0, host.getMaximumScrollY?.() ?? hidden);
  };
  return {
    get offset() {
      return host.getContentOffsetY?.() ?? text?.scrollTop ?? 0;
    },
    get maximum() {
      return getMaximum();
    },
    scrollTo(offset) {
      const reached = Math.max(0, Math.min(getMaximum(), offset));
      if (host.onScrollTo) host.onScrollTo(reached);
      else if (text) text.scrollTop = reached;
      return reached;
    },
  };
}
