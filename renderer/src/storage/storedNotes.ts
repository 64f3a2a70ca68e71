import {
  applyDifference,
  createId,
  type Difference,
  findDifference,
  isRecord,
  isValidNuvrelNoteForSync,
  NO_DIFFERENCE,
  type NuvrelNote,
} from "@vantorel/protocol";
import { applyFormerChange } from "./formerNoteChange.js";
import { rememberParts } from "./journalParts.js";
import { pinsKeyPrefix } from "./storageKeys.js";
import { parseJson, readStorageKey, type WindowStorage, writeStorageKey } from "./windowStorage.js";
import { writeNote, writePart } from "./writeWithNotes.js";

/**
 * A long note lies beside the journal, as the saved pins do. The journal names it and holds only what is different by now:
 * a letter writes that letter, not the note before and after it.
 */
interface StoredNote {
  key: string;
  note: NuvrelNote;
  /** Of its text as JSON. */
  length: number;
  packed: WeakMap<NuvrelNote, { value: PackedNote; length: number }>;
}

/** A note as a journal holds it: what it has differently from the one under the key. */
interface PackedNote {
  key: string;
  difference: Difference;
}

/** So many characters are written as fast as one. A shorter note is in the journal itself. */
export const LONG_NOTE = 8192;
/** So that nobody measures them again. */
const shortNotes = new WeakSet<NuvrelNote>();
/** While somebody draws, the note is written again and again; a long drawing may wait longer for that to be worth it. */
const MAX_DIFFERENT_SHARE = 1 / 16;
/** Of another window's journal, as many as it can name for its documents. */
const MAX_READ_NOTES = 6;

/** Those that the journal names, and those that were written since. */
const storedNotes = rememberParts<{ notes: StoredNote[] }>(() => ({ notes: [] }));

const createStoredNote = (key: string, note: NuvrelNote, length: number): StoredNote => ({
  key,
  note,
  length,
  packed: new WeakMap(),
});

export interface NotePacker {
  pack(note: NuvrelNote): object;
  /** The notes that those packed so far need; all others are forgotten. To be called once the journal is stored. */
  keepUsed(): string[];
}

export function createNotePacker(storage: WindowStorage, journalKey: string): NotePacker {
  const keyPrefix = pinsKeyPrefix(journalKey);
  const known = storedNotes(storage, keyPrefix);
  const used = new Set<StoredNote>();

  function store(note: NuvrelNote, text: string): StoredNote | undefined {
    const stored = createStoredNote(`${keyPrefix}${createId("note")}`, note, text.length);
    if (!writeStorageKey(storage, stored.key, text)) return undefined;
    known.notes = [stored, ...known.notes];
    return stored;
  }

  function findStored(note: NuvrelNote): StoredNote | undefined {
    if (shortNotes.has(note)) return undefined;
    const earlier = known.notes.filter((stored) => stored.note.id === note.id);
    const near = earlier.find((stored) => isNear(stored, note));
    if (near) return near;
    const text = writeNote(note);
    if (text.length < LONG_NOTE) {
      shortNotes.add(note);
      return undefined;
    }
    // Where the storage is full, a long change still takes less than the note.
    return store(note, text) ?? earlier.find((stored) => pack(stored, note).length < text.length);
  }

  return {
    pack(note) {
      const stored = findStored(note);
      if (!stored) return note;
      used.add(stored);
      return pack(stored, note).value;
    },
    keepUsed() {
      known.notes = [...used];
      return known.notes.map(({ key }) => key);
    },
  };
}

const isNear = (stored: StoredNote, note: NuvrelNote): boolean =>
  pack(stored, note).length <= Math.max(LONG_NOTE, stored.length * MAX_DIFFERENT_SHARE);

function pack(stored: StoredNote, note: NuvrelNote) {
  const known = stored.packed.get(note);
  if (known) return known;
  const { note: before, key } = stored;
  const difference = findDifference(before, note) ?? NO_DIFFERENCE;
  // What was deleted counts as well: it isn't to stay for long.
  const length = JSON.stringify(difference).length + measureDeleted(before, note);
  const packed = { value: { key, difference }, length };
  stored.packed.set(note, packed);
  return packed;
}

/** Characters of the text, the strokes and the attachments that are gone, as far as nothing took their place. */
function measureDeleted(before: NuvrelNote, note: NuvrelNote): number {
  const listParts = ({ drawings, attachments }: NuvrelNote) => [...drawings, ...attachments];
  const left = new Set(listParts(note).map(({ id }) => id));
  const gone = listParts(before).filter(({ id }) => !left.has(id));
  const text = Math.max(0, before.text.length - note.text.length);
  return gone.reduce((sum, part) => sum + writePart(part).length, text);
}

/** A note in full. Any other value is returned as it is, and nothing where a part is missing. */
export function unpackNote(storage: WindowStorage, value: unknown): unknown {
  if (!isRecord(value) || "id" in value) return value;
  const before = readNote(storage, String(value.key));
  if (before && "changed" in value) return applyFormerChange(before, value.changed);
  try {
    return before && applyDifference(before, value.difference);
  } catch {
    return undefined; // it isn't one
  }
}

/** Undefined where it is gone: then a newer journal is there too, or on its way from the other window. */
function readNote(storage: WindowStorage, key: string): NuvrelNote | undefined {
  const known = storedNotes(storage, key.slice(0, key.lastIndexOf(".") + 1));
  const stored = known.notes.find((candidate) => candidate.key === key);
  if (stored) return stored.note;
  const text = readStorageKey(storage, key);
  const note = parseJson(text);
  if (!isValidNuvrelNoteForSync(note)) return undefined;
  known.notes = [createStoredNote(key, note, text!.length), ...known.notes].slice(0, MAX_READ_NOTES);
  return note;
}
