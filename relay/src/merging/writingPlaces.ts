import {
  dropOldest,
  type LiveDocument,
  MAX_DOCUMENT_HISTORY,
  type NuvrelNote,
  type TextAnchor,
  type TextEditSpan,
  textEditSpan,
} from "@vantorel/protocol";
import { findNote } from "./findNote.js";

/**
 * Where a client writes. While others write in the same note, its next letter is looked for at this place: the texts
 * alone don't tell which of two empty lines is whose.
 */
export interface WritingPlace {
  noteId: string;
  /** Offset in the text that the client submitted last. */
  own: number;
  /** The same place in the room's note, as long as that has this text. */
  shared: number;
  text: string;
  /** Where it has been in the room's document: the version since when, and the offset. Oldest first. */
  seen: ReadonlyMap<number, number>;
}

/** A change of one note's text that a client has just made in the room. */
export interface WrittenText {
  noteId: string;
  change: TextEditSpan;
  /** Offset in the submitted text behind the change. */
  writtenTo: number;
}

const findText = (document: LiveDocument, noteId: string): string | undefined =>
  findNote(document, noteId)?.text;

/**
 * Where the client writes in its base and in this text of the room; undefined where that isn't known. The base is a
 * version of the room's document, or without a version what the client submitted last.
 */
export function findAnchor(
  place: WritingPlace,
  text: string,
  version: number | undefined,
): TextAnchor | undefined {
  const previous =
    version === undefined ? place.own : [...place.seen].findLast(([since]) => since <= version)?.[1];
  return place.text === text && previous !== undefined ? { previous, next: place.shared } : undefined;
}

/** What a submission changed in the text of a note that took the submitted text as it is. */
export function findWrittenText(
  before: LiveDocument,
  after: LiveDocument,
  submitted: NuvrelNote,
): WrittenText | undefined {
  const [text, next] = [findText(before, submitted.id), findText(after, submitted.id)];
  if (text === undefined || next !== submitted.text || next === text) return undefined;
  const change = textEditSpan(text, next);
  return { noteId: submitted.id, change, writtenTo: change.nextEnd };
}

/** Where the client that changed the text writes now. */
export function findWritingPlace(
  after: LiveDocument,
  { noteId, change, writtenTo }: WrittenText,
): WritingPlace | undefined {
  const text = findText(after, noteId);
  const shared = change.nextEnd;
  const seen = new Map([[after.version, shared]]);
  return text === undefined ? undefined : { noteId, own: writtenTo, shared, text, seen };
}

/** The place of another client after the change; undefined when it is lost. */
export function followWriting(
  place: WritingPlace,
  before: LiveDocument,
  after: LiveDocument,
  written: WrittenText | undefined,
): WritingPlace | undefined {
  const text = findText(after, place.noteId);
  if (text === undefined) return undefined;
  let { shared } = place;
  if (text !== place.text) {
    if (written?.noteId !== place.noteId || findText(before, place.noteId) !== place.text) return undefined;
    const { prefix, previousEnd, nextEnd } = written.change;
    // What is inserted right at the place stands behind what the client has written there.
    if (shared > prefix) shared = shared < previousEnd ? prefix : shared + nextEnd - previousEnd;
  }
  if (shared === place.shared) return { ...place, text };
  const seen = new Map(place.seen).set(after.version, shared);
  dropOldest(seen, MAX_DOCUMENT_HISTORY);
  return { ...place, shared, text, seen };
}
