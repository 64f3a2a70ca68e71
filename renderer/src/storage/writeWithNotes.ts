import { isRecord, type NuvrelNote, rememberEach } from "@vantorel/protocol";

/** Writes values that never change, and keeps what came of those that were written last. */
function createWriter<Value extends object | string = object, Written = string>(
  count: number,
  write: (value: Value) => Written,
): (value: Value) => Written {
  let kept: readonly { readonly value: Value; readonly text: Written }[] = [];
  return (value) => {
    const known = kept.find((candidate) => candidate.value === value) ?? {
      value,
      text: write(value),
    };
    if (known !== kept[0]) kept = [known, ...kept.filter((candidate) => candidate !== known)].slice(0, count);
    return known.text;
  };
}

/** The open note of a document and of the one before the change, and one more. */
export const writeNote = createWriter<object>(3, (note) => writeWithNotes(note));
/** Their texts: a note that the relay has confirmed has another time, and the same text. */
const writeText = createWriter<string>(3, JSON.stringify);
/** The saved pins of both: the same list, unless one of them is being changed. */
export const writePins = createWriter<readonly NuvrelNote[]>(2, (pins) => `[${pins.map(writePart).join()}]`);
/** The room's deletions, which only grow when somebody deletes a pin. */
const writeIds = createWriter(2, JSON.stringify);

/** Writes a saved pin or a stroke of the open note once: while one grows, all others stay as they are. */
export const writePart = rememberEach((part: object) => JSON.stringify(part));

function writeStrokes(strokes: readonly object[]): string {
  let texts = "";
  for (const stroke of strokes) texts += `${texts && ","}${writePart(stroke)}`;
  return `[${texts}]`;
}

const NOTES: readonly string[] = ["active", "live"];
const HOLDERS: readonly string[] = ["outbox", "document", "baseDocument", "acceptedDocument"];

/**
 * `JSON.stringify` for journals and messages. With each letter and each piece of a stroke the open note is in them six
 * times. A long drawing takes 8 ms, so each stroke is written once. Thousands of saved pins take as long, and hardly ever
 * change.
 */
export function writeWithNotes(value: object, place: Place = IN_PLACE): string {
  // Texts that are added to one another are copied once, at the very end; a joined list copies them at each level.
  let members = "";
  for (const [name, member] of Object.entries(value)) {
    const text = writeMember(name, member, place);
    if (text !== undefined) members += `${members && ","}${JSON.stringify(name)}:${text}`;
  }
  return `{${members}}`;
}

/** Says what stands for the text of a note, and for all pins. */
interface Place {
  note: (text: string) => string;
  pins: (pins: readonly NuvrelNote[]) => string;
}
const IN_PLACE: Place = { note: (text) => text, pins: writePins };

function writeMember(name: string, member: unknown, place: Place): string | undefined {
  if (name === "pins" && Array.isArray(member)) return place.pins(member);
  if (name === "text" && typeof member === "string") return writeText(member);
  if (name === "deletedPinIds" && Array.isArray(member)) return writeIds(member);
  if (name === "drawings" && Array.isArray(member)) return writeStrokes(member);
  if (isRecord(member) && NOTES.includes(name)) return place.note(writeNote(member));
  return isRecord(member) && HOLDERS.includes(name) ? writeWithNotes(member, place) : JSON.stringify(member);
}

/** Below that, a text is as fast as its bytes. */
export const LONG_TEXT = 16_384;

/** Stands for a long text. JSON has no such character: it writes it otherwise. */
const GAP = "\0";

const encoder = new TextEncoder();
const encode = (text: string) => encoder.encode(text);
const encodeNote = createWriter<string, Uint8Array<ArrayBuffer>>(3, encode);
const encodePin = rememberEach((pin: NuvrelNote) => encode(`,${writePart(pin)}`));
/** The pins before and after a change. */
const encodePins = createWriter(2, (pins: readonly NuvrelNote[]) => {
  const bytes = joinBytes([...pins.map(encodePin), encode("]")]);
  bytes.set(encode("[")); // in the place of the first comma
  return bytes;
});

function joinBytes(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let at = 0;
  for (const part of parts) {
    bytes.set(part, at);
    at += part.length;
  }
  return bytes;
}

/**
 * The same for a message, in UTF-8 where a part of it is long. A browser takes 15 ms to encode a megabyte; what the last
 * message had as well is only copied.
 */
export function encodeWithNotes(message: object): string | Uint8Array<ArrayBuffer> {
  const long: Uint8Array[] = [];
  const place = (part: Uint8Array) => {
    long.push(part);
    return GAP;
  };
  const text = writeWithNotes(message, {
    note: (part) => (part.length < LONG_TEXT ? part : place(encodeNote(part))),
    pins(pins) {
      const bytes = encodePins(pins);
      return bytes.length < LONG_TEXT ? writePins(pins) : place(bytes);
    },
  });
  if (long.length === 0) return text;
  return joinBytes(
    text.split(GAP).flatMap((between, index) => [encode(between), ...long.slice(index, index + 1)]),
  );
}
