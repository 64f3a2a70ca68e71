import { normalizeAutoClearSeconds } from "../../document/autoClear.js";

const FINAL_SECONDS_MS = 5000;
/** Pixels: below it the outline's round ends would meet. */
const MIN_OUTLINE_WIDTH = 42;

/** How much of the countdown is left: 1 until the idle grace is over or while nothing counts down, then down to 0. */
export function autoClearRemainingFraction(
  seconds: number,
  deadline: number | null,
  now: number = Date.now(),
): number {
  const duration = normalizeAutoClearSeconds(seconds) * 1000;
  if (duration === 0 || deadline === null || !Number.isFinite(deadline)) return 1;
  return Math.max(0, Math.min(1, (deadline - now) / duration));
}

/** Whether the last five seconds are running; at the deadline itself they are over. */
export function isAutoClearFinalSeconds(
  seconds: number,
  deadline: number | null,
  now: number = Date.now(),
): boolean {
  if (normalizeAutoClearSeconds(seconds) === 0 || deadline === null) return false;
  return deadline - now > 0 && deadline - now <= FINAL_SECONDS_MS;
}

/** The outline of the countdown as SVG path data: 44 pixels high, from the middle of the top edge clockwise. */
export function autoClearOutlinePath(width: number): string {
  const outer = Math.max(MIN_OUTLINE_WIDTH, width);
  const corner = "A 19 19 0 0 1";
  return [
    `M ${outer / 2} 1`,
    `H ${outer - 20}`,
    `${corner} ${outer - 1} 20`,
    "V 24",
    `${corner} ${outer - 20} 43`,
    "H 20",
    `${corner} 1 24`,
    "V 20",
    `${corner} 20 1`,
    `H ${outer / 2}`,
  ].join(" ");
}

/** The dash offset at which this fraction of the outline is drawn, with a dash and a gap as long as the outline. */
export function autoClearOutlineDashOffset(fraction: number, length: number): number {
  const drawn = Number.isFinite(fraction) ? Math.max(0, Math.min(1, fraction)) : 1;
  const full = Number.isFinite(length) ? Math.max(0, length) : 0;
  // Not -0, which would be written into the page.
  return drawn === 1 || full === 0 ? 0 : -full * (1 - drawn);
}
