import type { CausalRegister, GroupDocumentReplicaState, ReplicatedNote } from "../records.js";
import { isPinned } from "./notes.js";
import { entryOf, hasSameKeys, hasSeen, winner } from "./registers.js";

/** What writing in notes changes in a document, and what in a note. */
const WRITTEN: ReadonlySet<string> = new Set(["clock", "notes", "documentVersion"]);
const WRITTEN_IN_NOTE: ReadonlySet<string> = new Set(["content", "metadata", "drawings", "updatedAt"]);

const isSameBut = <Value extends object>(left: Value, right: Value, changing: ReadonlySet<string>): boolean =>
  hasSameKeys(left, right) &&
  (Object.keys(left) as (keyof Value & string)[]).every(
    (key) => changing.has(key) || left[key] === right[key],
  );

/**
 * Whether a state is another one in whose notes somebody has written on, who knew all of it: as after most letters. Both
 * must be valid. To join them would give the later one, but takes a fifth of the time in which a letter is read.
 */
export function isWrittenOn(later: GroupDocumentReplicaState, earlier: GroupDocumentReplicaState): boolean {
  const isNewer = <Value>(register: CausalRegister<Value>, known: CausalRegister<Value> = []) =>
    register === known ||
    register.every((version) => known.includes(version) || !hasSeen(earlier.clock, version));
  const isNoteWrittenOn = (id: string, note: ReplicatedNote, known: ReplicatedNote) =>
    isSameBut(note, known, WRITTEN_IN_NOTE) &&
    // What is written elsewhere would be lost from sight.
    (isPinned(note) || winner(later.liveId) === id) &&
    note.updatedAt >= known.updatedAt &&
    // Texts written at the same time are still to be joined.
    note.content.length === 1 &&
    isNewer(note.content, known.content) &&
    isNewer(note.metadata, known.metadata) &&
    (note.drawings === known.drawings ||
      Object.entries(note.drawings).every(([id, drawing]) => isNewer(drawing, entryOf(known.drawings, id))));
  return (
    isSameBut(later, earlier, WRITTEN) &&
    later.documentVersion >= earlier.documentVersion &&
    hasSameKeys(later.clock, earlier.clock) &&
    Object.keys(later.clock).every((actor) => later.clock[actor]! >= earlier.clock[actor]!) &&
    hasSameKeys(later.notes, earlier.notes) &&
    Object.keys(later.notes).every((id) => {
      const [note, known] = [later.notes[id]!, earlier.notes[id]!];
      return note === known || isNoteWrittenOn(id, note, known);
    })
  );
}
