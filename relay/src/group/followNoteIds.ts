import {
  createNoteFinder,
  type DocumentUpdateMessage,
  findNote,
  type LiveDocument,
  newNoteIds,
} from "@vantorel/protocol";
import type { MergingRoom } from "../merging/findBase.js";
import { type NoteRenames, renameNotes } from "../merging/noteRenames.js";
import type { Submission } from "../merging/submissions.js";
import type { RelayRoom } from "../rooms/room.js";
import type { GroupSyncBridge } from "../services/group.js";

/** A submission, and what it will be merged with. */
interface MergingInput {
  room: MergingRoom;
  message: DocumentUpdateMessage;
  last?: Submission;
  /** Former ids in the message, each with the present one. */
  formerIds?: NoteRenames;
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
  const renames = findRenames(room, message, last);
  if (renames.size === 0) return { room, message, last };
  const { document, baseDocument, deletedPinIds } = message;
  const present = (id: string) => renames.get(id) ?? id;
  const startedFrom = room.documentHistory.get(document.version);
  return {
    formerIds: renames,
    room: {
      ...room,
      documentHistory: new Map(startedFrom && [[document.version, renameNotes(startedFrom, renames)]]),
      protectedRestoredPins: renameKeys(room.protectedRestoredPins, present),
    },
    message: {
      ...message,
      document: renameNotes(document, renames),
      ...(baseDocument && { baseDocument: renameNotes(baseDocument, renames) }),
      ...(deletedPinIds && { deletedPinIds: deletedPinIds.map(present) }),
    },
    last: last && {
      ...last,
      document: renameNotes(last.document, renames),
      origins: renameKeys(last.origins, present),
      written: renameKeys(last.written, present),
      renames: last.renames && new Map([...last.renames].map(([from, to]) => [present(from), present(to)])),
    },
  };
}

/**
 * The submission as the client will go on with it: under the former ids, also where its next message no longer has what
 * they follow from.
 */
export function rememberFormerIds(submission: Submission, formerIds: NoteRenames = new Map()): Submission {
  const { renames } = submission;
  if (!renames) return submission;
  const former = [...formerIds].flatMap(([from, to]) =>
    renames.has(to) ? [[from, renames.get(to)!] as const] : [],
  );
  return former.length > 0 ? { ...submission, renames: new Map([...renames, ...former]) } : submission;
}

const renameKeys = <Value>(map: ReadonlyMap<string, Value>, present: (id: string) => string) =>
  new Map([...map].map(([id, value]) => [present(id), value]));

function findRenames(
  { document: current, documentHistory, deletedPinIds, protectedRestoredPins, meshBridge }: RelayRoom,
  { document, baseDocument, deletedPinIds: deleted = [] }: DocumentUpdateMessage,
  last: Submission | undefined,
): NoteRenames {
  const renames = new Map<string, string>();
  if (!meshBridge) return renames;
  const look = (id: string) => {
    const present = meshBridge.findNoteId(id);
    if (present !== id) renames.set(id, present);
    return present;
  };
  const lookAtLive = (id: string) => {
    const present = look(id);
    // When the timer has cleared it, its client goes on under the id that follows from the one it knows.
    const next = newNoteIds(id).next().value;
    // Unless that was here, too, before the notes got other ids.
    if (present !== id && look(next) === next && !findNote(current, next))
      renames.set(next, newNoteIds(present).next().value);
  };
  const lookIn = ({ live, pins }: LiveDocument) => {
    if (live.id !== current.live.id) lookAtLive(live.id);
    // Of thousands of pins, nearly all are where the room has them, if it isn't the same list.
    if (pins === current.pins) return;
    for (const [index, { id }] of pins.entries()) if (id !== current.pins[index]?.id) look(id);
  };
  for (const known of [document, baseDocument, last?.document, documentHistory.get(document.version)])
    if (known) lookIn(known);
  for (const id of deleted) if (!deletedPinIds.has(id)) look(id);
  for (const id of protectedRestoredPins.keys()) look(id);
  for (const id of last?.renames?.values() ?? []) look(id);
  return renames;
}

/** Of each note that has another id now, the one it had: when groups join or part, notes get others. */
export function findFormerIds(
  before: LiveDocument,
  after: LiveDocument,
  findNoteId: GroupSyncBridge["findNoteId"],
): ReadonlyMap<string, string> {
  const findNow = createNoteFinder(after);
  return new Map(
    [before.live, ...before.pins].flatMap(({ id }, place) => {
      const present = findNow(id, place) ? id : findNoteId(id);
      return present === id ? [] : [[present, id]];
    }),
  );
}
