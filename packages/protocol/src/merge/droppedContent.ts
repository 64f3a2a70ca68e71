import { createNoteFinder } from "../document/createNoteFinder.js";
import { MAX_SYNC_PINS } from "../document/liveDocument.js";
import type { LiveDocument } from "../document/types.js";
import type { NuvrelNote } from "../note/types.js";
import { rememberEach } from "../values/rememberEach.js";
import { allocateConflictPin, conflictPinSource, conflictSourceKey } from "./conflictPins.js";

/** What the caller knows and does about words that lost. */
export interface DroppedContentOptions {
  /** Gets each version of a note that should become a conflict pin and finds the board full. */
  keepElsewhere?: (note: NuvrelNote) => void;
  /**
   * With them, a live note that one side has replaced stays a pin while the other side writes in it, and is no copy of
   * itself. One that counts as deleted is left to the caller.
   */
  deletedPinIds?: ReadonlySet<string>;
}

/**
 * The merged document with a conflict pin for each note in which a side wrote, attached or drew something since
 * the base that the merged notes don't hold. While two devices write in one note at the same time, every
 * keystroke makes one of them lose: its conflict pin then grows with it, so there is one and not hundreds. The notes
 * of `joinedIds` hold the texts of both sides. What a full board has no place for goes to `keepElsewhere`.
 */
export function keepDroppedContent(
  merged: LiveDocument,
  base: LiveDocument,
  sides: readonly [current: LiveDocument, incoming: LiveDocument],
  joinedIds: ReadonlySet<string>,
  { keepElsewhere, deletedPinIds }: DroppedContentOptions = {},
): LiveDocument {
  const [findInBase, findInMerged] = [createNoteFinder(base), createNoteFinder(merged)];
  let conflictPins: ConflictPins | null = null;
  for (const side of sides) {
    for (const [place, note] of [side.live, ...side.pins].entries()) {
      const elsewhere = [findInMerged(note.id, place), findInBase(note.id, place)];
      if (elsewhere.includes(note)) continue;
      const unsure = joinedIds.has(note.id) ? { ...note, text: "" } : note;
      if (!addsContent(unsure, elsewhere)) continue;
      const isDeleted = deletedPinIds?.has(note.id);
      // Emptied by the timer, the live note keeps its id. Any other one is gone with what is still written in it.
      if (isDeleted && note.id !== sides[0].live.id) continue;
      conflictPins ??= new ConflictPins(merged);
      const lost = { ...note, color: note.color ?? side.defaultColor };
      if (!conflictPins.keep(lost, isDeleted === false)) keepElsewhere?.(lost);
    }
  }
  return conflictPins ? { ...merged, pins: conflictPins.pins } : merged;
}

const indexNotes = ({ live, pins }: LiveDocument): Map<string, NuvrelNote> =>
  new Map([live, ...pins].map((note) => [note.id, note]));

class ConflictPins {
  readonly pins: NuvrelNote[];
  readonly #notes: Map<string, NuvrelNote>;
  readonly #openId: string;
  /** Places in `pins` of the conflict pins made from one note. */
  readonly #places = new Map<string, number[]>();

  constructor(document: LiveDocument) {
    this.pins = [...document.pins];
    this.#notes = indexNotes(document);
    this.#openId = document.active.id;
    for (const [place, pin] of this.pins.entries()) this.#remember(pin, place);
  }

  /** False when the board is full. Where its id is free, the note may have that one. */
  keep(note: NuvrelNote, mayKeepId: boolean): boolean {
    if (mayKeepId && !this.#notes.has(note.id)) return this.#add(note);
    for (const place of this.#places.get(conflictSourceKey(note.id)) ?? []) {
      const pin = this.pins[place]!;
      if (!addsContent(note, [pin])) return true;
      // Someone may be writing in the open note.
      if (addsContent(pin, [note]) || pin.id === this.#openId) continue;
      const grown = { ...note, id: pin.id };
      this.pins[place] = grown;
      this.#notes.set(grown.id, grown);
      return true;
    }
    const pin = allocateConflictPin(note, note.color!, (id) => this.#notes.get(id));
    return !pin || this.#notes.has(pin.id) || this.#add(pin);
  }

  #add(pin: NuvrelNote): boolean {
    // A document with more pins is refused, and with it everything else that was written.
    if (this.pins.length >= MAX_SYNC_PINS) return false;
    this.#notes.set(pin.id, pin);
    this.#remember(pin, this.pins.push(pin) - 1);
    return true;
  }

  #remember(pin: NuvrelNote, place: number): void {
    const source = conflictPinSource(pin.id);
    if (source === null) return;
    const places = this.#places.get(source);
    if (places) places.push(place);
    else this.#places.set(source, [place]);
  }
}

/** Whether a note holds text, an attachment or drawn points that none of the others has. */
export function addsContent(note: NuvrelNote, others: readonly (NuvrelNote | undefined)[]): boolean {
  const known = others.filter((other) => other !== undefined);
  return addsText(note, known) || addsAttachments(note, known) || addsDrawing(note, known);
}

function addsText(note: NuvrelNote, known: readonly NuvrelNote[]): boolean {
  if (known.some((other) => other.text === note.text)) return false;
  const written = readWrittenText(note);
  return written !== "" && !known.some((other) => holdsText(readWrittenText(other), written));
}

/** Blanks and the places of attachments are nothing to keep a copy for. In a history, each note is compared with others. */
const readWrittenText = rememberEach((note: NuvrelNote) => note.text.replace(/[\s\uFFFC]+/g, ""));

/** Whether a text is the other one as it stands, or with one insertion. */
export function holdsText(text: string, part: string): boolean {
  if (text.length < part.length) return false;
  let start = 0;
  while (start < part.length && text[start] === part[start]) start++;
  return text.endsWith(part.slice(start));
}

function addsAttachments({ attachments }: NuvrelNote, known: readonly NuvrelNote[]): boolean {
  if (known.some((other) => other.attachments === attachments)) return false;
  const ids = new Set(known.flatMap((other) => other.attachments.map((attachment) => attachment.id)));
  return attachments.some((attachment) => !ids.has(attachment.id));
}

/** A stroke arrives piece by piece, so the same one may hold more than before. */
function addsDrawing({ drawings }: NuvrelNote, known: readonly NuvrelNote[]): boolean {
  if (known.some((other) => other.drawings === drawings)) return false;
  const points = new Map<string, number>();
  for (const drawing of known.flatMap((other) => other.drawings))
    points.set(drawing.id, Math.max(points.get(drawing.id) ?? 0, drawing.points.length));
  return drawings.some((drawing) => drawing.points.length > (points.get(drawing.id) ?? 0));
}
