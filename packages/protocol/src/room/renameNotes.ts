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
    : new Map([...Array.from(first, ([from, to]) => [from, second.get(to) ?? to] as const), ...second]);

/** What is kept by note id, under the new ones. */
export const renameKeys = <Value>(
  byId: ReadonlyMap<string, Value>,
  renames: NoteRenames,
): Map<string, Value> => new Map(Array.from(byId, ([id, value]) => [renames.get(id) ?? id, value]));

/** The renames without those of a document's notes for which it has the new id already: these are two notes. */
export function findFreeRenames({ live, pins }: LiveDocument, renames: NoteRenames): NoteRenames {
  if (renames.size === 0) return renames;
  const taken = new Set([live, ...pins].map(({ id }) => id));
  const isFree = ([formerId, id]: readonly [string, string]) => {
    if (!taken.has(formerId)) return true;
    const hasPlace = !taken.has(id);
    taken.add(id);
    return hasPlace;
  };
  return new Map([...renames].filter(isFree));
}

/** The document with its notes under their new ids, as far as these are free. */
export function renameNotes(document: LiveDocument, renames: NoteRenames): LiveDocument {
  if (renames.size === 0) return document;
  const { active, live, pins } = document;
  const present = findFreeRenames(document, renames);
  const rename = rememberEach((note: NuvrelNote): NuvrelNote => {
    const id = present.get(note.id);
    return id === undefined ? note : { ...note, id };
  });
  return { ...document, active: rename(active), live: rename(live), pins: pins.map(rename) };
}
