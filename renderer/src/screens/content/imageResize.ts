import { clampDisplayWidth } from "../../editors/index.js";

export interface ResizeCorner {
  horizontal: "left" | "right";
  vertical: "top" | "bottom";
}

/** Where a resize began, in pixels of the paper. */
export interface ResizeStart {
  frame: { width: number; height: number };
  paperWidth: number;
  /** The image's share of the paper's width. */
  displayWidth: number;
}

/** The image's new share of the width after its corner was moved outwards by so many pixels of the paper. */
export type ResizeRule = (start: ResizeStart, outX: number, outY: number) => number;

/** The image follows whichever way the corner was moved further. */
export const resizeByLongerWay: ResizeRule = ({ frame, paperWidth }, outX, outY) => {
  const outByHeight = (outY * frame.width) / Math.max(1, frame.height);
  const out = Math.abs(outX) >= Math.abs(outByHeight) ? outX : outByHeight;
  return clampDisplayWidth((frame.width + out) / Math.max(1, paperWidth));
};

/** The corner slides on the image's diagonal. */
export const resizeAlongDiagonal: ResizeRule = ({ frame: { width, height }, displayWidth }, outX, outY) => {
  const along = (width + outX) * width + (height + outY) * height;
  return clampDisplayWidth(displayWidth * Math.max(0.1, along / Math.max(1, width ** 2 + height ** 2)));
};

/** Follows the pointer that went down on a corner until it is released; `signal` ends that without a result. */
export function followCorner(
  event: { clientX: number; clientY: number; pointerId: number },
  { horizontal, vertical }: ResizeCorner,
  signal: AbortSignal,
  report: (outX: number, outY: number, isDone: boolean) => void,
): void {
  const released = new AbortController();
  const options = { signal: AbortSignal.any([signal, released.signal]) };
  const follow = (next: PointerEvent) => {
    if (next.pointerId !== event.pointerId) return;
    const isDone = next.type !== "pointermove";
    if (isDone) released.abort();
    const x = next.clientX - event.clientX;
    const y = next.clientY - event.clientY;
    report(horizontal === "left" ? -x : x, vertical === "top" ? -y : y, isDone);
  };
  for (const type of ["pointermove", "pointerup", "pointercancel"] as const)
    window.addEventListener(type, follow, options);
}
