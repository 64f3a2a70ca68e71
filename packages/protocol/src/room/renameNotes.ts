import type { LiveDocument } from "../document/types.js";
import type { NuvrelNote } from "../note/types.js";
import { rememberEach } from "../values/rememberEach.js";

/** Former ids of notes, each with the present one. */
export type NoteRenames = ReadonlyMap<string, string>;

export const NO_RENAMES: NoteRenames = new Map();

/** Those of the ids for which `findId` has another one. */
export const findRenames = (ids: Iterable<string>, findId: (id: string) => string): NoteRenames =>
  new Map(Array.from(ids, (id) => [id, findId(id)] as const).filter(([id, present]) => id !== present));

/** From the ids before the first renames, and between the two, to those after the second ones. */
export const composeRenames = (first: NoteRenames, second: NoteRenames): NoteRenames =>
  second.size === 0
    ? first
    : new Map(Array.from([...first, ...second], ([from, to]) => [from, second.get(to) ?? to]));

/** What is kept by note id, under the new ones. */
export const renameKeys = <Value>(
  byId: ReadonlyMap<string, Value>,
  renames: NoteRenames,
): Map<string, Value> => new Map(Array.from(byId, ([id, value]) => [renames.get(id) ?? id, value]));

/** The document with its notes under their new ids. Where it has another note of that id already, these are two. */
export function renameNotes(document: LiveDocument, renames: NoteRenames): LiveDocument {
  if (renames.size === 0) return document;
  const { active, live, pins } = document;
  const taken = new Set([live, ...pins].map(({ id }) => id));
  const present = new Map<string, string>();
  for (const [formerId, id] of renames) {
    if (!taken.has(formerId) || taken.has(id)) continue;
    taken.add(id);
    present.set(formerId, id);
  }
  const rename = rememberEach((note: NuvrelNote): NuvrelNote => {
    const id = present.get(note.id);
    return id === undefined ? note : { ...note, id };
  });
  return { ...document, active: rename(active), live: rename(live), pins: pins.map(rename) };
}
