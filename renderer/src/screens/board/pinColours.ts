import type { NoteColor } from "@vantorel/protocol";

/** The colours of pins as the user reads them, in the order in which they are offered. */
export const PIN_COLOUR_NAMES: readonly (readonly [color: NoteColor, name: string])[] = [
  ["default", "Dark purple"],
  ["yellow", "Yellow"],
  ["green", "Green"],
  ["blue", "Blue"],
  ["purple", "Purple"],
  ["pink", "Pink"],
  ["orange", "Orange"],
];
