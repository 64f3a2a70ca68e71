/** The point of the flying card that lies on the middle of its start and its target, in pixels of its canvas. */
export const PIN_TRANSFER_ORIGIN_X = 59;
export const PIN_TRANSFER_ORIGIN_Y = 42;

interface Point {
  x: number;
  y: number;
}

const STEPS = 30;
const DEGREES = -10;
const LAST_SCALE = 0.12;
/** How much the card grows when it is taken up. */
const BUMP = 0.055;

export const cubicBezierPoint = (p0: Point, p1: Point, p2: Point, p3: Point, t: number): Point => {
  const at = (axis: keyof Point) =>
    (1 - t) ** 3 * p0[axis] +
    3 * (1 - t) ** 2 * t * p1[axis] +
    3 * (1 - t) * t ** 2 * p2[axis] +
    t ** 3 * p3[axis];
  return { x: at("x"), y: at("y") };
};

export const smoothstep = (t: number): number => t * t * (3 - 2 * t);

/** The way of the card between two places of its canvas: it rises a little and swings out before it settles. */
export function buildPinTransferKeyframes(start: Point, end: Point): Keyframe[] {
  const [dx, dy] = [end.x - start.x, end.y - start.y];
  const rising = { x: start.x + 0.22 * dx, y: start.y + 0.13 * dy - 18 };
  const settling = { x: start.x + 0.8 * dx + 16, y: start.y + 0.82 * dy };
  return Array.from({ length: STEPS + 1 }, (_, step) => {
    const offset = step / STEPS;
    const way = smoothstep(offset);
    const { x, y } = cubicBezierPoint(start, rising, settling, end, way);
    const scale =
      way < 0.12
        ? 1 + Math.sin(Math.min(1, offset / 0.18) * Math.PI) * BUMP
        : 1 + BUMP - ((way - 0.12) / 0.88) * (1 + BUMP - LAST_SCALE);
    return {
      offset,
      opacity: offset < 0.94 ? 1 : Math.max(0, (1 - offset) / 0.06),
      transform: `translate(${x}px, ${y}px) rotate(${DEGREES * way}deg) scale(${scale})`,
    };
  });
}
