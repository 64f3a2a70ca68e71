/*
 * Supplies the documents and history entries that the neighbouring tests start from: fixed ones
 * with single fields replaced, and random valid ones for property tests.
 */
import fc from "fast-check";
import type { AutoDeletedNote, LiveDocument, NuvrelNote } from "../../src/index.js";
import { anyNote, note } from "../note/samples.js";

/** A document whose active note is its live note unless the fields say otherwise. */
export function liveDocument(fields: Partial<LiveDocument> = {}): LiveDocument {
  // The live note is settled first, so that a live note passed in becomes the active one too, as
  // the same object. The fields are spread last, so an explicit active note overrides this, and so
  // does a field given as undefined.
  const live = fields.live ?? note({ id: "live" });
  return {
    active: live,
    live,
    pins: [],
    defaultColor: "default",
    autoClearSeconds: 0,
    autoClearDeadline: null,
    version: 0,
    ...fields,
  };
}

/**
 * Thirty seconds and the reason "timer" belong together. A test that changes one of them has to
 * keep the pair valid.
 */
export const historyEntry = (
  id: string,
  deletedAt: number,
  content: NuvrelNote = note(),
): AutoDeletedNote => ({
  id,
  note: content,
  deletedAt,
  autoClearSeconds: 30,
  deletionReason: "timer",
});

/** Any valid document. */
export const anyDocument: fc.Arbitrary<LiveDocument> = fc
  .record({
    notes: fc.uniqueArray(anyNote, { selector: (pin) => pin.id, minLength: 1, maxLength: 5 }),
    open: fc.nat(),
    timer: fc.constantFrom(
      { autoClearSeconds: 0, autoClearDeadline: null } as const,
      {
        autoClearSeconds: 30,
        autoClearDeadline: 1e12,
      } as const,
    ),
    version: fc.nat(),
  })
  .map(({ notes, open, timer, version }) => ({
    active: notes[open % notes.length]!,
    live: notes[0]!,
    pins: notes.slice(1),
    defaultColor: "blue",
    ...timer,
    version,
  }));
