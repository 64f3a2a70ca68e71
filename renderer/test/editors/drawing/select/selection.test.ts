/*
 * Checks the geometry and the grouping behind a selection: which drawings belong together, which
 * handle a press finds, and where the rotate handle and the menu go. Bounds and presses are
 * fractions of a surface of 400 by 200 pixels, while the menu is placed in pixels of the viewport.
 */
import { expect, it } from "vitest";
import { toggleGroup, widenToGroups } from "../../../../src/editors/drawing/select/groups.js";
import {
  hitTestSelectionHandle,
  rotateHandlePlacement,
} from "../../../../src/editors/drawing/select/handles.js";
import {
  clampMenuIntoViewport,
  placeSelectionMenu,
} from "../../../../src/editors/drawing/select/placeSelectionMenu.js";
import { drawing } from "../exampleDrawings.js";

const size = { width: 400, height: 200 };
/**
 * In pixels the box runs from 100 to 300 across and from 50 to 150 down.
 */
const bounds = { minX: 0.25, minY: 0.25, maxX: 0.75, maxY: 0.75 };

it("strokes of one word are selected and left out together", () => {
  const drawings = ["a", "b", "c", "d"].map((id) =>
    drawing(id, [[0, 0]], id === "b" ? {} : { groupId: id === "d" ? "other" : "word" }),
  );
  // The given ids keep their order and the rest of their groups follow. Here a comes in through c,
  // while b has no group and brings nobody along.
  expect(widenToGroups(drawings, ["c", "b"])).toEqual(["c", "b", "a"]);
  // A group that is only partly selected is completed without repeating a. Only a group that is
  // selected as a whole is taken out.
  expect(toggleGroup(["b", "a"], ["a", "c"])).toEqual(["b", "a", "c"]);
  expect(toggleGroup(["b", "a", "c"], ["a", "c"])).toEqual(["b"]);
});

// A corner reaches 18 pixels along each axis, so a press 18 off in both still finds it and one 19
// off in a single axis doesn't.
it.each([
  ["a corner", 100 - 18, 50 + 18, "above", "top-left"],
  ["beside a corner", 100 - 19, 50, "above", null],
  ["above the box", 200, 26, "above", "rotate"],
  ["above the box when the handle is below", 200, 26, "below", null],
  ["below the box", 212, 186, "below", "rotate"],
  ["inside the box", 200, 68, "inside", "rotate"],
] as const)("a press on %s at %d, %d with the handle %s finds %s", (_, x, y, placement, handle) => {
  const point = { x: x / size.width, y: y / size.height };
  expect(hitTestSelectionHandle(point, bounds, size, placement)).toBe(handle);
});

it("the middle of the smallest selection moves it, and its corners still resize it", () => {
  // This is 4 by 4 pixels from 200, 100, so the reach of every corner covers all of it. Presses up
  // to 3 pixels outside must still find no handle, and those 8 pixels outside find the nearest
  // corner.
  const dot = { minX: 0.5, minY: 0.5, maxX: 0.51, maxY: 0.52 };
  const hit = (x: number, y: number) =>
    hitTestSelectionHandle({ x: x / size.width, y: y / size.height }, dot, size, "above");
  expect([hit(202, 102), hit(205, 99), hit(192, 92), hit(212, 112)]).toEqual([
    null,
    null,
    "top-left",
    "bottom-right",
  ]);
});

// The handle needs 31 pixels of room. A top at 30 is too little, a bottom at 169 leaves 31 of the
// 200 below, and one at 170 leaves 30.
it.each([
  [31, 100, "above"],
  [30, 169, "below"],
  [30, 170, "inside"],
])("the rotate handle of a box from %d to %d px stands %s", (top, bottom, placement) => {
  const box = { ...bounds, minY: top / 200, maxY: bottom / 200 };
  expect(rotateHandlePlacement(box, size, 200)).toBe(placement);
});

// The menu is centred on the selection, 200 - 282 / 2 = 59, with a gap of 16: below at 50 + 50 +
// 16 = 116, or above at 300 - 16 - 42 = 242. It keeps 8 pixels from the edges, so a viewport of
// 300 moves it to 300 - 8 - 282 = 10.
it.each([
  ["below", 50, {}, { left: 59, top: 116 }],
  ["below the rotate handle", 50, { belowClearance: 31 }, { left: 59, top: 147 }],
  ["above near the bottom", 300, {}, { left: 59, top: 242 }],
  ["at the top edge without any room", 20, { viewportHeight: 60 }, { left: 59, top: 8 }],
  ["within the scrolled part", 50, { viewportTop: 200 }, { left: 59, top: 208 }],
  ["inside the side edges", 50, { viewportWidth: 300 }, { left: 10, top: 116 }],
])("the menu of a selection stands %s", (_, top, place, expected) => {
  const selection = { left: 100, top, width: 200, height: 50 };
  const menu = { menuWidth: 282, menuHeight: 42, viewportWidth: 400, viewportHeight: 400 };
  expect(placeSelectionMenu({ selection, ...menu, ...place })).toEqual({ width: 282, ...expected });
});

// The menu must end 8 pixels before the far edges, so 390 moves to 400 - 8 - 100 = 292, a shift of
// -98. At the top it may not go above 40. If it is too wide to fit, its left edge wins and goes to
// 8.
it.each([
  [
    { left: 390, top: 395 },
    { x: -98, y: -53 },
  ],
  [
    { left: -5, top: 2 },
    { x: 13, y: 38 },
  ],
  [
    { left: 20, top: 60 },
    { x: 0, y: 0 },
  ],
  [
    { left: 20, top: 60, width: 900 },
    { x: -12, y: 0 },
  ],
])("a menu at %j is shifted by %j", (rectangle, shift) => {
  expect(clampMenuIntoViewport({ width: 100, height: 50, ...rectangle }, 400, 400, 40)).toEqual(shift);
});
