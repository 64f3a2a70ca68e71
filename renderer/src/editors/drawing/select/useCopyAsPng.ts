import { type DrawingSurfaceSize, selectedDrawingsBounds } from "@vantorel/protocol";
import { type RefObject, useCallback } from "react";
import { useBriefly } from "../../../controls/useBriefly.js";
import { copySvgRegionAsPng } from "../../png/copySvgRegionAsPng.js";
import type { CanvasSession } from "../CanvasSession.js";

/** Pixels around the points of the selection. */
const MARGIN = 10;
/** Milliseconds that the menu says so after a copy. */
const COPIED_FOR = 2000;

/** Copies the selected drawings; `isCopied` is true for a while after it worked. */
export function useCopyAsPng(
  session: CanvasSession,
  surface: RefObject<SVGSVGElement | null>,
  size: DrawingSurfaceSize,
): { isCopied: boolean; copy: () => void } {
  const [isCopied, showCopied] = useBriefly<true>(COPIED_FOR);

  const copy = useCallback(async () => {
    const { drawings, selection } = session;
    const bounds = selection.length > 0 ? selectedDrawingsBounds(drawings, selection) : null;
    if (!bounds || !surface.current) return;
    const region = {
      x: bounds.minX * size.width - MARGIN,
      y: bounds.minY * size.height - MARGIN,
      width: (bounds.maxX - bounds.minX) * size.width + 2 * MARGIN,
      height: (bounds.maxY - bounds.minY) * size.height + 2 * MARGIN,
    };
    if (await copySvgRegionAsPng(surface.current, region, new Set(selection))) showCopied(true);
  }, [session, surface, size, showCopied]);
  return { isCopied: isCopied === true, copy: useCallback(() => void copy(), [copy]) };
}
