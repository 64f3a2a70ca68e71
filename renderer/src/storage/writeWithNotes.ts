import { isRecord } from "@vantorel/protocol";

/** The open note of a document and of the one before the change, and one more. */
const KEPT_TEXTS = 3;

/** The notes that were written last, which never change, with their JSON. */
let kept: readonly { readonly note: object; readonly text: string }[] = [];

function writeNote(note: object): string {
  const known = kept.find((candidate) => candidate.note === note) ?? { note, text: JSON.stringify(note) };
  if (known !== kept[0])
    kept = [known, ...kept.filter((candidate) => candidate !== known)].slice(0, KEPT_TEXTS);
  return known.text;
}

const NOTES: readonly string[] = ["active", "live"];
const HOLDERS: readonly string[] = ["outbox", "document", "baseDocument", "acceptedDocument"];

/**
 * `JSON.stringify` for journals and messages. With each letter and each piece of a stroke the open note is in them six
 * times. A long drawing takes 8 ms, so it is written once.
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
  if (isRecord(member) && NOTES.includes(name)) return writeNote(member);
  return isRecord(member) && HOLDERS.includes(name) ? writeWithNotes(member) : JSON.stringify(member);
}
