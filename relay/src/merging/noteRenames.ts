import {
  createAutoDeleteEntryId,
  findNewNoteId,
  findNote,
  hasNuvrelNoteContent,
  type LiveDocument,
  type NoteRenames,
  type NuvrelNote,
  newNoteIds,
  type RoomDocumentState,
} from "@vantorel/protocol";
import type { TextHistory } from "./textHistory.js";

type RenamingRoom = Readonly<RoomDocumentState> & { readonly textHistory: TextHistory };

/**
 * The notes that a submission, which started from `base`, calls by another id than the room is going to, be it that this one
 * counts as deleted, or that there is a live note already. The client learns that with the answer. Until then its submission
 * remembers it. When groups join or part, the group gives notes new ids, too, but then whatever was said of a former id holds
 * for the new one: `followNoteIds` sees to that first.
 */
export const findNoteRenames = (
  room: RenamingRoom,
  incoming: LiveDocument,
  base: LiveDocument | undefined,
  deletedPinIds: ReadonlySet<string>,
): NoteRenames =>
  new Map([...findSameLiveNote(room, incoming, base), ...findReusedIds(room, incoming, base, deletedPinIds)]);

/**
 * When two devices save the same live note at once, each begins a new one, and people go on writing there. There is only
 * one live note: whoever comes second means the first one's. So does who writes in one that is gone, be it that it was
 * empty when the room's group joined another, or that the timer has cleared it: in a group the next one has another id.
 */
function findSameLiveNote(
  { document: current, autoDeletedNotes, textHistory }: RenamingRoom,
  incoming: LiveDocument,
  base: LiveDocument | undefined,
): NoteRenames {
  const [ours, theirs] = [current.live.id, incoming.live.id];
  if (!base || [base, incoming].some((document) => findNote(document, ours)) || findNote(current, theirs))
    return new Map();
  const isCleared = () =>
    autoDeletedNotes.some(({ note, deletionReason }) => note.id === theirs && deletionReason !== "manual");
  const isContinued = () =>
    textHistory.steps.some(({ noteId, formerId }) => noteId === ours && formerId === theirs);
  const isNew = !findNote(base, theirs);
  const isGone =
    base.live.id === theirs && (!hasNuvrelNoteContent(base.live) || isCleared() || isContinued());
  return new Map(isNew || isGone ? [[theirs, ours]] : []);
}

/**
 * A client that hears that its live note was cleared, and saves what it has written since, does so under the next id. That
 * follows from the one in the document that it `sent`, whatever its group calls the note by now: `liveId`. So its next
 * submission may mean the same note by either, unless there is a note of that next id already.
 */
export function followNextId(
  renames: NoteRenames,
  sent: LiveDocument,
  liveId: string,
  current: LiveDocument,
): NoteRenames {
  const present = renames.get(liveId);
  if (present === undefined) return renames;
  const next = newNoteIds(sent.live.id).next().value;
  const isTaken = [current, sent].some((document) => findNote(document, next));
  return isTaken ? renames : new Map([...renames, [next, present]]);
}

/**
 * The notes of a submission that need another id since theirs counts as deleted; hardly ever any.
 *
 * When the timer clears a note, its content goes to the history and its id counts as deleted. Yet the emptied note keeps
 * that id, and people go on writing in it, here or on a device that doesn't know yet. Such text would vanish as soon as it
 * is in a saved pin. So the note gets a new id, once and for everybody: every later submission that still calls it by the
 * old one means the same note. The deletion itself must stay, since clients repeat the deletions that they know.
 */
function findReusedIds(
  room: Readonly<RoomDocumentState>,
  incoming: LiveDocument,
  base: LiveDocument | undefined,
  deletedPinIds: ReadonlySet<string>,
): NoteRenames {
  const current = room.document;
  const renames = new Map<string, string>();
  for (const note of [incoming.live, ...incoming.pins]) {
    if (!deletedPinIds.has(note.id)) continue;
    // Whoever has had both knows that they are two.
    const isFree = (id: string) =>
      ![incoming, base].some((document) => document && findNote(document, id)) &&
      ![...renames.values()].includes(id);
    const known = findNote(current, note.id);
    const earlierId = known ? undefined : findEarlierId(current, note.id, deletedPinIds, isFree);
    const isSavedSince =
      note !== incoming.live && (known === current.live || isWrittenAfterClearing(room, note, base));
    const renamed = earlierId ?? (isSavedSince ? findNewId(current, note, deletedPinIds, isFree) : undefined);
    if (renamed) renames.set(note.id, renamed);
  }
  return renames;
}

/** The new id under which someone has saved the note already. */
function findEarlierId(
  { pins }: LiveDocument,
  noteId: string,
  deletedPinIds: ReadonlySet<string>,
  isFree: (id: string) => boolean,
): string | undefined {
  for (const id of newNoteIds(noteId)) {
    const isSaved = pins.some((pin) => pin.id === id);
    if (isSaved && isFree(id)) return id;
    if (!isSaved && !deletedPinIds.has(id)) return undefined;
  }
}

function findNewId(
  current: LiveDocument,
  note: NuvrelNote,
  deletedPinIds: ReadonlySet<string>,
  isFree: (id: string) => boolean,
): string | undefined {
  if (!hasNuvrelNoteContent(note)) return undefined;
  return findNewNoteId(note.id, (id) => !deletedPinIds.has(id) && !findNote(current, id) && isFree(id));
}

/**
 * Whether a pin that the timer cleared holds something that is neither in the history nor a stale copy. A pin that
 * was deleted by hand stays deleted, whatever others were writing in it.
 */
function isWrittenAfterClearing(
  { autoDeletedNotes, consumedHistoryIds }: Readonly<RoomDocumentState>,
  pin: NuvrelNote,
  base: LiveDocument | undefined,
): boolean {
  const entryPrefix = createAutoDeleteEntryId(pin.id, 0).slice(0, -1);
  const historyIds = [...autoDeletedNotes.map(({ id }) => id), ...consumedHistoryIds];
  if (!base || !historyIds.some((id) => id.startsWith(entryPrefix))) return false;
  const copies = [findNote(base, pin.id), ...autoDeletedNotes.map(({ note }) => note)];
  return !copies.some(
    (copy) =>
      copy?.id === pin.id &&
      copy.text === pin.text &&
      copy.attachments.length === pin.attachments.length &&
      copy.drawings.length === pin.drawings.length,
  );
}

/** Of the notes that `renameNotes` gives new ids, the former ones. */
export const findRenamed = (document: LiveDocument, renames: NoteRenames): ReadonlyMap<string, string> =>
  new Map(
    [...renames].flatMap(([from, to]) =>
      findNote(document, from) && !findNote(document, to) ? [[to, from] as const] : [],
    ),
  );
