/*
 * Drives the drawing canvas in a real browser, since pointer events, clipboard and rendering are
 * what is tested. One server and one page serve all tests, and an empty note is shown before each.
 * Tests put drawings in through window.page, act with the pointer, synthetic events or keys, and
 * then read back the drawings and the calls that the page recorded. Drawings hold fractions of the
 * note, so helpers convert them to pixels for the comparisons.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import {
  type DrawingPath,
  hitTestDrawing,
  isValidDrawingPathForSync,
  MAX_SYNC_POINTS_PER_DRAWING,
  selectedDrawingsBounds,
} from "@vantorel/protocol";
import type { PageServer } from "@vantorel/testing";
import type { CDPSession, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from "vitest";
import { aimPointer, draw, openDrawingPage, type Place, serveRenderer } from "../../pages/browser.js";
import { drawing } from "./exampleDrawings.js";

/**
 * The bit for the Shift key among the modifiers of the browser's debugging protocol.
 */
const SHIFT = 8;
/**
 * The note's size in pixels, by which fractions are multiplied: a point at 0.25 lies 106 pixels
 * from the left.
 */
const WIDTH = 424;
const HEIGHT = 425;

let server: PageServer;
let page: Page;
let pointer: CDPSession;
beforeAll(async () => {
  server = await serveRenderer("test/pages/drawing.html");
  ({ page, pointer } = await openDrawingPage(server));
});
afterAll(() => server.close());
beforeEach(() => page.evaluate(() => window.showEmptyNote()));
afterEach(async () => {
  // Checked after each test, so a drawing that isn't valid for sync fails the very test that made
  // it.
  const drawings = await getDrawings();
  expect(drawings.filter((path) => !isValidDrawingPathForSync(path))).toEqual([]);
});

const getDrawings = (): Promise<DrawingPath[]> => page.evaluate(() => window.page.drawings);
/**
 * Takes the calls out of the page's list, so the next reading holds just what came since.
 */
const getCalls = (): Promise<string[]> => page.evaluate(() => window.page.calls.splice(0));
/**
 * The list travels as an argument because a function run in the page can't see variables of the
 * test.
 */
const setDrawings = (drawings: DrawingPath[]) =>
  page.evaluate((list) => window.page.setDrawings(() => list), drawings);
const drawAlong = (...places: Place[]) => draw(page, pointer, places);
const press = (label: string) => page.getByRole("button", { name: label, exact: true }).click();
/** The box around drawings in pixels of the note. */
function boundsOf(drawings: DrawingPath[]): number[] {
  // There must be at least one drawing, as an empty list has no box to read from.
  const { minX, minY, maxX, maxY } = selectedDrawingsBounds(drawings)!;
  return [minX * WIDTH, minY * HEIGHT, maxX * WIDTH, maxY * HEIGHT].map(Math.round);
}
/**
 * With a tolerance of 0, a near miss doesn't count, and erased parts don't count as ink either.
 */
const isInkAt = (drawings: DrawingPath[], x: number, y: number) =>
  hitTestDrawing(drawings, { x: x / WIDTH, y: y / HEIGHT }, 0) !== null;

/**
 * The sides are 40 pixels long, so a square at 100, 100 has the bounds 100, 100, 140, 140. Fields
 * given by the test come last and override the defaults.
 */
const square = (id: string, left: number, top: number, fields: object = {}) =>
  drawing(
    id,
    [
      [left, top],
      [left + 40, top],
      [left + 40, top + 40],
      [left, top + 40],
    ].map(([x, y]) => [x! / WIDTH, y! / HEIGHT]),
    { kind: "shape", shape: "rectangle", width: 0.008, ...fields },
  );

it("a pen stroke keeps every place and pressure, also those between two frames", async () => {
  // A busy page gets the events of a long time at once.
  await page.evaluate(() => {
    // Keeps the page busy for 30 ms per event, so that the browser has to merge moves that arrive
    // meanwhile.
    document.getElementById("note")!.addEventListener("pointermove", () => {
      window.page.calls.push("move");
      const end = performance.now() + 30;
      while (performance.now() < end);
    });
  });
  // From 50 to 347 pixels in steps of 3, with the pressure rising from 0.01 to 1, so that a lost
  // or swapped place shows up.
  const places = Array.from({ length: 100 }, (_, index): Place => [50 + 3 * index, 100, (index + 1) / 100]);
  const send = await aimPointer(page, pointer);
  await send("mousePressed", places[0]!);
  // Sent without waiting for one another, or the moves wouldn't pile up.
  await Promise.all(places.slice(1).map((place) => send("mouseMoved", place)));
  await send("mouseReleased", places.at(-1)!);

  const [stroke] = await getDrawings();
  expect(stroke?.groupId).toMatch(/^ink-group-/);
  expect(stroke?.points.map((point) => Math.round(point.x * WIDTH))).toEqual(places.map(([left]) => left));
  expect(stroke?.points.map(({ pressure = 0 }) => Math.round(pressure * 100))).toEqual(
    places.map((_, index) => index + 1),
  );
  // Of 99 moves, fewer than 90 came as events of their own. Without this check, the test could
  // pass although nothing had been merged.
  expect((await getCalls()).filter((call) => call === "move").length).toBeLessThan(90);
});

it("a tap of the pen leaves nothing, not even a call", async () => {
  await drawAlong([100, 100], [100, 100]);
  expect([await getDrawings(), await getCalls()]).toEqual([[], []]);
});

it("an eraser stroke hides what it went over and nothing else", async () => {
  await drawAlong([50, 100], [350, 100]);
  await press("Eraser");
  await drawAlong([200, 50], [200, 150]);
  const drawings = await getDrawings();
  // The eraser crossed the line at 200, so there the ink is gone, while 100 and 300 still have it.
  expect([100, 200, 300].map((x) => isInkAt(drawings, x, 100))).toEqual([true, false, true]);
});

it("a stroke that is all erased is gone", async () => {
  await drawAlong([100, 100], [150, 100]);
  await press("Eraser");
  // Covers the line from its start at 100 to about 120, so the drawing stays. The next pass covers
  // the rest, and the two together leave nothing of it.
  await drawAlong([90, 100], [120, 100]);
  expect(await getDrawings()).toHaveLength(1);
  await drawAlong([110, 100], [160, 100]);
  expect(await getDrawings()).toEqual([]);
});

it("the hand that holds a pen neither draws nor scrolls, whichever comes first", async () => {
  await page.evaluate(() => {
    const canvas = document.querySelector("#note > div")!;
    const { left, top } = canvas.getBoundingClientRect();
    const send = (type: string, pointerType: "pen" | "touch", x: number, y: number) =>
      canvas.dispatchEvent(
        new PointerEvent(`pointer${type}`, {
          bubbles: true,
          cancelable: true,
          pointerId: pointerType === "pen" ? 1 : 2,
          pointerType,
          pressure: 0.5,
          clientX: left + x,
          clientY: top + y,
        }),
      );
    // In the first round the hand touches before the pen, in the second after it. Events of both
    // pointers then alternate, as they do when a hand rests on the screen.
    for (const y of [100, 200]) {
      if (y === 100) {
        send("down", "touch", 300, 300);
        send("move", "touch", 310, 300);
      }
      send("down", "pen", 100, y);
      send("move", "pen", 120, y);
      if (y === 200) send("down", "touch", 300, 300);
      send("move", "touch", 300, 320);
      send("move", "pen", 150, y);
      send("up", "touch", 300, 320);
      send("up", "pen", 150, y);
    }
  });
  // The touches near 300, 300 appear neither as drawings of their own nor in the bounds of the pen
  // strokes.
  expect((await getDrawings()).map((path) => boundsOf([path]))).toEqual([
    [100, 100, 150, 100],
    [100, 200, 150, 200],
  ]);
});

it.each([
  ["line", 100, 0, 1],
  ["arrow", 0, 100, 1],
  ["rectangle", 100, 0, 0],
  ["ellipse", 100, 100, 1],
  ["triangle", 2, 2, 0],
])("a %s of %d by %d pixels leaves %d drawings, with the host too", async (shape, width, height, count) => {
  await page.evaluate((kind) => window.page.setProps({ shape: kind as "line" }), shape);
  await press("Shapes");
  // The pointer takes a detour through 150, 150. The bounds below show that its last place counts:
  // the line ends at 200, 100. A rectangle without height leaves nothing, and neither does a
  // triangle of 2 by 2 pixels.
  await drawAlong([100, 100], [150, 150], [100 + width, 100 + height]);
  const drawings = await getDrawings();
  expect(drawings.map((path) => path.shape)).toEqual(Array(count).fill(shape));
  if (count > 0) expect(boundsOf(drawings)).toEqual([100, 100, 100 + width, 100 + height]);
});

it("drawings around a lasso are selected in whole groups, and a press elsewhere lets go of them", async () => {
  await setDrawings([
    square("a", 100, 100, { groupId: "g" }),
    square("b", 300, 300, { groupId: "g" }),
    square("c", 300, 100),
  ]);
  await press("Select drawings");
  // The lasso encloses a alone; b lies far outside and comes along because it shares the group.
  await drawAlong([80, 80], [160, 80], [160, 160], [80, 160], [80, 90]);
  expect(await page.locator("[data-selected-ids]").getAttribute("data-selected-ids")).toBe("a,b");
  // A press on the right edge of c with Shift adds it to the selection instead of replacing that.
  await draw(page, pointer, [[340, 120]], SHIFT);
  expect(await page.locator("[data-selected-ids]").getAttribute("data-selected-ids")).toBe("a,b,c");
  await page.mouse.click(5, 5);
  expect(await page.locator("[data-selected-ids]").count()).toBe(0);
});

it("a selection is moved, resized from its corner and turned in its shape, and stays on the note", async () => {
  await setDrawings([square("a", 100, 100)]);
  await page.evaluate(() => window.page.setProps({ layout: { version: 1, width: 424, height: 212 } }));
  // The same pixels on a surface that is twice as wide as high.
  await setDrawings([square("a", 100, 200)]);
  // boundsOf assumes a height of 425 pixels, but the surface now has 212. The top at 200 thus
  // becomes 200 × 212 / 425, rounded to 100, and the bottom at 240 becomes 120.
  const getBounds = async () => {
    const [left, top, right, bottom] = boundsOf(await getDrawings()) as [number, number, number, number];
    return [left, Math.round((top * 212) / HEIGHT), right, Math.round((bottom * 212) / HEIGHT)];
  };
  await press("Select drawings");
  // Moves by 40 and 30 pixels, from 100, 100, 140, 120 to the bounds below.
  await drawAlong([120, 100], [160, 130]);
  expect(await getBounds()).toEqual([140, 130, 180, 150]);
  expect(await getCalls()).toEqual(["begin", "change", "change"]);
  // Pulls the bottom right corner by 40 and 20 pixels, which doubles both sides to 80 by 40.
  await drawAlong([180, 150], [220, 170]);
  expect(await getBounds()).toEqual([140, 130, 220, 170]);
  // The handle is 24 pixels above the middle of the top edge. Going from straight above the centre
  // at 180, 150 to its right is a quarter turn, so 80 by 40 pixels become 40 by 80 around the same
  // centre.
  await drawAlong([180, 106], [300, 150]);
  expect(await getBounds()).toEqual([160, 110, 200, 190]);
  // A move by 320 pixels would put the right edge at 520, beyond the note; it stops at 417.
  await drawAlong([180, 150], [500, 150]);
  expect((await getBounds())[2]).toBe(WIDTH - 7);
});

it("the copy of a selection takes its place, and the keys delete it", async () => {
  await setDrawings([square("a", 100, 100, { groupId: "g" })]);
  await press("Select drawings");
  await drawAlong([120, 100], [120, 100]);
  await press("Duplicate drawing selection");
  const [original, copy] = await getDrawings();
  // The copy is shifted by 15 pixels both ways. It needs a group of its own, or selecting one
  // would select the other too.
  expect(boundsOf([copy!])).toEqual([115, 115, 155, 155]);
  expect(copy?.groupId).not.toBe("g");
  await page.keyboard.press("Delete");
  // The copy had become the selection, so Delete removes it and leaves the original.
  expect(await getDrawings()).toEqual([original]);
});

it("a copied drawing can be pasted elsewhere, alone and on a clear ground", async () => {
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await setDrawings([square("a", 100, 100, { filled: true }), square("b", 130, 130, { color: "#FF0000" })]);
  await press("Select drawings");
  // Presses the top edge of a, left of where b begins, so just a is selected although the two
  // overlap.
  await drawAlong([110, 100], [110, 100]);
  // A Russian keyboard has another letter on that key.
  await page.evaluate(() => {
    const key = { key: "\u0441", code: "KeyC", ctrlKey: true, bubbles: true };
    document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", key));
  });
  // Copying is asynchronous; reading the clipboard before this message could find it without the
  // picture.
  await page.getByText("Copied as PNG").waitFor();
  const pixels = await page.evaluate(async () => {
    const [item] = await navigator.clipboard.read();
    const picture = await createImageBitmap(await item!.getType("image/png"));
    const context = new OffscreenCanvas(picture.width, picture.height).getContext("2d")!;
    context.drawImage(picture, 0, 0);
    const at = (place: number) => [...context.getImageData(place, place, 1, 1).data];
    // Near the corner the alpha must be 0, so the ground is clear; the two places further in lie
    // on the filled square.
    return [[picture.width, picture.height], at(4), at(60), at(90)];
  });
  expect(pixels).toEqual([
    [120, 120],
    [0, 0, 0, 0],
    [255, 229, 102, 255],
    [255, 229, 102, 255],
  ]);
});

it("a second finger takes the first one's stroke back and scrolls the content", async () => {
  const { x, y } = (await page.locator("#note").boundingBox())!;
  // Makes a function of the test callable from the page. The list is declared afterwards, which
  // works because the first call comes later.
  await page.exposeFunction("scrolled", (offset: number) => offsets.push(Math.round(offset)));
  const offsets: number[] = [];
  await page.evaluate(() =>
    window.page.setProps({
      getMaximumScrollY: () => 500,
      getContentOffsetY: () => 100,
      onScrollTo: (window as unknown as { scrolled: (offset: number) => void }).scrolled,
    }),
  );
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", ...points: [number, number][]) =>
    pointer.send("Input.dispatchTouchEvent", {
      type,
      touchPoints: points.map(([left, top], id) => ({ x: x + left, y: y + top, id })),
    });
  await touch("touchStart", [100, 200]);
  await touch("touchMove", [120, 220]);
  expect(await getDrawings()).toHaveLength(1);
  await touch("touchStart", [120, 220], [220, 220]);
  // Both fingers go up by 40 pixels, so the content offset of 100 becomes 140, well below the
  // maximum of 500.
  await touch("touchMove", [120, 180], [220, 180]);
  await touch("touchEnd");
  expect(await getDrawings()).toEqual([]);
  expect(offsets.at(-1)).toBe(140);
});

it("the next press ends a stroke whose end the window missed", async () => {
  await page.evaluate(() => {
    const canvas = document.querySelector("#note > div")!;
    const { left, top } = canvas.getBoundingClientRect();
    const send = (type: string, x: number) =>
      canvas.dispatchEvent(
        new PointerEvent(type, { bubbles: true, pointerId: 1, clientX: left + x, clientY: top + 100 }),
      );
    // Two presses with a single release at the end: the second press has to finish the first
    // stroke, and both must be kept whole.
    for (const x of [50, 200]) {
      send("pointerdown", x);
      send("pointermove", x + 50);
      send("pointermove", x + 100);
    }
    send("pointerup", 300);
  });
  expect((await getDrawings()).map((path) => boundsOf([path]))).toEqual([
    [50, 100, 150, 100],
    [200, 100, 300, 100],
  ]);
});

it("what another device draws meanwhile stays", async () => {
  const { x, y } = (await page.locator("#note").boundingBox())!;
  await page.mouse.move(x + 100, y + 100);
  await page.mouse.down();
  await page.mouse.move(x + 150, y + 100);
  const remote = square("remote", 200, 200);
  // Arrives between press and release. The stroke must be added to the current list; one
  // remembered from the press would drop this drawing.
  await page.evaluate((path) => window.page.setDrawings((drawings) => [...drawings, path]), remote);
  await page.mouse.move(x + 200, y + 100);
  await page.mouse.up();
  const drawings = await getDrawings();
  expect(drawings).toHaveLength(2);
  expect(drawings).toContainEqual(remote);
  expect(await page.locator("[data-drawing-id]").count()).toBe(2);
});

it("a press on a drawing reaches through the text, unless the host refuses it or a panel covers it", async () => {
  await setDrawings([square("a", 100, 100), square("b", 200, 100)]);
  await page.evaluate(() =>
    window.page.setProps({
      active: false,
      passiveSelectable: true,
      // Refuses b, so the press on it has no effect. The press on empty ground and the one under
      // the panel mustn't select either, which the empty list of calls proves for all three.
      onPassiveSelectionAttempt: (id) => id !== "b",
      onSelectionChange: (hasSelection) => {
        window.page.calls.push(`selection ${hasSelection}`);
        window.page.setProps({ active: hasSelection, tool: "select" });
      },
    }),
  );
  await drawAlong([220, 100], [220, 100]);
  await drawAlong([300, 300], [300, 300]);
  const panel = await page.evaluateHandle(() => {
    const element = document.createElement("div");
    element.style.cssText = "position: fixed; inset: 0; z-index: 99";
    return document.body.appendChild(element);
  });
  await drawAlong([120, 100], [120, 100]);
  await panel.evaluate((element) => element.remove());
  expect(await getCalls()).toEqual([]);
  // The same press as before, now without the panel, so it was the panel that kept it from a.
  await drawAlong([120, 100], [120, 100]);
  expect(await getCalls()).toEqual(["selection true"]);
  expect(await page.locator("[data-selected-ids]").getAttribute("data-selected-ids")).toBe("a");
});

it("a stroke ends where the note is full, and says so", async () => {
  await page.evaluate((limit) => {
    // Five drawings have the highest number of points, but the first lacks 4. That leaves room for
    // 4 more, so a stroke through 8 places is cut off at half.
    const points = Array(limit).fill({ x: 0.5, y: 0.5 });
    const line = { kind: "shape", shape: "line", color: "#FFFFFF", opacity: 1, width: 0.01 } as const;
    window.page.setDrawings(() =>
      Array.from({ length: 5 }, (_, index) => ({
        ...line,
        id: `d${index}`,
        points: index === 0 ? points.slice(4) : points,
      })),
    );
  }, MAX_SYNC_POINTS_PER_DRAWING);
  await drawAlong(...Array.from({ length: 8 }, (_, index): Place => [50 + 20 * index, 100]));
  const [kind, length] = await page.evaluate(() => {
    const stroke = window.page.drawings.at(-1)!;
    return [stroke.kind, stroke.points.length];
  });
  expect([kind, length]).toEqual(["pen", 4]);
  expect(await page.getByRole("status").textContent()).toBe("Drawing limit reached.");
  await press("Clear all drawings");
});

it("a drawing looks as it did when its picture was taken", async () => {
  const wave = Array.from({ length: 60 }, (_, index): [number, number] => [
    0.1 + index / 80,
    0.2 + Math.sin(index / 6) / 12,
  ]);
  const pressed = drawing("pressure", wave, { color: "#5BC8FF" });
  // The same wave moved down by 0.2 with the pressure rising from 0 to 59/60, to show the varying
  // width beside the stroke without pressure.
  pressed.points = pressed.points.map((point, index) => ({
    ...point,
    y: point.y + 0.2,
    pressure: index / 60,
  }));
  const erasures = [{ id: "e", radius: 0.03, points: [0.1, 0.3].map((y) => ({ x: 0.3, y })) }];
  const loop = Array.from({ length: 40 }, (_, index): [number, number] => [
    0.3 + Math.cos(index / 5) / 8,
    0.7 + Math.sin(index / 5) / 10,
  ]);
  await setDrawings([
    drawing("simulated", wave, { erasures }),
    pressed,
    drawing("loop", loop, { kind: "highlighter", width: 0.06, opacity: 0.4 }),
    square("filled", 260, 260, { filled: true, opacity: 0.5, color: "#FF5370" }),
    drawing(
      "arrow",
      [
        [0.6, 0.9],
        [0.9, 0.75],
      ],
      { kind: "shape", shape: "arrow", width: 0.008 },
    ),
  ]);
  const file = join(import.meta.dirname, "reference.png");
  const shot = await page.locator("#note").screenshot();
  // With UPDATE_PICTURES set, the new picture replaces the stored one before the comparison, which
  // then compares it with itself.
  if (process.env.UPDATE_PICTURES) await writeFile(file, shot);
  const differing = await page.evaluate(
    async (pictures) => {
      // Decoded in the page, which has a canvas for it; the pictures go there as base64 because
      // arguments must be serializable.
      const [before, after] = await Promise.all(
        pictures.map(async (base64) => {
          const picture = await createImageBitmap(
            await (await fetch(`data:image/png;base64,${base64}`)).blob(),
          );
          const context = new OffscreenCanvas(picture.width, picture.height).getContext("2d")!;
          context.drawImage(picture, 0, 0);
          return context.getImageData(0, 0, picture.width, picture.height).data;
        }),
      );
      // Counts single colour values, four to a pixel, that differ by more than 40 of 255. In a
      // picture of 424 by 425 pixels, up to 720 of the 720,800 values may do so.
      return after!.filter((value, index) => Math.abs(value - before![index]!) > 40).length / after!.length;
    },
    [(await readFile(file)).toString("base64"), shot.toString("base64")],
  );
  // Browsers of other versions smooth edges a little differently.
  expect(differing).toBeLessThan(0.001);
});
