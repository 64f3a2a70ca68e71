import {
  type AutoDeletedNote,
  addsContent,
  findNewNoteId,
  findNote,
  hasNuvrelNoteContent,
  type LiveDocument,
  type NoteRenames,
  type NuvrelNote,
} from "@vantorel/protocol";
import type { MergingRoom } from "./submissions.js";

/**
 * The notes that a submission, which started from `base`, calls by another id than the room is going to, be it that this one
 * counts as deleted, or that there is a live note already. The client learns that with the answer. Until then its submission
 * remembers it. Ids that notes have got before are none of that: `followNoteIds` sees to them first.
 */
export const findNoteRenames = (
  room: MergingRoom,
  incoming: LiveDocument,
  base: LiveDocument | undefined,
  deletedPinIds: ReadonlySet<string>,
): NoteRenames => {
  const continued = findSameLiveNote(room, incoming, base);
  return new Map([...continued, ...findReusedIds(room, incoming, base, deletedPinIds, continued)]);
};

/**
 * When two devices save the same live note at once, each begins a new one, and people go on writing there. There is only
 * one live note: whoever comes second means the first one's. So does who writes in one that is gone, be it that it was
 * empty when the room's group joined another, or that the timer has cleared it: in a group the next one has another id.
 */
function findSameLiveNote(
  { document: current, autoDeletedNotes, textHistory }: MergingRoom,
  incoming: LiveDocument,
  base: LiveDocument | undefined,
): NoteRenames {
  const [ours, theirs] = [current.live.id, incoming.live.id];
  if (!base || [base, incoming].some((document) => findNote(document, ours)) || findNote(current, theirs))
    return new Map();
  const isContinued = () =>
    textHistory.steps.some(({ noteId, formerId }) => noteId === ours && formerId === theirs);
  const isNew = !findNote(base, theirs);
  const isGone =
    base.live.id === theirs &&
    (!hasNuvrelNoteContent(base.live) || isCleared(autoDeletedNotes, theirs) || isContinued());
  return new Map(isNew || isGone ? [[theirs, ours]] : []);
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
  { document: current, autoDeletedNotes }: MergingRoom,
  incoming: LiveDocument,
  base: LiveDocument | undefined,
  deletedPinIds: ReadonlySet<string>,
  continued: NoteRenames,
): NoteRenames {
  const renames = new Map<string, string>();
  for (const note of [incoming.live, ...incoming.pins]) {
    if (!deletedPinIds.has(note.id)) continue;
    const known = findNote(current, note.id);
    // Whoever has had both of two notes knows that they are two.
    const others = [incoming, base, known && current].filter((document) => document !== undefined);
    const taken = new Set([...deletedPinIds, current.live.id, ...renames.values()]);
    const id = findNewNoteId(
      note.id,
      (next) => !taken.has(next) && !others.some((document) => findNote(document, next)),
    );
    const isSavedByOthers = findNote(current, id) !== undefined;
    // Who saves the live note wants to keep it.
    const isSaved =
      note !== incoming.live &&
      (known ? known === current.live : base?.live.id === note.id && isCleared(autoDeletedNotes, note.id));
    // Nobody deletes what he hasn't seen. The live note keeps its id when the timer has emptied it.
    const isKept = () =>
      base !== undefined &&
      known !== current.live &&
      !continued.has(note.id) &&
      isUnread(note, findNote(base, note.id), autoDeletedNotes);
    if (isSavedByOthers || (hasNuvrelNoteContent(note) && (isSaved || isKept()))) renames.set(note.id, id);
  }
  return renames;
}

/** Whether a deleted note has something that whoever deleted it hadn't seen, and that the history lacks. */
const isUnread = (note: NuvrelNote, seen: NuvrelNote | undefined, history: readonly AutoDeletedNote[]) =>
  addsContent(note, [seen, ...findArchived(history, note.id)]);

/**
 * The notes of one document that another one, which started from `base`, deletes, though others have written in them what its author
 * hasn't seen. They stay, under the next id: their own counts as deleted. A restored pin is deleted by its entry in the history, whoever
 * submits something next.
 */
export function findUnreadNotes(
  {
    autoDeletedNotes,
    protectedRestoredPins,
    deletedPinIds: deletedBefore,
  }: Pick<MergingRoom, "autoDeletedNotes" | "protectedRestoredPins" | "deletedPinIds">,
  current: LiveDocument,
  incoming: LiveDocument,
  base: LiveDocument,
  deletedPinIds: ReadonlySet<string>,
): NoteRenames {
  const { live, pins } = current;
  const archivedIds = [...protectedRestoredPins.keys()].filter((id) => deletedBefore.has(id));
  if (archivedIds.length === 0 && pins === incoming.pins && live.id === incoming.live.id) return new Map();
  const unread = [live, ...pins].filter((note) => {
    const isArchived = archivedIds.includes(note.id);
    if (!deletedPinIds.has(note.id) || (findNote(incoming, note.id) && !isArchived)) return false;
    const seen = isArchived ? findArchived(autoDeletedNotes, note.id)[0] : findNote(base, note.id);
    // Who has never seen it calls another note by that id, unless it is deleted already.
    return (seen || !deletedBefore.has(note.id)) && isUnread(note, seen, autoDeletedNotes);
  });
  // An earlier one may have been kept in that way: both go on.
  const isFree = (id: string) => !deletedPinIds.has(id) && !findNote(current, id);
  return new Map(unread.map(({ id }) => [id, findNewNoteId(id, isFree)]));
}

/** Whether the timer has cleared a note, as far as the history tells. */
export const isCleared = (history: readonly AutoDeletedNote[], noteId: string): boolean =>
  history.some(({ note, deletionReason }) => note.id === noteId && deletionReason !== "manual");

const findArchived = (history: readonly AutoDeletedNote[], noteId: string): NuvrelNote[] =>
  history.map(({ note }) => note).filter(({ id }) => id === noteId);
