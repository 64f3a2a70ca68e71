import {
  type DrawingErasure,
  type DrawingPath,
  type DrawingPoint,
  deepEqualSameKeys,
  hasSameItems,
} from "@vantorel/protocol";

/** Strokes have thousands of points, and every message brings all of them anew: hence no general comparison for these. */
export function isSameDrawing(left: DrawingPath, right: DrawingPath): boolean {
  if (left === right) return true;
  const { points, erasures } = right;
  return (
    areSamePoints(left.points, points) &&
    hasSameItems(left.erasures ?? [], erasures ?? [], isSameErasure) &&
    // With the other's lists: a copy with a field that the drawing lacks takes much longer than all the rest.
    deepEqualSameKeys({ ...left, points, ...(erasures && { erasures }) }, right)
  );
}

const isSameErasure = (left: DrawingErasure, right: DrawingErasure): boolean =>
  left.id === right.id && left.radius === right.radius && areSamePoints(left.points, right.points);

const areSamePoints = (left: readonly DrawingPoint[], right: readonly DrawingPoint[]): boolean =>
  hasSameItems(left, right, isSamePoint);

const isSamePoint = (left: DrawingPoint, right: DrawingPoint): boolean =>
  left.x === right.x &&
  left.y === right.y &&
  left.pressure === right.pressure &&
  left.timestamp === right.timestamp;
