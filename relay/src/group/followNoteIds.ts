import {
  type AutoDeletedNote,
  createNoteFinder,
  type DocumentUpdateMessage,
  findFreeRenames,
  findNote,
  findRenames,
  haveCommonLetters,
  isLiveNoteContinued,
  type LiveDocument,
  NO_RENAMES,
  type NoteRenames,
  type NuvrelNote,
  newNoteIds,
  renameKeys,
  renameNotes,
} from "@vantorel/protocol";
import { isCleared } from "../merging/noteRenames.js";
import { type MergingInput, renameSubmission, type Submission } from "../merging/submissions.js";
import { findPresentLetters, followNote } from "../merging/textHistory.js";
import type { GroupSyncBridge } from "../model/group.js";
import type { RelayRoom } from "../model/room.js";

/**
 * Notes get other ids when groups join or part, and when somebody saves or deletes one in which others are writing. A client
 * goes on under the former ones until it has an answer, and what the room remembers of it has them too. Here all get the
 * present ids, or the same words would be there in several notes.
 */
export function followNoteIds(
  room: RelayRoom,
  message: DocumentUpdateMessage,
  last: Submission | undefined,
): MergingInput {
  const renames = findMovedNotes(room, message, last);
  if (renames.size === 0) return { room, message, last };
  const { document, baseDocument } = message;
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
    },
    last: last && renameSubmission(last, renames),
    moved: renames,
    joined: new Map([...renames].filter(([id, next]) => findGroupId(room, id) !== next)),
  };
}

/** The ids that notes have got since the client heard of them. */
function findMovedNotes(
  room: RelayRoom,
  { document, baseDocument, deletedPinIds: deleted = [] }: DocumentUpdateMessage,
  last: Submission | undefined,
): NoteRenames {
  const { document: current, documentHistory, deletedPinIds, protectedRestoredPins } = room;
  const startedFrom = documentHistory.get(document.version);
  const documents = [document, baseDocument, last?.document, startedFrom].filter(
    (known) => known !== undefined,
  );
  // What the client means by such an id has been found out before.
  const ownIds = last?.document.version === document.version ? last.renames : NO_RENAMES;
  const findPresent = (id: string) => (ownIds.has(id) ? id : findPresentId(room, id, document.version, last));
  const moved = findRenames(
    // Once somebody has saved a pin, each document lists thousands, nearly all of them the same.
    new Set([
      ...documents.flatMap((known) => listOtherIds(known, current)),
      ...deleted.filter((id) => !deletedPinIds.has(id)),
      // They are protected for as long as they are saved, and with each letter all ids of the group would be listed for them.
      ...[...protectedRestoredPins.keys()].filter((id) => !findNote(current, id)),
      ...(last?.renames.values() ?? []),
    ]),
    findPresent,
  );
  // Where two of the client's notes have become one, the same one of them gets its id in all that he has sent.
  const known = moved.size === 0 ? [] : [document, baseDocument, last?.document];
  const renames = known.reduce(
    (free, own) => (own ? findFreeRenames(renameNotes(own, ownIds), free) : free),
    moved,
  );
  const base = baseDocument ?? startedFrom;
  if (!base || findNote(document, base.live.id)) return renames;
  const { live } = base;
  // Who saves a live note that counts as deleted gives it the next id. It is the same note, as is one that others have saved so.
  const nextId = newNoteIds(live.id).next().value;
  if (findNote(base, nextId) || !document.pins.some(({ id }) => id === nextId)) return renames;
  const savedId = [nextId, live.id].map(findPresent).find((id) => findNote(current, id)) ?? nextId;
  const ids = [live.id, renames.get(live.id) ?? live.id, nextId].filter((id) => id !== savedId);
  return new Map([...renames, ...ids.map((id) => [id, savedId] as const)]);
}

/** A room without a group has given its notes all their ids itself. */
const findGroupId = ({ sharing }: RelayRoom, id: string): string => sharing?.bridge.findNoteId(id) ?? id;

/** The id that a note of an earlier version has by now, as far as the room or its group knows. */
function findPresentId(
  room: RelayRoom,
  formerId: string,
  version: number,
  last: Submission | undefined,
): string {
  const { document, textHistory } = room;
  const follow = (id: string): string | undefined => {
    const followed = followNote(textHistory, id, version).id;
    return followed !== id && document.pins.some((pin) => pin.id === followed) ? followed : undefined;
  };
  // Of two notes that were the same one, only one goes on. It has the other one's letters, and others may have had some of them.
  const findByLetters = (id: string, likelyId?: string): string | undefined => {
    const letters = last?.letters.get(id) ?? followNote(textHistory, id, version).letters;
    const hasThem = (note: NuvrelNote) => haveCommonLetters(findPresentLetters(textHistory, note), letters!);
    if (!letters) return undefined;
    const notes = [document.live, ...document.pins];
    return (notes.find((note) => note.id === likelyId && hasThem(note)) ?? notes.find(hasThem))?.id;
  };
  const followed = follow(formerId);
  // A live note that the timer has cleared goes on in the next one, until it turns out that somebody has saved it.
  if (followed) return findByLetters(formerId, followed) ?? followed;
  const known = findGroupId(room, formerId);
  // Once somebody has saved a pin, thousands come by here. To look through all pins for each of them takes 45 ms.
  if (createNoteFinder(document)(known, 0)) return known;
  // The group's id may be a former one by now, too.
  return findByLetters(formerId) ?? follow(known) ?? findByLetters(known) ?? known;
}

/** Ids that the room may lack. Of thousands of pins, nearly all are where the room has them, if it isn't the same list. */
function listOtherIds({ live, pins }: LiveDocument, current: LiveDocument): string[] {
  const ids = live.id === current.live.id ? [] : [live.id];
  if (pins === current.pins) return ids;
  for (const [index, { id }] of pins.entries()) if (id !== current.pins[index]?.id) ids.push(id);
  return ids;
}

/**
 * The new ids of notes that have another one now: when groups join or part, they get others. `hasLiveLetters` tells the pins that
 * have a letter of the former live note.
 */
export function findNewIds(
  before: LiveDocument,
  after: LiveDocument,
  findNoteId: GroupSyncBridge["findNoteId"],
  history: readonly AutoDeletedNote[],
  hasLiveLetters: (pin: NuvrelNote) => boolean,
): NoteRenames {
  const findNow = createNoteFinder(after);
  const renames = new Map<string, string>();
  for (const [place, { id }] of [before.live, ...before.pins].entries()) {
    const present = findNow(id, place) ? id : findNoteId(id);
    if (present !== id) renames.set(id, present);
  }
  const { id } = before.live;
  if (renames.has(id) || findNow(id, 0)) return renames;
  // Whoever is writing in a live note that the timer has cleared goes on in the pin that it was saved as, else in the next one.
  const saved = after.pins.find(hasLiveLetters);
  const isContinued = isLiveNoteContinued(before, after) || isCleared(history, id);
  if (saved || isContinued) renames.set(id, (saved ?? after.live).id);
  return renames;
}
