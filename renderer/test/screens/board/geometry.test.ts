/*
 * Checks the calculations behind the board without a browser: sizes of cards, rows, free places,
 * zoom and resizing. They build on each other, since a size that is estimated, measured or set by
 * hand decides how far apart cards are placed. Several numbers return throughout: a new card is
 * 424 by 425, cards stand 64 apart sideways and 54 apart downwards, and the middle of the board is
 * at 4000.
 */
import type { NuvrelNote } from "@vantorel/protocol";
import { expect, test } from "vitest";
import { computeResizeFactor } from "../../../src/screens/board/cards/resizing.js";
import { arrangePinsToFit, layoutPinsInRows } from "../../../src/screens/board/geometry/arrange.js";
import type { PinCardSize } from "../../../src/screens/board/geometry/board.js";
import {
  estimatePinCardSize,
  recordPinContentHeight,
  resolvePinCardSize,
} from "../../../src/screens/board/geometry/cardSize.js";
import { resolvePinBoardPositions } from "../../../src/screens/board/geometry/effectivePositions.js";
import { createSlotFinder, findFreePinSlot } from "../../../src/screens/board/geometry/freeSlot.js";
import {
  computeBoardFitZoom,
  computeBoardWorldGeometry,
  percentToZoom,
  SMALLEST_READABLE_ZOOM,
  zoomToPercent,
} from "../../../src/screens/board/geometry/zoom.js";
import { createPin } from "./createPin.js";

const image = (displayWidth: number, pixels?: [number, number]) => ({
  id: "image",
  assetId: "asset",
  kind: "image" as const,
  name: "a.png",
  mimeType: "image/png",
  size: 1,
  displayWidth,
  textOffset: 0,
  createdAt: 1,
  ...(pixels && { pixelWidth: pixels[0], pixelHeight: pixels[1] }),
});
/**
 * The scale covers a single character.
 */
const scaled = (scale: number): Partial<NuvrelNote> => ({
  richText: { version: 1, ranges: [{ start: 0, end: 1, marks: { scale } }], paragraphs: [] },
});

// With a precision of -1 the height may be off by less than 5. Twelve line breaks make thirteen
// lines; 35 letters and eleven breaks come to the same 445, because the first line wraps. Small
// text doesn't lower the estimate, while one character at scale 2 raises it from 445 to 839, far
// more than a single line would add.
test.each<[name: string, pin: NuvrelNote, height: number]>([
  ["an empty note", createPin("a", ""), 425],
  ["thirteen lines", createPin("a", "x\n".repeat(12)), 445],
  ["a line that is a letter too long", createPin("a", `${"x".repeat(35)}${"\n".repeat(11)}`), 445],
  ["small text", createPin("a", "x\n".repeat(12), scaled(0.75)), 445],
  ["large text", createPin("a", "x\n".repeat(12), scaled(2)), 839],
  ["a picture", createPin("a", "\n".repeat(11), { attachments: [image(1, [1000, 500])] }), 626],
  ["a drawing below the text", createPin("a", "x", { drawings: [line(2)] }), 876],
])("the card of %s has its height before anybody measured it", (_, pin, height) => {
  expect(estimatePinCardSize(pin).height).toBeCloseTo(height, -1);
});

/**
 * A function declaration, because the table above calls it before this line is reached; a const
 * would throw there. The coordinates count in card widths, also downwards: y = 2 lies at 2 * 424 =
 * 848, which leaves 28 below it in the expected 876.
 */
function line(y: number) {
  const points = [
    { x: 0.1, y: 0.1 },
    { x: 0.2, y },
  ];
  const look = { color: "#000000", opacity: 1, width: 0.001 };
  return { id: "line", groupId: "line", kind: "shape" as const, shape: "line" as const, points, ...look };
}

test("a resized card keeps to its limits, and grows with its content but never shrinks by itself", () => {
  const pin = createPin("a", "text");
  const resolve = (width: number, height: number) =>
    resolvePinCardSize(pin, new Map([["a", { width, height, manual: true }]]));
  expect(resolve(3000, 900)).toEqual({ width: 1800, height: 900 });
  expect(resolve(1, 1).width).toBeCloseTo(42.4);
  expect(resolve(Number.NaN, 900)).toEqual({ width: 424, height: 425 });

  const manual = new Map([["a", { width: 848, height: 900, manual: true }]]);
  const grown = recordPinContentHeight(manual, [pin], "a", 1200.4);
  expect(grown.get("a")).toMatchObject({ width: 848, height: 1201, manual: true });
  expect(recordPinContentHeight(grown, [pin], "a", 100)).toBe(grown);
});

// Without the tie to its content, the 700 measured for "text" would be used for "other" as well,
// which has to fall back to the estimate of 425.
test("a measured height counts for the content that it was measured for, blank lines at its end aside", () => {
  const pin = createPin("a", "text");
  const sizes = recordPinContentHeight(new Map<string, PinCardSize>(), [pin], "a", 700);
  expect(resolvePinCardSize(pin, sizes).height).toBe(700);
  expect(resolvePinCardSize({ ...pin, text: "text\n\n" }, sizes).height).toBe(700);
  expect(resolvePinCardSize({ ...pin, text: "other" }, sizes).height).toBe(425);
});

const pins = (count: number) => Array.from({ length: count }, (_, index) => createPin(`p${index}`, ""));

// The wide card fills its row, so the second one begins a new row below it: the height of 425 and
// the gap of 54 further down.
test("cards lie in centred rows, the first one at its place however wide it is", () => {
  const [first, second] = pins(2) as [NuvrelNote, NuvrelNote];
  const sizes = new Map([[first.id, { width: 1800, height: 425, manual: true }]]);
  const positions = layoutPinsInRows([first, second], sizes, 1000, 4000);
  expect(positions.get(first.id)!.left).toBe(43);
  expect(positions.get(second.id)!.top).toBe(positions.get(first.id)!.top + 425 + 54);
});

test("pins are arranged as large as the window can show them, around the middle of the board", () => {
  const one = arrangePinsToFit(pins(1), new Map(), 1200, 770);
  expect(one.positions.get("p0")).toEqual({ left: 3788, top: 3787.5 });
  expect(one.zoom).toBe(1);
  expect(arrangePinsToFit([], new Map(), 1200, 770).zoom).toBe(1);
  const many = arrangePinsToFit(pins(11), new Map(), 1200, 770);
  expect(new Set([...many.positions.values()].map(({ top }) => top)).size).toBe(3);
  // However many pins there are, the arrangement must not get so wide that it fits the window only
  // at a zoom too small to read.
  for (const count of [8, 12, 20])
    expect(arrangePinsToFit(pins(count), new Map(), 900, 640).width * SMALLEST_READABLE_ZOOM).toBeLessThan(
      900,
    );
  const { width, height } = arrangePinsToFit(pins(160), new Map(), 1200, 770);
  expect(width / height).toBeGreaterThan(1);
});

test("a new card gets the nearest free place, and the search never takes a place twice", () => {
  const centre = { x: 4000, y: 4000 };
  const size = { width: 424, height: 425 };
  const [placed] = pins(1) as [NuvrelNote];
  expect(findFreePinSlot(centre, size, [], new Map(), new Map())).toEqual({ left: 3788, top: 3787.5 });
  const positions = new Map([[placed.id, { left: 3788, top: 3787.5 }]]);
  // The middle is taken, so the card moves by one column and one row: 3788 - (424 + 64) = 3300 and
  // 3787.5 - (425 + 54) = 3308.5.
  expect(findFreePinSlot(centre, size, [placed], positions, new Map())).toEqual({ left: 3300, top: 3308.5 });

  // The finder has to remember what it gave away, since none of its answers is put into positions
  // between the calls.
  const findSlot = createSlotFinder(centre, [placed], positions, new Map());
  // The board has room for a quarter of them.
  const found = Array.from({ length: 1000 }, () => findSlot(size));
  // Two cards of this size overlap when their left edges are less than 424 apart and their tops
  // less than 425. Each card is compared with later ones alone, which covers every pair once and
  // keeps it from being compared with itself.
  const isHidden = found.map((card, index) =>
    found.some(
      (other, place) =>
        place > index && Math.abs(card.left - other.left) < 424 && Math.abs(card.top - other.top) < 425,
    ),
  );
  expect(isHidden).not.toContain(true);
});

test("a pin without a place gets one of its own below what lies there", () => {
  const [first, second] = pins(2) as [NuvrelNote, NuvrelNote];
  const rows = resolvePinBoardPositions([first, second], new Map(), new Map(), false);
  // The first pin is stored just where the rows would put the second. The second then has to go
  // one row further down, while the stored place is handed back untouched.
  const stored = new Map([[first.id, rows.get(second.id)!]]);
  const positions = resolvePinBoardPositions([first, second], stored, new Map(), true);
  expect(positions.get(first.id)).toBe(stored.get(first.id));
  expect(positions.get(second.id)).toEqual({
    left: rows.get(second.id)!.left,
    top: rows.get(second.id)!.top + 425 + 54,
  });
});

// The smaller ratio decides: 800 / 8000 = 0.1, not 1200 / 8000 = 0.15. At that zoom the board is
// 800 wide, and the remaining 400 of the window are split into 200 on either side. The percentages
// between the three fixed points have to lead back to the same zoom.
test("the percentage is 0 for the whole board, 100 for life size and 300 at the most, and leads back", () => {
  const fit = computeBoardFitZoom(8000, 8000, 1200, 800);
  expect(fit).toBe(0.1);
  for (const [zoom, percent] of [
    [fit, 0],
    [1, 100],
    [3, 300],
  ] as const) {
    expect(zoomToPercent(zoom, fit)).toBeCloseTo(percent);
    expect(percentToZoom(percent, fit)).toBeCloseTo(zoom);
  }
  expect(computeBoardWorldGeometry(1200, 800, fit)).toEqual({
    width: 1200,
    height: 800,
    offsetX: 200,
    offsetY: 0,
  });
});

// Moving in by 400 would leave 24 / 424, below the limit of 0.1; moving out by 2000 would give
// 2424, above 1800. In the last case the width asks for 1.1 and the height for 212.5 / 425 = 0.5,
// and the height wins because it changes more.
test.each([
  ["the smallest card", -400, 0, 0.1],
  ["the widest card", 2000, 0, 1800 / 424],
  ["the side that was moved farther", 42.4, -212.5, 0.5],
])("a corner resizes as far as %s", (_name, outX, outY, factor) => {
  const start = {
    pins: [createPin("a", "")],
    sizes: [{ width: 424, height: 425 }],
    box: { left: 100, top: 100, right: 524, bottom: 525 },
  };
  expect(computeResizeFactor(start, outX, outY)).toBeCloseTo(factor);
});
