/*
 * Checks the numbers and the outline that show how much time is left until a deadline, in
 * milliseconds, for an interval in seconds.
 */
import { expect, it } from "vitest";
import {
  autoClearOutlineDashOffset,
  autoClearOutlinePath,
  autoClearRemainingFraction,
  isAutoClearFinalSeconds,
} from "../../../src/editing/presentation/autoClearCountdown.js";

// At 66,000 there are 34 seconds left of an interval of 30, so the fraction is limited to 1. The
// final seconds include exactly 5000 milliseconds but not 0.
it.each<[string, number, number | null, number, number, boolean]>([
  ["during the idle time", 30, 100_000, 66_000, 1, false],
  ["halfway", 30, 100_000, 85_000, 0.5, false],
  ["just before the final seconds", 30, 100_000, 94_999, 5001 / 30_000, false],
  ["in the final seconds", 30, 100_000, 95_000, 1 / 6, true],
  ["at the deadline", 30, 100_000, 100_000, 0, false],
  ["without a deadline", 30, null, 0, 1, false],
  ["with an interval that doesn't exist", 45, 100_000, 99_000, 1, false],
])("the countdown %s", (_moment, seconds, deadline, now, fraction, isFinal) => {
  expect(autoClearRemainingFraction(seconds, deadline, now)).toBeCloseTo(fraction, 12);
  expect(isAutoClearFinalSeconds(seconds, deadline, now)).toBe(isFinal);
});

it("the outline shrinks from all to nothing", () => {
  expect(autoClearOutlinePath(89)).toBe(
    "M 44.5 1 H 69 A 19 19 0 0 1 88 20 V 24 A 19 19 0 0 1 69 43 H 20 A 19 19 0 0 1 1 24 V 20 A 19 19 0 0 1 20 1 H 44.5",
  );
  // Widths below 42 are drawn as 42.
  expect(autoClearOutlinePath(10)).toBe(autoClearOutlinePath(42));
  // The offset is the missing part of the length, negated: 0.75 of 200 gives -50. NaN counts as a
  // full outline.
  const offsets = [1, 0.75, 0, Number.NaN].map((fraction) => autoClearOutlineDashOffset(fraction, 200));
  expect(offsets).toEqual([0, -50, -200, 0]);
});
