import {
  type AutoDeletedNote,
  createNoteFinder,
  type DocumentUpdateMessage,
  findNote,
  findRenames,
  isLiveNoteContinued,
  type LiveDocument,
  NO_RENAMES,
  type NoteRenames,
  renameKeys,
  renameNotes,
} from "@vantorel/protocol";
import { isCleared } from "../merging/noteRenames.js";
import { type MergingInput, renameSubmission, type Submission } from "../merging/submissions.js";
import type { GroupSyncBridge } from "../model/group.js";
import type { RelayRoom } from "../model/room.js";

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
  const renames = findMovedNotes(room, message, last);
  if (renames.size === 0) return { room, message, last };
  const { document, baseDocument, deletedPinIds } = message;
  const present = (id: string) => renames.get(id) ?? id;
  const startedFrom = room.documentHistory.get(document.version);
  return {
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
    last: last && renameSubmission(last, renames),
  };
}

function findMovedNotes(
  { document: current, documentHistory, deletedPinIds, protectedRestoredPins, sharing }: RelayRoom,
  { document, baseDocument, deletedPinIds: deleted = [] }: DocumentUpdateMessage,
  last: Submission | undefined,
): NoteRenames {
  if (!sharing) return NO_RENAMES;
  const documents = [document, baseDocument, last?.document, documentHistory.get(document.version)].filter(
    (known) => known !== undefined,
  );
  return findRenames(
    [
      ...documents.flatMap((known) => listOtherIds(known, current)),
      ...deleted.filter((id) => !deletedPinIds.has(id)),
      // They are protected for as long as they are saved, and with each letter all ids of the group would be listed for them.
      ...[...protectedRestoredPins.keys()].filter((id) => !findNote(current, id)),
      ...(last?.renames.values() ?? []),
    ],
    (id) => sharing.bridge.findNoteId(id),
  );
}

/** Ids that the room may lack. Of thousands of pins, nearly all are where the room has them, if it isn't the same list. */
function listOtherIds({ live, pins }: LiveDocument, current: LiveDocument): string[] {
  const ids = live.id === current.live.id ? [] : [live.id];
  if (pins === current.pins) return ids;
  for (const [index, { id }] of pins.entries()) if (id !== current.pins[index]?.id) ids.push(id);
  return ids;
}

/** The new ids of notes that have another one now: when groups join or part, they get others. */
export function findNewIds(
  before: LiveDocument,
  after: LiveDocument,
  findNoteId: GroupSyncBridge["findNoteId"],
  history: readonly AutoDeletedNote[],
): NoteRenames {
  const findNow = createNoteFinder(after);
  const renames = new Map<string, string>();
  for (const [place, { id }] of [before.live, ...before.pins].entries()) {
    const present = findNow(id, place) ? id : findNoteId(id);
    if (present !== id) renames.set(id, present);
  }
  // Whoever is writing in a live note that the timer has cleared goes on in the next one, or in the pin that it was saved as.
  const { id } = before.live;
  const isGone = !findNow(id, 0) && isCleared(history, id);
  if (!renames.has(id) && (isLiveNoteContinued(before, after) || isGone)) renames.set(id, after.live.id);
  return renames;
}
