/*
 * Checks the arithmetic that places windows on one or more displays: the first bounds of the pin
 * board, the rescue of a window out of reach, and the return of a window to its screen. The
 * functions take plain rectangles, so negative origins and displays side by side need no real
 * screen. The two-display tests list the primary one second, which shows that the fallback goes by
 * the flag and not by the order.
 */
import { expect, test } from "vitest";
import { initialPinBoardBounds } from "../../src/windows/windowDefaults.js";
import { bestWorkArea, boundsOnScreen, reachableBounds } from "../../src/windows/workAreas.js";

const rect = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });

test("the pin board first opens in the middle of its work area, in a usable size", () => {
  // 70 % of the area would be 700 x 420, which is raised to 720 x 520 and centred: (1000 - 720) /
  // 2 = 140 and (600 - 520) / 2 = 40.
  expect(initialPinBoardBounds(rect(0, 0, 1000, 600))).toEqual(rect(140, 40, 720, 520));
  // An area smaller than the usable size is filled completely.
  expect(initialPinBoardBounds(rect(0, 0, 600, 400))).toEqual(rect(0, 0, 600, 400));
  // 70 % of 1920 x 1050 is 1344 x 735; x is -1920 + 288, and y is 30 + 157.5, rounded up to 188.
  expect(initialPinBoardBounds(rect(-1920, 30, 1920, 1050))).toEqual(rect(-1632, 188, 1344, 735));
});

test("a window is moved only when no display shows enough of it, or none has room for it", () => {
  const areas = [
    { ...rect(1600, 0, 800, 600), primary: false },
    { ...rect(0, 0, 1600, 1000), primary: true },
  ];
  // A corner of 80 x 100 is still on the primary display, which is enough. The next window shows a
  // strip only 79 wide and is centred at its old size.
  expect(reachableBounds(rect(1520, 900, 720, 520), areas)).toBeNull();
  expect(reachableBounds(rect(-641, 0, 720, 520), areas)).toEqual(rect(440, 240, 720, 520));
  expect(reachableBounds(rect(0, 5000, 2000, 520), areas)).toEqual(rect(0, 240, 1600, 520));
  // Too wide for either display but not too high, this window stays. The next one exceeds its only
  // area both ways and is fitted to it.
  expect(reachableBounds(rect(100, 0, 2000, 520), areas)).toBeNull();
  expect(reachableBounds(rect(192, 135, 896, 630), [{ ...rect(0, 0, 853, 480), primary: true }])).toEqual(
    rect(0, 0, 853, 480),
  );
  // Half of a screen of 1600 x 1000 at 150 %.
  expect(reachableBounds(rect(0, 0, 533, 667), [{ ...rect(0, 0, 1066, 666), primary: true }])).toBeNull();
  // 300 of the 400 units lie on the second display. With no overlap at all, as in the next case,
  // the primary one is chosen, though the other is nearer.
  expect(bestWorkArea(areas, rect(1500, 0, 400, 100))).toBe(areas[0]);
  expect(bestWorkArea(areas, rect(9000, 0, 400, 100))).toBe(areas[1]);
});

test("a window that comes back stands wholly on the screen that shows most of it", () => {
  const areas = [
    { ...rect(1600, 0, 800, 600), primary: false },
    { ...rect(0, 0, 1600, 1000), primary: true },
  ];
  // The right and bottom edges are pulled in: 1600 - 484 = 1116 and 1000 - 638 = 362.
  expect(boundsOnScreen(rect(1300, 400, 484, 638), areas)).toEqual(rect(1116, 362, 484, 638));
  // A height of 638 doesn't fit into 600, so the top edge is aligned and the size is kept.
  expect(boundsOnScreen(rect(1700, 100, 484, 638), areas)).toEqual(rect(1700, 0, 484, 638));
  expect(boundsOnScreen(rect(5000, 200, 484, 638), areas)).toEqual(rect(1116, 200, 484, 638));
});
