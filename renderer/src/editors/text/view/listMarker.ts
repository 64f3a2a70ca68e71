import type { RichTextMarks } from "@vantorel/protocol";
import { shownTextColor } from "../textColors.js";
import type { DescribedLine } from "./textLines.js";

export const MARKER_ATTRIBUTE = "data-marker";

/** The list marker that a line's block shows in front of its text, where neither caret nor pointer get. */
export const markerOfBlock = (block: Node): string =>
  block instanceof Element ? (block.getAttribute(MARKER_ATTRIBUTE) ?? "") : "";

/** In ems: a line that goes on below its marker begins under the text. */
const TRACKING = 0.1;
const BULLET_WIDTH = 0.525 + 2 * TRACKING;
const STOP_WIDTH = 0.423 + 2 * TRACKING;
/** From 0 to 9. The font has none of equal width, but the texts of a list begin below each other. */
const DIGIT_WIDTHS = [0.688, 0.465, 0.599, 0.641, 0.649, 0.654, 0.661, 0.599, 0.668, 0.658];
const WIDEST_DIGIT = Math.max(...DIGIT_WIDTHS);
/** Digits in front of the last one that have room in the margin: so the texts of items 9 and 10 begin below each other, too. */
const MAX_OUTSIDE = 2;

/** The room that a marker takes up, how much of it lies in the margin, and how much its characters leave free. */
function measureMarker(marker: string): { width: number; outside: number; rest: number } {
  if (marker.startsWith("•")) return { width: BULLET_WIDTH, outside: 0, rest: 0 };
  const digits = Array.from(marker.slice(0, -2), Number);
  const outside = Math.min(MAX_OUTSIDE, digits.length - 1);
  return {
    width: STOP_WIDTH + (digits.length - outside) * (WIDEST_DIGIT + TRACKING),
    outside: outside * (WIDEST_DIGIT + TRACKING),
    rest: digits.reduce((rest, digit) => rest + WIDEST_DIGIT - DIGIT_WIDTHS[digit]!, 0),
  };
}

/** What the stylesheet draws a line's marker with, as custom properties. */
export function markerStyle({ marker, markerMarks }: DescribedLine): Record<string, string> {
  if (marker === "") return {};
  const { color, bold, italic, scale }: RichTextMarks = markerMarks;
  const { width, outside, rest } = measureMarker(marker);
  return {
    "--marker-width": `${width.toFixed(3)}em`,
    ...(outside && { "--marker-outside": `${outside.toFixed(3)}em` }),
    ...(rest && { "--marker-rest": `${rest.toFixed(3)}em` }),
    ...(color && { "--marker-color": shownTextColor(color) }),
    ...(bold && { "--marker-weight": "700" }),
    ...(italic && { "--marker-style": "italic" }),
    ...(scale && { "--marker-scale": String(scale) }),
  };
}
