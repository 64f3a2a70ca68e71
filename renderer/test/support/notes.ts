/*
 * Builds small notes, documents and strokes for tests, each with defaults that the given changes
 * override as whole fields.
 */
import {
  type DrawingPath,
  EMPTY_DOCUMENT,
  EMPTY_NOTE,
  type LiveDocument,
  type NuvrelNote,
} from "@vantorel/protocol";

export const note = (id: string, text = "", changes: Partial<NuvrelNote> = {}): NuvrelNote => ({
  ...EMPTY_NOTE(1),
  id,
  text,
  ...changes,
});

/** A document whose live note is open. */
export function documentOf(live: NuvrelNote, pins: NuvrelNote[] = [], changes: Partial<LiveDocument> = {}) {
  // The live and the active note are the same object unless the changes say otherwise.
  return { ...EMPTY_DOCUMENT(1), live, active: live, pins, ...changes };
}

/**
 * Points lie on a horizontal line, so the x values alone describe a stroke.
 */
export const stroke = (id: string, xs: number[], changes: object = {}) =>
  ({
    id,
    kind: "pen",
    color: "#ffffff",
    opacity: 1,
    width: 0.01,
    points: xs.map((x) => ({ x, y: 0 })),
    ...changes,
  }) as DrawingPath;
