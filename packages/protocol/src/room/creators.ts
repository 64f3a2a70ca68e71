import type { AutoDeletedNote, LiveDocument } from "../document/types.js";
import { hasNuvrelNoteContent } from "../note/note.js";
import type { NuvrelNote } from "../note/types.js";
import type { RoomDocumentState } from "./roomDocumentState.js";

/** The note with that creator, or with none. */
export function withCreator(note: NuvrelNote, creator: string | undefined): NuvrelNote {
  if (creator) return note.createdByClientId === creator ? note : { ...note, createdByClientId: creator };
  if (!Object.hasOwn(note, "createdByClientId")) return note;
  const { createdByClientId: _, ...unowned } = note;
  return unowned;
}

const clientIfWritten = (note: NuvrelNote, clientId: string): string | undefined =>
  hasNuvrelNoteContent(note) ? clientId : undefined;

/** The creator that the first note of that id names, of those that name one. */
const findCreator = (notes: readonly NuvrelNote[], id: string): string | undefined =>
  notes.find((note) => note.id === id && note.createdByClientId)?.createdByClientId;

/**
 * Settles who first wrote each note of a changed document: whoever the room knows, else the client that sent it.
 * What the client claims doesn't count.
 */
export function applyCreatorOwnership(
  before: LiveDocument,
  next: LiveDocument,
  clientId: string,
): LiveDocument {
  const open = [before.live, before.active];
  const knownCreator = (id: string): string | undefined => findCreator([...open, ...before.pins], id);

  const settleLive = (live: NuvrelNote): string | undefined => {
    if (!hasNuvrelNoteContent(live)) return undefined;
    const wasWritten = before.live.id === live.id && hasNuvrelNoteContent(before.live);
    return (wasWritten ? before.live.createdByClientId : knownCreator(live.id)) ?? clientId;
  };
  const settlePins = (): NuvrelNote[] => {
    const savedBefore = new Map(before.pins.map((pin) => [pin.id, pin]));
    return next.pins.map((pin) => {
      const saved = savedBefore.get(pin.id);
      const creator = saved
        ? saved.createdByClientId
        : (findCreator(open, pin.id) ?? clientIfWritten(pin, clientId));
      return withCreator(pin, creator);
    });
  };

  const live = withCreator(next.live, settleLive(next.live));
  const pins = next.pins === before.pins ? next.pins : settlePins();
  const active =
    next.active.id === live.id
      ? live
      : (pins.find((pin) => pin.id === next.active.id) ??
        normalizeStandaloneActiveCreator(before, next.active, clientId));
  return { ...next, live, pins, active };
}

/** The creator of an active note that is neither live nor saved. */
export function normalizeStandaloneActiveCreator(
  before: LiveDocument,
  active: NuvrelNote,
  clientId: string,
): NuvrelNote {
  const known = [before.active, before.live, ...before.pins].find((note) => note.id === active.id);
  return withCreator(active, known ? known.createdByClientId : clientIfWritten(active, clientId));
}

/** The creator of a note that a client moves into the history. */
export function applyArchivedNoteCreatorOwnership(
  room: Pick<RoomDocumentState, "document" | "autoDeletedNotes">,
  entry: AutoDeletedNote,
  clientId: string,
): AutoDeletedNote {
  const { active, live, pins } = room.document;
  const archived = room.autoDeletedNotes.filter(({ id }) => id === entry.id).map(({ note }) => note);
  const creator = findCreator([...archived, active, live, ...pins], entry.note.id);
  const note = withCreator(entry.note, creator ?? clientIfWritten(entry.note, clientId));
  return note === entry.note ? entry : { ...entry, note };
}
