import {
  createId,
  deepEqualSameKeys,
  isRecord,
  isValidNuvrelNoteForSync,
  type NuvrelNote,
  textEditSpan,
} from "@vantorel/protocol";
import { rememberParts } from "./journalParts.js";
import { pinsKeyPrefix } from "./storageKeys.js";
import { parseJson, readStorageKey, type WindowStorage, writeStorageKey } from "./windowStorage.js";
import { writeNote } from "./writeWithNotes.js";

/**
 * A long note lies beside the journal, as the saved pins do. The journal names it and holds only what is different by now:
 * a letter writes that letter, not the note before and after it.
 */
interface StoredNote {
  key: string;
  note: NuvrelNote;
  /** Of its text as JSON. */
  length: number;
  packed: WeakMap<NuvrelNote, { value: PackedNote; difference: number }>;
}

/** A note as a journal holds it: all its fields, but of the long ones only the change. */
interface PackedNote {
  key: string;
  changed: Record<string, unknown>;
}

/** These stand in place of the earlier ones from `start` to `end`. */
interface ListChange<Item> {
  start: number;
  end: number;
  items: Item[];
}

/** Marks or settings of a stretch of the text. */
interface Stretch {
  start: number;
  end: number;
}

/** So many characters are written as fast as one. A shorter note is in the journal itself. */
export const LONG_NOTE = 8192;
/** So that nobody measures them again. */
const shortNotes = new WeakSet<NuvrelNote>();
/** While a stroke grows, it is written again and again; a long drawing may wait longer for that to be worth it. */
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
    return store(note, text) ?? earlier.find((stored) => pack(stored, note).difference < text.length);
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
  pack(stored, note).difference <= Math.max(LONG_NOTE, stored.length * MAX_DIFFERENT_SHARE);

function pack(stored: StoredNote, note: NuvrelNote) {
  const known = stored.packed.get(note);
  if (known) return known;
  const { note: before, key } = stored;
  const { richText } = note;
  const { prefix: start, previousEnd: end, nextEnd } = textEditSpan(before.text, note.text);
  const shift = note.text.length - before.text.length;
  const findStretches = <Item extends Stretch>(earlier: readonly Item[] = [], items: readonly Item[]) =>
    findListChange(earlier, items, deepEqualSameKeys, (item) => moveStretch(item, shift));
  const changed = {
    ...note,
    text: { start, end, text: note.text.slice(start, nextEnd) },
    drawings: findListChange(before.drawings, note.drawings, Object.is),
    ...(richText && {
      richText: {
        ...richText,
        ranges: findStretches(before.richText?.ranges, richText.ranges),
        paragraphs: findStretches(before.richText?.paragraphs, richText.paragraphs),
      },
    }),
  };
  // What was deleted counts as well: it isn't to stay for long.
  const deleted = Math.max(0, stored.length - writeNote(note).length);
  const packed = { value: { key, changed }, difference: JSON.stringify(changed).length + deleted };
  stored.packed.set(note, packed);
  return packed;
}

const moveStretch = <Item extends Stretch>(item: Item, shift: number): Item => ({
  ...item,
  start: item.start + shift,
  end: item.end + shift,
});

/** `move`: what becomes of the items behind the change. */
function findListChange<Item>(
  before: readonly Item[],
  after: readonly Item[],
  isSame: (left: Item, right: Item) => boolean,
  move = (item: Item) => item,
): ListChange<Item> {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && isSame(before[start]!, after[start]!)) start++;
  let kept = 0;
  while (kept < shorter - start && isSame(move(before.at(-1 - kept)!), after.at(-1 - kept)!)) kept++;
  return { start, end: before.length - kept, items: after.slice(start, after.length - kept) };
}

/** A note in full. Any other value is returned as it is, and nothing where a part is missing. */
export function unpackNote(storage: WindowStorage, value: unknown): unknown {
  if (!isRecord(value) || "id" in value) return value;
  const before = readNote(storage, String(value.key));
  const { changed } = value;
  if (!before || !isRecord(changed) || !isRecord(changed.text)) return undefined;
  const { start, end, text: inserted } = changed.text;
  const text = `${before.text.slice(0, Number(start))}${inserted}${before.text.slice(Number(end))}`;
  const shift = text.length - before.text.length;
  const move = (item: Stretch) => moveStretch(item, shift);
  const { richText } = changed;
  return {
    ...changed,
    text,
    drawings: applyListChange(before.drawings, changed.drawings),
    ...(isRecord(richText) && {
      richText: {
        ...richText,
        ranges: applyListChange(before.richText?.ranges, richText.ranges, move),
        paragraphs: applyListChange(before.richText?.paragraphs, richText.paragraphs, move),
      },
    }),
  };
}

function applyListChange<Item>(
  before: readonly Item[] = [],
  change: unknown,
  move: (item: Item) => unknown = (item) => item,
): unknown[] | undefined {
  if (!isRecord(change) || !Array.isArray(change.items)) return undefined;
  return [
    ...before.slice(0, Number(change.start)),
    ...change.items,
    ...before.slice(Number(change.end)).map(move),
  ];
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
