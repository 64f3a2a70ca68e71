import { NOTE_COLORS, NOTE_TEXT_METRICS, type NuvrelNote, noteDisplayScale } from "@vantorel/protocol";
import type { CSSProperties } from "react";
import { textColorsOn } from "./textColors.js";

/**
 * The typography of a note's text on a surface of that width, for editor and preview alike. `roomBelow`, in pixels at
 * the normal size, stays free of text for tools: what is scrolled there fades out above it.
 */
export function noteTypography(width: number, roomBelow = 0): CSSProperties {
  const scale = noteDisplayScale(width);
  const { fontSize, lineHeight, letterSpacing, padding } = NOTE_TEXT_METRICS;
  const side = `${padding * scale}px`;
  const room = `${roomBelow * scale}px`;
  const fade = `linear-gradient(to top, transparent ${room}, #000 calc(${room} + ${side}))`;
  return {
    "--note-scale": scale,
    fontSize: fontSize * scale,
    lineHeight: `${lineHeight * scale}px`,
    letterSpacing: letterSpacing * scale,
    padding: `${side} ${side} calc(${side} + ${room})`,
    ...(roomBelow > 0 && { maskImage: fade }),
  } as CSSProperties;
}

/** A quarter of the ink, so that a selection shows on paper of every colour. */
const LIGHT_INK = { color: "#FFFFFF", "--selection": "rgba(255, 255, 255, 0.26)" };
const DARK_INK = { color: "#09090B", "--selection": "rgba(9, 9, 11, 0.2)" };

/** The text colours that are easy to read on a note's paper. */
export function noteInk(color: NuvrelNote["color"]): CSSProperties {
  const key = color ?? "default";
  const ink = key === "default" ? LIGHT_INK : DARK_INK;
  return { ...ink, ...textColorsOn(key, ink.color) };
}

/** The paper of a note with its ink. Both stay where the system chooses the colours: white ink needs its dark paper. */
export function notePaper(color: NuvrelNote["color"]): CSSProperties {
  const background = NOTE_COLORS[color ?? "default"];
  return { background, ...noteInk(color), forcedColorAdjust: "none", anchorScope: "--note-text" };
}
