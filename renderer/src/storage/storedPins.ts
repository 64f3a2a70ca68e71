import {
  createId,
  isRecord,
  isValidNuvrelNoteForSync,
  type LiveDocument,
  type NuvrelNote,
} from "@vantorel/protocol";
import { rememberParts } from "./journalParts.js";
import { pinsKeyPrefix } from "./storageKeys.js";
import { LONG_NOTE, unpackNote } from "./storedNotes.js";
import { parseJson, readStorageKey, type WindowStorage, writeStorageKey } from "./windowStorage.js";
import { writeWithNotes } from "./writeWithNotes.js";

/**
 * A journal is stored with every letter, and a browser takes milliseconds for a megabyte. So the saved pins, which hardly
 * ever change, lie under a key of their own, which is written once and never changed. The journal names that key and holds
 * only the pins that are different by now.
 */
interface PinList {
  key: string;
  pins: readonly NuvrelNote[];
  /** Of its text. */
  length: number;
  places: ReadonlyMap<NuvrelNote, number>;
  packed: WeakMap<readonly NuvrelNote[], PackedPins>;
}

type PackNote = (note: NuvrelNote) => object;

/** Stretches of the list under `key`, as first place and count, and pins that are not in there. */
interface PackedPins {
  key: string;
  parts: (NuvrelNote | [first: number, count: number])[];
}

/**
 * Changed pins may take a quarter of the list's characters in a journal before that is written anew: more of a short list,
 * and less of a long one, as they are written and read with every letter.
 */
const MAX_CHANGED = { ofShort: 8192, ofLong: 65_536 };

/** The newest list of each journal that this window reads or writes. */
const newestLists = rememberParts<{ list?: PinList }>(() => ({}));

const createPinList = (key: string, pins: readonly NuvrelNote[], length: number): PinList => ({
  key,
  pins,
  length,
  places: new Map(pins.map((pin, place) => [pin, place])),
  packed: new WeakMap(),
});

/** The stored list that is near enough to these pins; a new one where there is none. */
export function storePins(
  storage: WindowStorage,
  journalKey: string,
  pins: readonly NuvrelNote[],
): PinList | undefined {
  const prefix = pinsKeyPrefix(journalKey);
  const newest = newestLists(storage, prefix);
  const known = newest.list;
  if (pins.length === 0 || (known && isNear(known, pins))) return known;
  const text = JSON.stringify(pins);
  const list = createPinList(`${prefix}${createId("pins")}`, pins, text.length);
  if (!writeStorageKey(storage, list.key, text)) return known;
  newest.list = list;
  return list;
}

function isNear(list: PinList, pins: readonly NuvrelNote[]): boolean {
  if (list.packed.has(pins)) return true;
  // Of a long pin, only the change is in the journal.
  const lengths = packPins(list, pins).parts.map((part) => {
    if (Array.isArray(part)) return JSON.stringify(part).length;
    return part.text.length < LONG_NOTE ? Math.min(writeWithNotes(part).length, LONG_NOTE) : LONG_NOTE;
  });
  const length = lengths.reduce((sum, partLength) => sum + partLength, 0);
  return length <= Math.min(MAX_CHANGED.ofLong, Math.max(MAX_CHANGED.ofShort, list.length / 4));
}

function packPins(list: PinList, pins: readonly NuvrelNote[]): PackedPins {
  const known = list.packed.get(pins);
  if (known) return known;
  const parts: PackedPins["parts"] = [];
  for (const pin of pins) {
    const place = list.places.get(pin);
    const last = parts.at(-1);
    if (place === undefined) parts.push(pin);
    else if (Array.isArray(last) && last[0] + last[1] === place) last[1]++;
    else parts.push([place, 1]);
  }
  const packed = { key: list.key, parts };
  list.packed.set(pins, packed);
  return packed;
}

const packChangedPins = ({ key, parts }: PackedPins, packNote: PackNote): object => ({
  key,
  parts: parts.map((part) => (Array.isArray(part) ? part : packNote(part))),
});

/** A document as a journal holds it. The open note is given by its id where it is the live one. */
export const packDocument = (
  list: PinList | undefined,
  document: LiveDocument,
  packNote: PackNote,
): object => ({
  ...document,
  active: document.active === document.live ? document.live.id : packNote(document.active),
  live: packNote(document.live),
  pins: list ? packChangedPins(packPins(list, document.pins), packNote) : document.pins,
});

/** A stored document in full, and those of its pins that are known to be valid. Changes nothing in any other value. */
export function unpackDocument(
  storage: WindowStorage,
  value: unknown,
): { document: unknown; validPins: ReadonlyMap<NuvrelNote, number> } {
  if (!isRecord(value)) return { document: value, validPins: new Map() };
  const { pins } = value;
  const live = unpackNote(storage, value.live);
  const list = isRecord(pins) ? readPins(storage, String(pins.key)) : undefined;
  const document = {
    ...value,
    active: isRecord(live) && value.active === live.id ? live : unpackNote(storage, value.active),
    live,
    pins:
      list && Array.isArray((pins as unknown as PackedPins).parts)
        ? unpackPins(storage, list, pins as never)
        : pins,
  };
  return { document, validPins: list?.places ?? new Map() };
}

const unpackPins = (storage: WindowStorage, { pins }: PinList, { parts }: PackedPins): unknown[] =>
  parts.flatMap((part) =>
    Array.isArray(part) ? pins.slice(part[0], part[0] + part[1]) : unpackNote(storage, part),
  );

/** Undefined where the list is gone: then a newer journal is there too, or on its way from the other window. */
function readPins(storage: WindowStorage, key: string): PinList | undefined {
  const newest = newestLists(storage, key.slice(0, key.lastIndexOf(".") + 1));
  if (newest.list?.key === key) return newest.list;
  const text = readStorageKey(storage, key);
  const pins = parseJson(text);
  if (!Array.isArray(pins) || !pins.every(isValidNuvrelNoteForSync)) return undefined;
  const list = createPinList(key, pins, text!.length);
  newest.list = list;
  return list;
}
