import type { DrawingPath, DrawingPoint } from "../../note/types.js";
import { createId } from "../../values/identifiers.js";
import { type DrawingSurfaceSize, selectDrawings } from "./drawingBounds.js";
import { type DrawingPosition, type DrawingTransformOptions, moveDrawingPoint } from "./drawingPoints.js";

type MovePoint = (point: DrawingPoint) => DrawingPoint;

/** Fractions of the surface between a drawing and its copy. */
export const DUPLICATE_OFFSET = 0.035;

/** The drawing with its points and erasures moved, and its stroke and erasers `thickness` times as wide. */
function transformDrawing(drawing: DrawingPath, move: MovePoint, thickness = 1): DrawingPath {
  const transformed = { ...drawing, points: drawing.points.map(move), width: drawing.width * thickness };
  if (drawing.erasures) {
    transformed.erasures = drawing.erasures.map((erasure) => ({
      ...erasure,
      points: erasure.points.map(move),
      radius: erasure.radius * thickness,
    }));
  }
  return transformed;
}

/** Drags go through here on every move of the pointer, so drawings that aren't selected are passed on as they are. */
function transformSelected(
  drawings: readonly DrawingPath[],
  ids: readonly string[],
  move: MovePoint,
  thickness?: number,
): DrawingPath[] {
  const selected = new Set(ids);
  return drawings.map((drawing) =>
    selected.has(drawing.id) ? transformDrawing(drawing, move, thickness) : drawing,
  );
}

export const moveDrawings = (
  drawings: readonly DrawingPath[],
  ids: readonly string[],
  dx: number,
  dy: number,
  options?: DrawingTransformOptions,
): DrawingPath[] =>
  transformSelected(drawings, ids, (point) => moveDrawingPoint(point, point.x + dx, point.y + dy, options));

/** Scales the drawings from the origin; negative factors mirror them. */
export const scaleDrawings = (
  drawings: readonly DrawingPath[],
  ids: readonly string[],
  origin: DrawingPosition,
  sx: number,
  sy: number,
  options?: DrawingTransformOptions,
): DrawingPath[] =>
  transformSelected(
    drawings,
    ids,
    (point) =>
      moveDrawingPoint(
        point,
        origin.x + (point.x - origin.x) * sx,
        origin.y + (point.y - origin.y) * sy,
        options,
      ),
    Math.sqrt(Math.abs(sx * sy)),
  );

/**
 * Turns the drawings about the centre by an angle in radians: on a surface of the given size, so that they keep
 * their shape, or else in fractions of the surface as they are.
 */
export function rotateDrawings(
  drawings: readonly DrawingPath[],
  ids: readonly string[],
  center: DrawingPosition,
  angle: number,
  {
    size = { width: 1, height: 1 },
    ...options
  }: DrawingTransformOptions & { size?: DrawingSurfaceSize } = {},
): DrawingPath[] {
  const cos = Math.cos(angle);
  const sin = Math.sin(angle);
  const aspect = size.width / size.height;
  return transformSelected(drawings, ids, (point) => {
    const dx = point.x - center.x;
    const dy = point.y - center.y;
    return moveDrawingPoint(
      point,
      center.x + dx * cos - (dy / aspect) * sin,
      center.y + dx * aspect * sin + dy * cos,
      options,
    );
  });
}

export interface DuplicatedDrawings {
  /** The whole list with the copies on top. */
  drawings: DrawingPath[];
  /** The ids of the copies, in their order. */
  ids: string[];
}

/** Copies the drawings a little to the right and down. Copies of one group form a new group. */
export function duplicateDrawings(
  drawings: readonly DrawingPath[],
  ids: readonly string[],
  offset: number = DUPLICATE_OFFSET,
): DuplicatedDrawings {
  const groups = new Map<string, string>();
  const copies = selectDrawings(drawings, ids).map((drawing) => {
    const copy = transformDrawing(drawing, (point) =>
      moveDrawingPoint(point, point.x + offset, point.y + offset),
    );
    copy.id = createId("drawing");
    if (drawing.groupId !== undefined) {
      const groupId = groups.get(drawing.groupId) ?? createId("ink-group");
      groups.set(drawing.groupId, groupId);
      copy.groupId = groupId;
    }
    return copy;
  });
  return { drawings: [...drawings, ...copies], ids: copies.map((copy) => copy.id) };
}
