import { isFiniteNonNegative, isRecord } from "../values/primitives.js";
import { MAX_SYNC_LAYOUT_DIMENSION } from "./limits.js";
import type { NoteColor, NoteLayout } from "./types.js";

/** Colours of cards, in the order in which they are offered. */
export const NOTE_COLORS: Readonly<Record<NoteColor, string>> = Object.freeze({
  default: "#2C2A35",
  yellow: "#FFE566",
  green: "#7BE66C",
  blue: "#5BC8FF",
  purple: "#D070FF",
  pink: "#FF5370",
  orange: "#FF7043",
});

/** The same colours as the palettes show them. */
export const NOTE_SWATCH_COLORS: Readonly<Record<NoteColor, string>> = Object.freeze({
  ...NOTE_COLORS,
  default: "#222027",
});

/** The reference size of notes that carry none. */
export const LEGACY_NOTE_LAYOUT: Readonly<NoteLayout> = Object.freeze({
  version: 1,
  width: 380,
  height: 371,
});

/** A card's text at scale 1, in pixels. The strip `protectedBottom` stays free of text. */
export const NOTE_TEXT_METRICS = Object.freeze({
  fontSize: 16,
  lineHeight: 24,
  letterSpacing: 1.6,
  padding: 20,
  protectedBottom: 50,
});

export const isNoteColor = (value: unknown): value is NoteColor =>
  typeof value === "string" && Object.hasOwn(NOTE_COLORS, value);

const isLayoutDimension = (value: unknown): boolean =>
  isFiniteNonNegative(value, MAX_SYNC_LAYOUT_DIMENSION) && value > 0;

export const isValidNoteLayoutForSync = (value: unknown): value is NoteLayout =>
  isRecord(value) && value.version === 1 && isLayoutDimension(value.width) && isLayoutDimension(value.height);
