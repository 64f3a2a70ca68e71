import { isRecord, type NuvrelNote, rememberEach } from "@vantorel/protocol";

/** Writes values that never change, and keeps what came of those that were written last. */
function createWriter<Value extends object | string = object>(
  count: number,
  write: (value: Value) => string,
): (value: Value) => string {
  let kept: readonly { readonly value: Value; readonly text: string }[] = [];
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
const writePins = createWriter<readonly NuvrelNote[]>(2, (pins) => `[${pins.map(writePart).join()}]`);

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
 * `JSON.stringify` for journals. With each letter and each piece of a stroke the open note is in them six
 * times. A long drawing takes 8 ms, so each stroke is written once. Thousands of saved pins take as long, and hardly ever
 * change.
 */
export function writeWithNotes(value: object): string {
  // Texts that are added to one another are copied once, at the very end; a joined list copies them at each level.
  let members = "";
  for (const [name, member] of Object.entries(value)) {
    const text = writeMember(name, member);
    if (text !== undefined) members += `${members && ","}${JSON.stringify(name)}:${text}`;
  }
  return `{${members}}`;
}

function writeMember(name: string, member: unknown): string | undefined {
  if (name === "pins" && Array.isArray(member)) return writePins(member);
  if (name === "text" && typeof member === "string") return writeText(member);
  if (name === "drawings" && Array.isArray(member)) return writeStrokes(member);
  if (isRecord(member) && NOTES.includes(name)) return writeNote(member);
  return isRecord(member) && HOLDERS.includes(name) ? writeWithNotes(member) : JSON.stringify(member);
}
