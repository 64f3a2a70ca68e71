import type { DrawingPath } from "../../note/types.js";
import {
  type DrawingBounds,
  type DrawingSurfaceSize,
  drawingPointBounds,
  selectDrawings,
  selectedDrawingsBounds,
  uniteDrawingBounds,
} from "./drawingBounds.js";
import type { DrawingPosition } from "./drawingPoints.js";
import { fitDrawingToSurface } from "./fitDrawingToSurface.js";
import { moveDrawings, scaleDrawings } from "./transformDrawings.js";

/** Half of a stroke's width, and a little more for a pen, which pressure makes wider. */
const STROKE_REACH = { pen: 0.7, highlighter: 0.5, shape: 0.5 };

/** Fractions of the surface, far below a pixel: what differs by less lies where it should. */
const TOLERANCE = 1e-6;

/**
 * The box around the selected drawings, each with its stroke or `inset` pixels around it, whichever is wider; null
 * without any.
 */
export const drawingSelectionExtent = (
  drawings: readonly DrawingPath[],
  size: DrawingSurfaceSize,
  ids: readonly string[],
  inset = 0,
): DrawingBounds | null => boundsWithMargin(selectDrawings(drawings, ids), size, inset);

/** How far a box has to move to lie within an area. */
export const distanceIntoArea = (box: DrawingBounds, area: DrawingBounds): DrawingPosition => ({
  x: distanceInto(box.minX, box.maxX, area.minX, area.maxX),
  y: distanceInto(box.minY, box.maxY, area.minY, area.maxY),
});

/**
 * The drawings with the selected ones moved into the area as one block, `inset` pixels from its edges. A block
 * that is too large is made smaller; nothing is bent. What lies inside already stays as it is. Whatever a drag
 * made of the selection, a note can store the result.
 */
export function keepDrawingSelectionInArea(
  drawings: DrawingPath[],
  ids: readonly string[],
  size: DrawingSurfaceSize,
  area: DrawingBounds,
  inset: number,
): DrawingPath[] {
  const placed = placeInArea(drawings, ids, size, area, Math.max(0, inset));
  const selected = new Set(ids);
  const fitting = placed.map((drawing) =>
    selected.has(drawing.id) ? fitDrawingToSurface(drawing, size) : drawing,
  );
  return fitting.every((drawing, index) => drawing === drawings[index]) ? drawings : fitting;
}

function placeInArea(
  drawings: DrawingPath[],
  ids: readonly string[],
  size: DrawingSurfaceSize,
  area: DrawingBounds,
  inset: number,
): DrawingPath[] {
  const roomX = (area.maxX - area.minX) * size.width;
  const roomY = (area.maxY - area.minY) * size.height;
  // Without room between the insets the surface isn't laid out yet, and no place on it means anything.
  if (Math.min(roomX, roomY) <= 2 * inset) return drawings;

  const fitting = shrinkToRoom(drawings, ids, size, roomX, roomY, inset);
  const block = boundsWithMargin(selectDrawings(fitting, ids), size, inset);
  if (!block) return drawings;
  const { x, y } = distanceIntoArea(block, area);
  return x === 0 && y === 0 ? fitting : moveDrawings(fitting, ids, x, y, { unbounded: true });
}

/** Pixels from a drawing's points to the edge of its ink. */
export const strokeReach = (
  { width, kind }: Pick<DrawingPath, "width" | "kind">,
  size: DrawingSurfaceSize,
): number => width * Math.min(size.width, size.height) * STROKE_REACH[kind];

/** The box around the drawings, each with its stroke or the inset around it, whichever is wider. */
const boundsWithMargin = (
  drawings: readonly DrawingPath[],
  size: DrawingSurfaceSize,
  inset: number,
): DrawingBounds | null =>
  uniteDrawingBounds(
    drawings.map((drawing) => {
      const margin = Math.max(inset, strokeReach(drawing, size));
      const { minX, minY, maxX, maxY } = drawingPointBounds(drawing.points);
      return {
        minX: minX - margin / size.width,
        minY: minY - margin / size.height,
        maxX: maxX + margin / size.width,
        maxY: maxY + margin / size.height,
      };
    }),
  );

/** Makes the selection smaller where it is wider or higher than the room in pixels. */
function shrinkToRoom(
  drawings: DrawingPath[],
  ids: readonly string[],
  size: DrawingSurfaceSize,
  roomX: number,
  roomY: number,
  inset: number,
): DrawingPath[] {
  const selected = selectDrawings(drawings, ids);
  const block = boundsWithMargin(selected, size, inset);
  const points = selectedDrawingsBounds(selected);
  if (!block || !points) return drawings;
  const fits = (length: number, room: number, pixels: number): boolean => length <= room / pixels + TOLERANCE;
  if (fits(block.maxX - block.minX, roomX, size.width) && fits(block.maxY - block.minY, roomY, size.height))
    return drawings;
  // Strokes shrink with their drawings, the inset doesn't.
  const reach = Math.max(...selected.map((drawing) => strokeReach(drawing, size)));
  const factorFor = (length: number, room: number): number =>
    Math.min((room - 2 * inset) / length, room / (length + 2 * reach));
  const factor = Math.min(
    1,
    factorFor((points.maxX - points.minX) * size.width, roomX),
    factorFor((points.maxY - points.minY) * size.height, roomY),
  );
  return scaleDrawings(drawings, ids, { x: points.minX, y: points.minY }, factor, factor, {
    unbounded: true,
  });
}

/** How far a stretch has to move to lie within another; where it can't, the starts meet. */
function distanceInto(from: number, to: number, areaFrom: number, areaTo: number): number {
  if (from < areaFrom - TOLERANCE) return areaFrom - from;
  return to > areaTo + TOLERANCE ? Math.max(areaFrom - from, areaTo - to) : 0;
}
