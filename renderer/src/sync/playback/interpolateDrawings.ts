import type { DrawingErasure, DrawingPath, DrawingPoint, LiveDocument, NuvrelNote } from "@vantorel/protocol";

/** Where a stroke's device measures no pressure, between two points of which one has it. */
const DEFAULT_PRESSURE = 0.5;
/** From this fraction on, what can't be drawn halfway is shown as it will be. */
const SWITCH_FRACTION = 0.5;

/** The later document with the drawings of its active note on their way from the earlier one. */
export function interpolateRemoteDocument(
  earlier: LiveDocument,
  later: LiveDocument,
  fraction: number,
): LiveDocument {
  const { active } = later;
  const before = findNoteById(earlier, active.id);
  if (fraction >= 1 || earlier.active.id !== active.id || !before) return later;
  const drawings = interpolateDrawings(before.drawings, active.drawings, Math.max(0, fraction));
  const shown = { ...active, drawings };
  const show = (note: NuvrelNote) => (note.id === active.id ? shown : note);
  const isPin = later.live.id !== active.id;
  return { ...later, active: shown, live: show(later.live), pins: isPin ? later.pins.map(show) : later.pins };
}

const findNoteById = ({ active, live, pins }: LiveDocument, id: string): NuvrelNote | undefined =>
  [active, live].find((note) => note.id === id) ?? pins.find((pin) => pin.id === id);

/** What was removed stays until the later list is reached. */
export function interpolateDrawings(
  earlier: readonly DrawingPath[],
  later: readonly DrawingPath[],
  fraction: number,
): DrawingPath[] {
  const before = new Map(earlier.map((drawing) => [drawing.id, drawing]));
  const shown: DrawingPath[] = [];
  for (const drawing of later) {
    const known = before.get(drawing.id);
    before.delete(drawing.id);
    const next = known ? interpolateDrawing(known, drawing, fraction) : revealNewDrawing(drawing, fraction);
    if (next) shown.push(next);
  }
  return fraction < 1 ? [...shown, ...before.values()] : shown;
}

/** A stroke grows from its first points; a shape is there at once. */
function revealNewDrawing(drawing: DrawingPath, fraction: number): DrawingPath | null {
  const { kind, points } = drawing;
  if (kind === "shape") return fraction < SWITCH_FRACTION ? null : drawing;
  if (fraction <= 0 || points.length < 2) return fraction < 1 ? null : drawing;
  return { ...drawing, points: points.slice(0, Math.max(2, Math.ceil(points.length * fraction))) };
}

/** Unchanged drawings are the same object in both documents, and stay it. */
function interpolateDrawing(earlier: DrawingPath, later: DrawingPath, fraction: number): DrawingPath {
  if (earlier === later) return earlier;
  if (earlier.kind !== later.kind || earlier.shape !== later.shape)
    return fraction < SWITCH_FRACTION ? earlier : later;
  const { erasures: _, ...drawing } = later;
  const erasures = interpolateErasures(earlier.erasures ?? [], later.erasures ?? [], fraction);
  return {
    ...drawing,
    points: interpolateStrokePoints(earlier.points, later.points, fraction),
    width: interpolate(earlier.width, later.width, fraction),
    opacity: interpolate(earlier.opacity, later.opacity, fraction),
    ...(erasures.length > 0 && { erasures }),
  };
}

const interpolate = (from: number, to: number, fraction: number): number => from + (to - from) * fraction;

/** Points of a moved stroke move; one that was continued grows, one that was taken back shrinks. */
function interpolateStrokePoints(
  earlier: DrawingPoint[],
  later: DrawingPoint[],
  fraction: number,
): DrawingPoint[] {
  const growth = later.length - earlier.length;
  if (growth === 0) return later.map((point, index) => interpolatePoint(earlier[index]!, point, fraction));
  if (later.length === 0) return later;
  if (growth > 0 && isPointPrefix(earlier, later))
    return later.slice(0, earlier.length + Math.ceil(growth * fraction));
  if (growth < 0 && isPointPrefix(later, earlier))
    return earlier.slice(0, earlier.length - Math.floor(-growth * fraction));
  return fraction < SWITCH_FRACTION ? earlier : later;
}

const isPointPrefix = (shorter: readonly DrawingPoint[], longer: readonly DrawingPoint[]): boolean =>
  shorter.every(({ x, y }, index) => x === longer[index]!.x && y === longer[index]!.y);

function interpolatePoint(from: DrawingPoint, to: DrawingPoint, fraction: number): DrawingPoint {
  const point = { ...to, x: interpolate(from.x, to.x, fraction), y: interpolate(from.y, to.y, fraction) };
  if (from.pressure === undefined && to.pressure === undefined) return point;
  const [before, after] = [from.pressure ?? DEFAULT_PRESSURE, to.pressure ?? DEFAULT_PRESSURE];
  return { ...point, pressure: interpolate(before, after, fraction) };
}

function interpolateErasures(
  earlier: readonly DrawingErasure[],
  later: readonly DrawingErasure[],
  fraction: number,
): DrawingErasure[] {
  const before = new Map(earlier.map((erasure) => [erasure.id, erasure]));
  return later.map((erasure) => {
    const { points } = erasure;
    const known = before.get(erasure.id);
    if (known === erasure) return erasure;
    if (!known)
      return { ...erasure, points: points.slice(0, Math.max(1, Math.ceil(points.length * fraction))) };
    return {
      ...erasure,
      radius: interpolate(known.radius, erasure.radius, fraction),
      points: interpolateStrokePoints(known.points, points, fraction),
    };
  });
}
