/*
 * Checks untrusted values against the form and limits of a drawn path, from single points up
 * through point lists and erasures to the whole path. Each level relies on the one below, and a
 * single bad point refuses the entire path. Unknown keys pass. The total over a whole note isn't
 * tested here; `countDrawingPoints` supplies each path's share of it.
 */
import {
  isAbsentOr,
  isBoolean,
  isBoundedIdentifier,
  isFiniteNonNegative,
  isRecord,
  isValidStyleColor,
} from "../values/primitives.js";
import {
  MAX_SYNC_DRAWING_WIDTH,
  MAX_SYNC_DRAWING_Y,
  MAX_SYNC_ERASURES_PER_DRAWING,
  MAX_SYNC_POINTS_PER_DRAWING,
} from "./limits.js";
import type { DrawingErasure, DrawingPath, DrawingPoint } from "./types.js";

/**
 * Typed as unknown so that `includes` takes an unchecked value.
 */
const SHAPES: readonly unknown[] = ["line", "arrow", "rectangle", "ellipse", "triangle"];

const isFraction = (value: unknown): boolean => isFiniteNonNegative(value, 1);
/**
 * Serves erasure radii too; zero is refused.
 */
const isStrokeWidth = (value: unknown): boolean =>
  isFiniteNonNegative(value, MAX_SYNC_DRAWING_WIDTH) && value > 0;

export const isValidDrawingPointForSync = (value: unknown): value is DrawingPoint =>
  isRecord(value) &&
  isFraction(value.x) &&
  isFiniteNonNegative(value.y, MAX_SYNC_DRAWING_Y) &&
  isAbsentOr(value.pressure, isFraction) &&
  isAbsentOr(value.timestamp, isFiniteNonNegative);

/**
 * The length is tested before any point, so an oversized list is never walked.
 */
const isValidPointList = (value: unknown): boolean =>
  Array.isArray(value) &&
  value.length > 0 &&
  value.length <= MAX_SYNC_POINTS_PER_DRAWING &&
  value.every(isValidDrawingPointForSync);

export const isValidDrawingErasureForSync = (value: unknown): value is DrawingErasure =>
  isRecord(value) &&
  isBoundedIdentifier(value.id) &&
  isValidPointList(value.points) &&
  isStrokeWidth(value.radius);

/**
 * An empty list passes. Ids are read only after `every` has proved each entry a record; ids a, b,
 * a give a set of 2 against a length of 3 and are refused.
 */
const isValidErasureList = (value: unknown): boolean =>
  Array.isArray(value) &&
  value.length <= MAX_SYNC_ERASURES_PER_DRAWING &&
  value.every(isValidDrawingErasureForSync) &&
  new Set(value.map((erasure) => erasure.id)).size === value.length;

/**
 * A shape must name a listed form, while a pen or highlighter path with any `shape`, even null, is
 * refused.
 */
export const isValidDrawingPathForSync = (value: unknown): value is DrawingPath =>
  isRecord(value) &&
  isBoundedIdentifier(value.id) &&
  isAbsentOr(value.groupId, isBoundedIdentifier) &&
  (value.kind === "pen" || value.kind === "highlighter" || value.kind === "shape") &&
  isValidPointList(value.points) &&
  isValidStyleColor(value.color) &&
  isFraction(value.opacity) &&
  isStrokeWidth(value.width) &&
  isAbsentOr(value.filled, isBoolean) &&
  (value.kind === "shape" ? SHAPES.includes(value.shape) : value.shape === undefined) &&
  isAbsentOr(value.erasures, isValidErasureList);

/** Points of a path and of what was erased from it. */
export const countDrawingPoints = (path: DrawingPath): number =>
  (path.erasures ?? []).reduce((total, erasure) => total + erasure.points.length, path.points.length);
