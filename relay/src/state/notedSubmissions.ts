import { isValidLiveDocument, type LiveDocument } from "@vantorel/protocol";
import { findNote } from "../merging/findNote.js";
import type { WritingPlace } from "../merging/writingPlaces.js";
import type { RelayRoom, Submission } from "../rooms/room.js";
import { applyDifference, findDifference } from "./difference.js";

/**
 * What a client submitted last, as the change log tells it: by its difference to the room's document, which is mostly a
 * few numbers, or by null where the log has told it before. Lists, since this is written at every keystroke: with names
 * it takes twice the time.
 */
type NotedSubmission = [clientId: string, deviceId: string, place: NotedPlace | null, difference: unknown];

/** Without the text, which is the room's. */
type NotedPlace = [noteId: string, own: number, shared: number, ...seen: [version: number, offset: number][]];

/**
 * The submissions that may be told: none while a change waits for the group. After a kill the room shows what the group
 * has, and a client that sends again what is missing there must not be taken for one that changed nothing.
 */
export const settledSubmissions = (room: RelayRoom): RelayRoom["submissions"] =>
  room.meshBroadcasts ? new Map() : room.submissions;

/** The room's submissions as JSON. The log has told the documents in `noted` before. */
export function encodeSubmissions(room: RelayRoom, noted?: ReadonlySet<LiveDocument>): string {
  const { document } = room;
  const list: NotedSubmission[] = [];
  for (const [clientId, { document: submitted, deviceId, writingPlace }] of settledSubmissions(room)) {
    const difference = noted?.has(submitted) ? null : (findDifference(document, submitted) ?? {});
    list.push([clientId, deviceId, describePlace(writingPlace, document), difference]);
  }
  return JSON.stringify(list);
}

function describePlace(place: WritingPlace | undefined, document: LiveDocument): NotedPlace | null {
  if (!place || findNote(document, place.noteId)?.text !== place.text) return null;
  return [place.noteId, place.own, place.shared, ...place.seen];
}

const isNoted = (value: unknown): value is NotedSubmission =>
  Array.isArray(value) && (value[2] === null || isPlace(value[2]));

const isPlace = (value: unknown): value is NotedPlace =>
  Array.isArray(value) && value.slice(3).every((seen) => Array.isArray(seen));

/** By client id, with the whole document in place of its difference. */
type ToldSubmissions = ReadonlyMap<string, NotedSubmission>;

/** What the log has told after one more note of it; `document` is the room's by then. */
export function followSubmissions(earlier: unknown, noted: unknown, document: unknown): ToldSubmissions {
  const told: ToldSubmissions = earlier instanceof Map ? earlier : new Map();
  if (!Array.isArray(noted)) return told;
  return new Map(
    noted.filter(isNoted).map(([clientId, deviceId, place, difference]) => {
      const submitted =
        difference === null ? told.get(clientId)?.[3] : [applyDifference(document, difference)];
      return [clientId, [clientId, deviceId, place, submitted]];
    }),
  );
}

/** The submissions to a room that has this document now, from all that the log has told. */
export function readSubmissions(told: unknown, document: LiveDocument): Map<string, Submission> {
  const submissions = new Map<string, Submission>();
  if (!(told instanceof Map)) return submissions;
  for (const [clientId, deviceId, place, difference] of (told as ToldSubmissions).values()) {
    const submitted = applyDifference(undefined, difference);
    if (isValidLiveDocument(submitted))
      submissions.set(clientId, { document: submitted, deviceId, writingPlace: readPlace(place, document) });
  }
  return submissions;
}

function readPlace(place: NotedPlace | null, document: LiveDocument): WritingPlace | undefined {
  if (!place) return undefined;
  const [noteId, own, shared, ...seen] = place;
  const text = findNote(document, noteId)?.text;
  return text === undefined ? undefined : { noteId, own, shared, text, seen: new Map(seen) };
}
