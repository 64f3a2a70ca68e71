import type { RichTextMarks } from "@vantorel/protocol";
import type { DescribedLine } from "./textLines.js";

export const MARKER_ATTRIBUTE = "data-marker";

/** The list marker that a line's block shows in front of its text, where neither caret nor pointer get. */
export const markerOfBlock = (block: Node): string =>
  block instanceof Element ? (block.getAttribute(MARKER_ATTRIBUTE) ?? "") : "";

/** In ems, tracking included: a line that goes on below its marker begins under the text. */
const BULLET_WIDTH = 0.75;
const DIGIT_WIDTH = 0.68;
const STOP_WIDTH = 0.7;

const widthOf = (marker: string): number =>
  marker.startsWith("•") ? BULLET_WIDTH : STOP_WIDTH + DIGIT_WIDTH * (marker.length - 2);

/** What the stylesheet draws a line's marker with, as custom properties. */
export function markerStyle({ marker, markerMarks }: DescribedLine): Record<string, string> {
  if (marker === "") return {};
  const { color, bold, italic, scale }: RichTextMarks = markerMarks;
  return {
    "--marker-width": `${widthOf(marker).toFixed(2)}em`,
    ...(color && { "--marker-color": color }),
    ...(bold && { "--marker-weight": "700" }),
    ...(italic && { "--marker-style": "italic" }),
    ...(scale && { "--marker-scale": String(scale) }),
  };
}
