import { NOTE_COLORS, NOTE_TEXT_METRICS, type NuvrelNote, noteDisplayScale } from "@vantorel/protocol";
import type { CSSProperties } from "react";

/**
 * The typography of a note's text on a surface of that width, for editor and preview alike. `roomBelow`, in pixels at
 * the normal size, stays free of text for tools.
 */
export function noteTypography(width: number, roomBelow = 0): CSSProperties {
  const scale = noteDisplayScale(width);
  const { fontSize, lineHeight, letterSpacing, padding } = NOTE_TEXT_METRICS;
  const side = `${padding * scale}px`;
  return {
    "--note-scale": scale,
    fontSize: fontSize * scale,
    lineHeight: `${lineHeight * scale}px`,
    letterSpacing: letterSpacing * scale,
    padding: `${side} ${side} ${(padding + roomBelow) * scale}px`,
  } as CSSProperties;
}

/** The paper of a note with the text colour that is easy to read on it. */
export function notePaper(color: NuvrelNote["color"]): CSSProperties {
  const key = color ?? "default";
  return { background: NOTE_COLORS[key], color: key === "default" ? "#FFFFFF" : "#09090B" };
}
