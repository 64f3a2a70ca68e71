/*
 * Checks the SVG markup of drawings as static text, without a browser. Single drawings go through
 * `render`, which puts them on a surface of 200 by 100 pixels, and whole sheets go through
 * InkLayer. The rows name parts that the markup must hold and parts that it must not.
 */
import type { DrawingPath } from "@vantorel/protocol";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, it } from "vitest";
import { InkLayer } from "../../../src/editors/drawing/InkLayer.js";
import { DrawingElement } from "../../../src/editors/drawing/render/DrawingElement.js";
import { smoothDrawingPath } from "../../../src/editors/drawing/render/drawingPaths.js";
import { drawing } from "./exampleDrawings.js";

const size = { width: 200, height: 100 };
const render = (...drawings: DrawingPath[]) =>
  renderToStaticMarkup(
    <svg aria-hidden="true">
      {drawings.map((path, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the same drawing may be shown twice
        <DrawingElement key={index} drawing={path} size={size} surfaceHeight={300} />
      ))}
    </svg>,
  );
/**
 * In pixels this runs from 20, 50 to 120, 50, which is where the coordinates in the expected
 * markup come from.
 */
const line: [number, number][] = [
  [0.1, 0.5],
  [0.6, 0.5],
];
const shape = (kind: string, fields = {}) => drawing("s", line, { kind: "shape", shape: kind, ...fields });
/**
 * The single point becomes a disc with a radius of 0.1 × 100 = 10 pixels. The sweep becomes a line
 * with a width of twice its radius, 2 × 0.05 × 100 = 10.
 */
const erasures = [
  { id: "tap", radius: 0.1, points: [{ x: 0.5, y: 0.5 }] },
  { id: "sweep", radius: 0.05, points: line.map(([x, y]) => ({ x, y })) },
];

// Inner points only pull the curve, which passes through the middles: from 0, 0 it bends at 4, 0
// and lands at 4, 2, halfway to 4, 4. The last point is reached by a straight line. A single point
// gets a tiny line, so that its path has a length.
it.each([
  [[], ""],
  [[[1, 2]], "M 1 2 L 1.0001 2.0001"],
  [
    [
      [0, 0],
      [4, 0],
    ],
    "M 0 0 L 4 0",
  ],
  [
    [
      [0, 0],
      [4, 0],
      [4, 4],
      [8, 8],
    ],
    "M 0 0 Q 4 0 4 2 Q 4 4 6 6 L 8 8",
  ],
])("a curve leads through the middles between the points %j", (places, path) => {
  const points = places.map(([x, y]) => ({ x: x!, y: y! }));
  expect(smoothDrawingPath(points, false)).toBe(path);
});

// The first rows are colours that would make the browser follow a reference, one of them with a
// letter written as a CSS escape. They must turn white, and nothing of the reference may reach the
// markup.
it.each<[string, DrawingPath, (string | RegExp)[], string[]]>([
  ...["url(http://127.0.0.1:1/a#b)", "u\\72l(//127.0.0.1/a)", "red url(#a)"].map(
    (color): [string, DrawingPath, string[], string[]] => [
      `${color} is no colour`,
      drawing("p", line, { color }),
      ['fill="#FFFFFF"'],
      ["127.0.0.1", "url"],
    ],
  ),
  ["others have colours of any kind", drawing("p", line, { color: "hsl(90deg 50% 50%)" }), ["hsl(90deg"], []],
  ["a pen stroke is one filled outline", drawing("p", line), [/<path d="M [^"]+Z" fill="#FFE566"/], ["mask"]],
  [
    "a highlighter stroke is darker where it lies on itself",
    drawing("h", line, { kind: "highlighter", opacity: 0.4 }),
    [
      /<mask id="drawing-overlap-h-/,
      'fill="black" fill-rule="evenodd"',
      'x="18" y="48" width="104" height="4"',
    ],
    ["drawing-erase"],
  ],
  [
    "an arrow has its opacity as a whole and a head of at least 12 pixels",
    shape("arrow", { opacity: 0.5 }),
    ['<g opacity="0.5"', 'x2="109.7', 'stroke-width="2"'],
    ["stroke-opacity"],
  ],
  ["a line is never filled", shape("line", { filled: true }), ['d="M 20 50 L 120 50"', 'fill="none"'], ["Z"]],
  ["a filled shape is closed", shape("rectangle", { filled: true }), [" Z", 'fill="#FFE566"'], []],
  [
    "an eraser hides a disc where it was tapped and a band where it went",
    drawing("e", line, { erasures }),
    ['<circle cx="100" cy="50" r="10" fill="black"', 'stroke="black" stroke-width="10"', /<g mask="url\(#/],
    [],
  ],
  [
    "a stroke without an outline leaves nothing to erase",
    drawing("n", [], { erasures }),
    [/^<svg[^>]*><\/svg>$/],
    [],
  ],
])("%s", (_, path, shown, hidden) => {
  const markup = render(path);
  // A string is looked for as it stands, so its brackets and quotes need no escaping. The regular
  // expressions serve where part of the markup may vary.
  for (const part of shown) expect(markup).toMatch(part);
  for (const part of hidden) expect(markup).not.toContain(part);
});

it("a drawing that is shown twice has masks of its own in each place", () => {
  // Both places get the same object, so its id can't tell the masks apart and something from the
  // place itself must. The space and the slash of the id are dropped from the name.
  const names = [...render(...Array(2).fill(drawing("a b/c", line, { erasures }))).matchAll(/id="([^"]+)"/g)];
  expect(new Set(names.map(([, name]) => name)).size).toBe(2);
  for (const [, name] of names) expect(name).toMatch(/^drawing-erase-abc-[\w-]+$/);
});

// Masks are limited by their total area: 625 of 800 by 800 pixels make 400 million pixels, while
// 60 of 2500 by 2500 make 375 million and are all kept.
it.each([
  [
    "a sheet hides what was erased up to what a browser can paint, and shows all its drawings",
    2048,
    800,
    625,
  ],
  ["what was erased of a large sketch stays hidden in a maximised window", 60, 2500, 60],
])("%s", (_, count, side, masks) => {
  // The width of 9 is many times the sheet, so each drawing covers all of it and its mask can't be
  // small.
  const all = Array.from({ length: count }, (_, at) => drawing(`d${at}`, line, { width: 9, erasures }));
  const sheet = { width: side, height: side };
  const markup = renderToStaticMarkup(<InkLayer drawings={all} size={sheet} height={side} />);
  expect(markup.match(/<mask/g)).toHaveLength(masks);
  // Drawings beyond the limit lose their mask but are still painted.
  expect(markup.match(/<path d="[^"]+" fill="#FFE566"/g)).toHaveLength(count);
});
