import {
  type AutoDeletedNote,
  createNoteFinder,
  type DocumentUpdateMessage,
  findNote,
  isLiveNoteContinued,
  type LiveDocument,
  newNoteIds,
} from "@vantorel/protocol";
import type { MergingRoom } from "../merging/findBase.js";
import { composeRenames, type NoteRenames, renameKeys, renameNotes } from "../merging/noteRenames.js";
import { renameSubmission, type Submission } from "../merging/submissions.js";
import type { GroupSyncBridge } from "../model/group.js";
import type { RelayRoom } from "../model/room.js";

/** A submission, and what it will be merged with. */
interface MergingInput {
  room: MergingRoom;
  message: DocumentUpdateMessage;
  last?: Submission;
  /** Ids by which the client knows notes and the group doesn't, each with the present one. */
  ownIds?: NoteRenames;
}

/**
 * When groups join or part, notes get other ids. A client that was writing at that moment goes on under the former ones
 * until it has an answer, and what the room remembers of it has them too. Here all get the present ids, or the same words
 * would be there in several notes.
 */
export function followNoteIds(
  room: RelayRoom,
  message: DocumentUpdateMessage,
  last: Submission | undefined,
): MergingInput {
  const { renames, ownIds } = findRenames(room, message, last);
  if (renames.size === 0) return { room, message, last };
  const { document, baseDocument, deletedPinIds } = message;
  const present = (id: string) => renames.get(id) ?? id;
  const startedFrom = room.documentHistory.get(document.version);
  return {
    ownIds,
    room: {
      ...room,
      documentHistory: new Map(startedFrom && [[document.version, renameNotes(startedFrom, renames)]]),
      protectedRestoredPins: renameKeys(room.protectedRestoredPins, renames),
    },
    message: {
      ...message,
      document: renameNotes(document, renames),
      ...(baseDocument && { baseDocument: renameNotes(baseDocument, renames) }),
      ...(deletedPinIds && { deletedPinIds: deletedPinIds.map(present) }),
    },
    last: last && {
      ...renameSubmission(last, renames),
      renames: last.renames && new Map([...last.renames].map(([from, to]) => [present(from), present(to)])),
    },
  };
}

/** The submission as its client will go on with it, also where the next message no longer tells what its ids follow from. */
export const rememberOwnIds = (submission: Submission, ownIds: NoteRenames = new Map()): Submission =>
  ownIds.size === 0 ? submission : { ...submission, renames: composeRenames(ownIds, submission.renames) };

function findRenames(
  { document: current, documentHistory, deletedPinIds, protectedRestoredPins, meshBridge }: RelayRoom,
  { document, baseDocument, deletedPinIds: deleted = [] }: DocumentUpdateMessage,
  last: Submission | undefined,
): { renames: NoteRenames; ownIds: NoteRenames } {
  const [renames, ownIds] = [new Map<string, string>(), new Map<string, string>()];
  if (!meshBridge) return { renames, ownIds };
  const documents = [document, baseDocument, last?.document, documentHistory.get(document.version)].filter(
    (known) => known !== undefined,
  );
  for (const id of [
    ...documents.flatMap((known) => listOtherIds(known, current)),
    ...deleted.filter((deletedId) => !deletedPinIds.has(deletedId)),
    // They are protected for as long as they are saved, and with each letter all ids of the group would be listed for them.
    ...[...protectedRestoredPins.keys()].filter((id) => !findNote(current, id)),
    ...(last?.renames?.values() ?? []),
  ]) {
    const present = meshBridge.findNoteId(id);
    if (present !== id) renames.set(id, present);
  }
  for (const { live } of documents) {
    const present = renames.get(live.id);
    if (present === undefined) continue;
    // When the timer has cleared it, its client goes on under the id that follows from the one it knows.
    const next = newNoteIds(live.id).next().value;
    // Unless that was here, too, before the notes got other ids.
    if (meshBridge.findNoteId(next) === next && !findNote(current, next))
      ownIds.set(next, newNoteIds(present).next().value);
  }
  return { renames: new Map([...renames, ...ownIds]), ownIds };
}

/** Ids that the room may lack. Of thousands of pins, nearly all are where the room has them, if it isn't the same list. */
function listOtherIds({ live, pins }: LiveDocument, current: LiveDocument): string[] {
  const ids = live.id === current.live.id ? [] : [live.id];
  if (pins === current.pins) return ids;
  for (const [index, { id }] of pins.entries()) if (id !== current.pins[index]?.id) ids.push(id);
  return ids;
}

/** Of each note that has another id now, the one it had: when groups join or part, notes get others. */
export function findFormerIds(
  before: LiveDocument,
  after: LiveDocument,
  findNoteId: GroupSyncBridge["findNoteId"],
  history: readonly AutoDeletedNote[],
): ReadonlyMap<string, string> {
  const findNow = createNoteFinder(after);
  const formerIds = new Map<string, string>();
  for (const [place, { id }] of [before.live, ...before.pins].entries()) {
    const present = findNow(id, place) ? id : findNoteId(id);
    if (present !== id) formerIds.set(present, id);
  }
  const isMoved = [...formerIds.values()].includes(before.live.id);
  // Whoever is writing in a live note that the timer has cleared goes on in the next one.
  const isCleared = () =>
    before.live.id !== after.live.id &&
    history.some(({ note, deletionReason }) => note.id === before.live.id && deletionReason !== "manual");
  if (!isMoved && (isLiveNoteContinued(before, after) || isCleared()))
    formerIds.set(after.live.id, before.live.id);
  return formerIds;
}
