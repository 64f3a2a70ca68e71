import type { DrawingPath, LiveDocument, NuvrelNote, ValidPins } from "@vantorel/protocol";
import { LONG_TEXT, writePart, writePins } from "../../storage/writeWithNotes.js";

export interface MessageReader {
  /** The value of a message of the relay, as `JSON.parse` gives it. */
  read(text: string): unknown;
  /** The window's own lists of pins that such values have got. */
  readonly validPins: ValidPins;
}

/** In the order in which the relay writes a document. */
const [ACTIVE, DRAWINGS, LIVE, PINS] = [
  '"document":{"active":',
  '"drawings":[',
  ',"live":',
  ',"pins":',
] as const;

/** A part of the text that isn't read. The mark that stands there is nothing that a document has in that place. */
interface Cut {
  start: number;
  end: number;
  mark: "0" | "null";
  /** Whether the mark was where it belongs; it has its value then. */
  putBack(document: LiveDocument): boolean;
}

/**
 * Each letter and each piece of a stroke brings the whole document again: all saved pins, all finished strokes, and the open
 * note twice. What the window shows already is only compared, and the message gets the window's own: nobody needs to
 * read, test or compare thousands of pins.
 */
export function createMessageReader(getShown: () => LiveDocument | undefined): MessageReader {
  /** To write a list as a whole and compare it pays only where it stays. */
  let seen: NuvrelNote[] | undefined;
  const validPins = new WeakSet<object>();

  function findCuts(text: string, shown: LiveDocument): Cut[] {
    const cuts: Cut[] = [];
    const active = findEnd(text, ACTIVE, 0);
    const live = active && findEnd(text, LIVE, active);
    if (!live) return cuts;
    const strokes = cutStrokes(text, active, live, shown.active.drawings);
    if (strokes) cuts.push(strokes);
    const note = text.slice(active, live - LIVE.length);
    const end = live + note.length;
    const isTwice = text.startsWith(note, live) && text.startsWith(PINS, end);
    if (isTwice)
      cuts.push({
        start: live,
        end,
        mark: "null",
        putBack(document) {
          if (document.live !== null) return false;
          document.live = document.active;
          return true;
        },
      });
    const pins = findEnd(text, PINS, isTwice ? end : live);
    return pins ? [...cuts, ...cutPins(text, pins, shown.pins)] : cuts;
  }

  function cutPins(text: string, start: number, shown: NuvrelNote[]): Cut[] {
    const list = seen === shown ? writePins(shown) : null;
    if (list === null || !text.startsWith(list, start)) return cutKnownPins(text, start, shown, validPins);
    const putBack = (document: LiveDocument) => {
      if (document.pins !== null) return false;
      document.pins = shown;
      validPins.add(shown);
      return true;
    };
    return [{ start, end: start + list.length, mark: "null", putBack }];
  }

  function readKnown(text: string, shown: LiveDocument): unknown {
    const cuts = findCuts(text, shown);
    if (cuts.length === 0) return undefined;
    let rest = "";
    let at = 0;
    for (const { start, end, mark } of cuts) {
      rest += text.slice(at, start) + mark;
      at = end;
    }
    try {
      const message = JSON.parse(rest + text.slice(at));
      if (cuts.every(({ putBack }) => putBack(message.document))) return message;
    } catch {
      // It isn't built as it looks, or is no JSON at all.
    }
  }

  return {
    read(text) {
      const shown = text.length < LONG_TEXT ? undefined : getShown();
      const message = shown && readKnown(text, shown);
      // Short messages, as about a caret, come between any two letters.
      if (shown) seen = shown.pins;
      return message ?? JSON.parse(text);
    },
    validPins,
  };
}

/** Where the mark ends; 0 where there is none. */
function findEnd(text: string, mark: string, from: number): number {
  const start = text.indexOf(mark, from);
  return start < 0 ? 0 : start + mark.length;
}

/** The first strokes of the note between those places, as far as they are the shown ones. */
function cutStrokes(text: string, from: number, to: number, shown: readonly DrawingPath[]): Cut | undefined {
  const start = findEnd(text, DRAWINGS, from);
  if (!start || start >= to) return undefined;
  let end = start - 1;
  let count = 0;
  for (const stroke of shown) {
    const written = writePart(stroke);
    const next = end + 1 + written.length;
    if (!text.startsWith(written, end + 1) || !",]".includes(text.charAt(next))) break;
    end = next;
    count++;
  }
  if (count === 0) return undefined;
  return {
    start,
    end,
    mark: "0",
    putBack({ active: { drawings } }) {
      if ((drawings?.[0] as unknown) !== 0) return false;
      drawings.splice(0, 1, ...shown.slice(0, count));
      return true;
    },
  };
}

/** The first and the last pins of a changed list, as far as they are the shown ones: between them, one is being written. */
function cutKnownPins(
  text: string,
  start: number,
  shown: readonly NuvrelNote[],
  validPins: WeakSet<object>,
): Cut[] {
  const cuts: Cut[] = [];
  let first = 0;
  let next = start + 1;
  for (; first < shown.length; first++) {
    const written = writePart(shown[first]!);
    if (!text.startsWith(written, next)) break;
    next += written.length + 1;
  }
  if (first > 0) cuts.push(cutRun(start + 1, next - 1, shown.slice(0, first), validPins));

  const others = shown.slice(first + 1);
  if (others.length === 0) return cuts;
  const lastWritten = writePart(others.at(-1)!);
  let at = text.lastIndexOf(lastWritten);
  if (at < next) return cuts;
  const end = at + lastWritten.length;
  let last = others.length - 1;
  for (; last > 0; last--) {
    const written = writePart(others[last - 1]!);
    const before = at - 1 - written.length;
    if (before < next || !text.startsWith(written, before)) break;
    at = before;
  }
  return [...cuts, cutRun(at, end, others.slice(last), validPins)];
}

const cutRun = (
  start: number,
  end: number,
  pins: readonly NuvrelNote[],
  validPins: WeakSet<object>,
): Cut => ({
  start,
  end,
  mark: "0",
  putBack({ pins: list }) {
    const place = (list as unknown[] | null)?.indexOf(0) ?? -1;
    if (place < 0) return false;
    list.splice(place, 1, ...pins);
    for (const pin of pins) validPins.add(pin);
    return true;
  },
});
