import {
  joinDrawings,
  joinNoteTexts,
  type LiveDocument,
  type NoteJoins,
  reconcileStaleDocument,
} from "@vantorel/protocol";

/**
 * Both windows pass on what they have from the relay or from each other, so the same words may come on two ways.
 * They count once.
 */
const joins: NoteJoins = {
  joinDrawings,
  joinTexts: (notes) => joinNoteTexts(notes, { mayRepeat: true })?.bundle ?? null,
};

/** Gets what lost against another version and has no place on a full board. */
export type KeepElsewhere = NonNullable<NoteJoins["keepElsewhere"]>;

/**
 * One document with all that two of them made of the one they started from, joined as the relay does it. `base` must
 * be older than both: what it has and a side lacks counts as deleted by that side.
 */
export function joinDocuments(
  base: LiveDocument,
  current: LiveDocument,
  incoming: LiveDocument,
  keepElsewhere?: KeepElsewhere,
): LiveDocument {
  const joined = reconcileStaleDocument(current, incoming, base, {
    ...joins,
    ...(keepElsewhere && { keepElsewhere }),
  });
  return { ...joined, version: Math.max(current.version, incoming.version) };
}
