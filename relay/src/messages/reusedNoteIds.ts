import {
  hasNuvrelNoteContent,
  type LiveDocument,
  type NuvrelNote,
  sha256HexOfText,
} from "@vantorel/protocol";

/**
 * When the timer clears a note, its content goes to the history and its id counts as deleted, yet the emptied
 * note keeps that id and people go on writing in it. Such a note would vanish as soon as it is a saved pin. So it
 * gets a new id, once and for everybody: every later submission that still calls it by the old one means the
 * same note. The deletion itself must stay, since clients repeat the deletions that they know.
 */

/** Old id to new id. */
export type NoteRenames = ReadonlyMap<string, string>;

/**
 * New ids follow from the old one. So they also hold for what a client repeats after a restart of the relay, and
 * two desktops of a group choose the same.
 */
function* newIdsOf(id: string): Generator<string, never> {
  for (let attempt = 0; ; attempt++) yield `note-${sha256HexOfText(`${id}:${attempt}`).slice(0, 32)}`;
}

const findNote = ({ live, pins }: LiveDocument, id: string): NuvrelNote | undefined =>
  live.id === id ? live : pins.find((pin) => pin.id === id);

/** The notes of a submission that need another id; hardly ever any. */
export function findNoteRenames(
  current: LiveDocument,
  incoming: LiveDocument,
  base: LiveDocument | undefined,
  deletedPinIds: ReadonlySet<string>,
): NoteRenames {
  const renames = new Map<string, string>();
  const isTaken = (id: string) => findNote(incoming, id) !== undefined || [...renames.values()].includes(id);
  for (const note of [incoming.live, ...incoming.pins]) {
    if (!deletedPinIds.has(note.id)) continue;
    const cleared = findNote(current, note.id);
    if (cleared === undefined) {
      // Someone has saved it already: then it has its new id on the board.
      for (const id of newIdsOf(note.id)) {
        const isSaved = current.pins.some((pin) => pin.id === id);
        if (isSaved && !isTaken(id)) renames.set(note.id, id);
        if (renames.has(note.id) || (!isSaved && !deletedPinIds.has(id))) break;
      }
    } else if (note !== incoming.live && isWritten(note, cleared === current.live ? undefined : base)) {
      for (const id of newIdsOf(note.id)) {
        if (deletedPinIds.has(id) || isTaken(id) || findNote(current, id)) continue;
        renames.set(note.id, id);
        break;
      }
    }
  }
  return renames;
}

/** Whether a pin holds anything that its base doesn't: a stale copy of what the timer cleared is no new text. */
function isWritten(pin: NuvrelNote, base: LiveDocument | undefined): boolean {
  const origin = base && findNote(base, pin.id);
  const isCopy =
    origin !== undefined &&
    origin.text === pin.text &&
    origin.attachments.length === pin.attachments.length &&
    origin.drawings.length === pin.drawings.length;
  return hasNuvrelNoteContent(pin) && !isCopy;
}

/** The document with its notes under their new ids. */
export function renameNotes(document: LiveDocument, renames: NoteRenames): LiveDocument {
  if (renames.size === 0) return document;
  const rename = (note: NuvrelNote): NuvrelNote => {
    const id = renames.get(note.id);
    return id === undefined || findNote(document, id) ? note : { ...note, id };
  };
  return {
    ...document,
    active: rename(document.active),
    live: rename(document.live),
    pins: document.pins.map(rename),
  };
}
