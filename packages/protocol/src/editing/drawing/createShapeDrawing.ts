/*
 * Turns two opposite corners into a shape drawing whose outline is held as plain points. The
 * points are worked out for each kind of shape, mostly from the box around both corners, so the
 * order of the corners matters only for lines and arrows.
 */
import type { DrawingPath, DrawingPoint, DrawingShape } from "../../note/types.js";
import { createId } from "../../values/identifiers.js";
import { type DrawingBounds, drawingPointBounds } from "./drawingBounds.js";

export type ShapeStyle = Pick<DrawingPath, "color" | "opacity" | "width" | "filled">;

const ELLIPSE_POINTS = 40;

/** A new shape between two corners, in a group of its own. */
export function createShapeDrawing(
  shape: DrawingShape,
  start: DrawingPoint,
  end: DrawingPoint,
  style: ShapeStyle,
): DrawingPath {
  const id = createId("drawing");
  return { id, groupId: id, kind: "shape", shape, points: createShapePoints(shape, start, end), ...style };
}

function createShapePoints(shape: DrawingShape, start: DrawingPoint, end: DrawingPoint): DrawingPoint[] {
  const box = drawingPointBounds([start, end]);
  const { minX, minY, maxX, maxY } = box;
  switch (shape) {
    case "line":
    case "arrow":
      // The box would lose the direction, so these keep start and end in the order given, as
      // copies.
      return [{ ...start }, { ...end }];
    case "rectangle":
      return [
        { x: minX, y: minY },
        { x: maxX, y: minY },
        { x: maxX, y: maxY },
        { x: minX, y: maxY },
      ];
    case "triangle":
      return [
        { x: (minX + maxX) / 2, y: minY },
        { x: maxX, y: maxY },
        { x: minX, y: maxY },
      ];
    default:
      return createEllipsePoints(box);
  }
}

const createEllipsePoints = ({ minX, minY, maxX, maxY }: DrawingBounds): DrawingPoint[] =>
  Array.from({ length: ELLIPSE_POINTS }, (_, index) => {
    // Index 0 is the rightmost point and index 10 a quarter turn on, at maxY; index 40 is never
    // reached, so the first point isn't repeated.
    const angle = (index / ELLIPSE_POINTS) * 2 * Math.PI;
    return {
      x: (minX + maxX) / 2 + (Math.cos(angle) * (maxX - minX)) / 2,
      y: (minY + maxY) / 2 + (Math.sin(angle) * (maxY - minY)) / 2,
    };
  });
