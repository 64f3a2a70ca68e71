import { removeExcludedElements } from "./pngExclusion.js";
import { rasterizeSvgToClipboard } from "./rasterize.js";

/** The attribute of a group of vector graphics that holds one drawing. */
export const DRAWING_ID_ATTRIBUTE = "data-drawing-id";

/** Copies what lies in a region of the drawing surface, of the named drawings only when ids are given. */
export function copySvgRegionAsPng(
  surface: SVGSVGElement,
  region: { x: number; y: number; width: number; height: number },
  drawingIds?: ReadonlySet<string>,
): Promise<boolean> {
  const width = Math.max(1, region.width);
  const height = Math.max(1, region.height);
  const copy = surface.cloneNode(true) as SVGSVGElement;
  if (drawingIds) {
    for (const group of copy.querySelectorAll(`[${DRAWING_ID_ATTRIBUTE}]`))
      if (!drawingIds.has(group.getAttribute(DRAWING_ID_ATTRIBUTE) ?? "")) group.remove();
  }
  removeExcludedElements(copy);
  copy.setAttribute("xmlns", "http://www.w3.org/2000/svg");
  copy.setAttribute("width", String(width));
  copy.setAttribute("height", String(height));
  copy.setAttribute("viewBox", `${region.x} ${region.y} ${width} ${height}`);
  copy.setAttribute("overflow", "visible");
  return rasterizeSvgToClipboard(new XMLSerializer().serializeToString(copy), width, height);
}
