import { NOTE_COLORS, type NoteColor } from "@vantorel/protocol";
import type { CSSProperties } from "react";

/** The text palette. */
export const TEXT_COLOR_PRESETS = [
  { label: "White", value: "#FFFFFF" },
  { label: "Ink", value: "#09090B" },
  { label: "Yellow", value: "#FFE566" },
  { label: "Blue", value: "#5BC8FF" },
  { label: "Green", value: "#7BE66C" },
  { label: "Pink", value: "#FF5370" },
] as const;

/** Below it, a text is hard to find on its paper. Readable is what has 3. */
const LEAST_CONTRAST = 2;

const propertyOf = (color: string): string => `--text-${color.slice(1).toUpperCase()}`;

/** A text's colour as its paper shows it. Only the paper knows which ones would vanish on it. */
export const shownTextColor = (color: string): string =>
  /^#[0-9a-f]{6}$/i.test(color) ? `var(${propertyOf(color)}, ${color})` : color;

/** Whether an element's text has that colour of the palette without any mark. */
export const isInkOf = (element: Element, color: string): boolean =>
  getComputedStyle(element).color === `rgb(${channelsOf(color).join(", ")})`;

/** For a paper: the colours that would vanish on it, each half way to the paper's own ink. */
export const textColorsOn = (paper: NoteColor, ink: string): CSSProperties =>
  Object.fromEntries(
    TEXT_COLOR_PRESETS.filter(({ value }) => contrast(value, NOTE_COLORS[paper]) < LEAST_CONTRAST).map(
      ({ value }) => [propertyOf(value), `color-mix(in srgb, ${value}, ${ink})`],
    ),
  );

/** As WCAG 2 defines it, from 1 to 21. */
function contrast(one: string, other: string): number {
  const [darker, lighter] = [luminance(one), luminance(other)].sort((left, right) => left - right);
  return (lighter! + 0.05) / (darker! + 0.05);
}

const channelsOf = (color: string): number[] =>
  [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16));

function luminance(color: string): number {
  const [red, green, blue] = channelsOf(color).map((channel) => {
    const value = channel / 255;
    return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!;
}
