import { type RefObject, useLayoutEffect } from "react";
import { clampMenuIntoViewport } from "../../../editors/index.js";
import { useBoardScreen } from "../BoardContext.js";
import type { PinPosition, Size } from "../geometry/board.js";
import { BARS_BOTTOM, FLOATING_EDGE, ZOOM_CORNER } from "../viewport/bars.js";

/** No window is too small for a menu of this size, in pixels. */
const MIN_SIZE = 40;

/** Whether the tools still stand at the card that they belong to, or as near as the zoom controls let them. */
function isAtCard(tools: HTMLElement): boolean {
  const card = tools.closest("[data-pin-id]")!.getBoundingClientRect();
  const { left, top, right, bottom } = tools.getBoundingClientRect();
  const gap = 2 * FLOATING_EDGE;
  const isBeside = left < card.right && right + ZOOM_CORNER.width > card.left;
  return isBeside && top < card.bottom + gap && bottom > card.top - gap;
}

/**
 * For a menu that has no room above its toolbar: below it, or else beside it, where it leaves at least its own button free. That is
 * the last one, and as wide as it is high.
 */
function findOtherPlace(menu: PinPosition & Size, tools: DOMRect): PinPosition & Size {
  const gap = tools.top - menu.top - menu.height;
  const top = tools.bottom + gap;
  if (top + menu.height <= window.innerHeight - FLOATING_EDGE) return { ...menu, top };
  const right = tools.right + gap;
  const hasRoom = right + menu.width <= window.innerWidth - ZOOM_CORNER.width;
  return { ...menu, left: hasRoom ? right : tools.right - tools.height - gap - menu.width };
}

/**
 * Keeps an element inside the window, below the board's bars and beside its zoom controls, whatever moves it. `unit` is
 * what one pixel on the screen is where the element lies. What opens above a `toolbar` opens elsewhere where it would cover that.
 * The toolbar itself is hidden while its card is out of sight.
 */
export function useViewportClamp(
  element: RefObject<HTMLElement | null>,
  isActive: boolean,
  unit = 1,
  toolbar?: RefObject<HTMLElement | null>,
): void {
  const { viewport } = useBoardScreen().board;
  useLayoutEffect(() => {
    const clamped = element.current;
    if (!isActive || !clamped) return;
    let shift = { x: 0, y: 0 };
    let frame = 0;
    const clamp = () => {
      frame = 0;
      const barsBottom = window.innerHeight - viewport.size.height + BARS_BOTTOM;
      const highest = Math.max(FLOATING_EDGE, barsBottom + FLOATING_EDGE);
      clamped.style.maxHeight = `${Math.max(MIN_SIZE, window.innerHeight - highest - FLOATING_EDGE)}px`;
      clamped.style.maxWidth = `${Math.max(MIN_SIZE, window.innerWidth - 2 * FLOATING_EDGE)}px`;
      const { left, top, width, height } = clamped.getBoundingClientRect();
      const home = { left: left - shift.x, top: top - shift.y, width, height };
      const tools = toolbar?.current?.getBoundingClientRect();
      const place = tools && home.top < highest ? findOtherPlace(home, tools) : home;
      const clampInto = (right: number) => {
        const { x, y } = clampMenuIntoViewport(place, right, window.innerHeight, highest);
        return { x: x + place.left - home.left, y: y + place.top - home.top };
      };
      shift = clampInto(window.innerWidth);
      const isBesideZoom = home.top + shift.y + height > window.innerHeight - ZOOM_CORNER.height;
      if (isBesideZoom) shift = clampInto(window.innerWidth - ZOOM_CORNER.width);
      clamped.style.translate = `${shift.x * unit}px ${shift.y * unit}px`;
      if (!toolbar) clamped.style.visibility = isAtCard(clamped) ? "" : "hidden";
    };
    const clampLater = () => {
      if (frame === 0) frame = requestAnimationFrame(clamp);
    };
    clamp();
    const observer = new ResizeObserver(clampLater);
    observer.observe(clamped);
    // A card that grows takes its tools along.
    if (clamped.offsetParent) observer.observe(clamped.offsetParent);
    const stop = viewport.subscribe(clampLater);
    window.addEventListener("resize", clampLater);
    return () => {
      cancelAnimationFrame(frame);
      observer.disconnect();
      stop();
      window.removeEventListener("resize", clampLater);
      for (const name of ["translate", "maxHeight", "maxWidth", "visibility"] as const)
        clamped.style[name] = "";
    };
  }, [element, isActive, unit, toolbar, viewport]);
}
