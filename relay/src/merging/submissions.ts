import { type DocumentUpdateMessage, dropOldest, type LiveDocument } from "@vantorel/protocol";
import type { RelayRoom, RoomConnection, Submission } from "../rooms/room.js";
import type { Submitter } from "./createNoteJoins.js";
import { findNote } from "./findNote.js";
import type { DocumentUpdate } from "./reduceDocumentUpdate.js";
import { findWritingPlace, followWriting, type WritingPlace } from "./writingPlaces.js";

/** More than the windows and phones of one group. */
const MAX_SUBMISSIONS = 16;

/**
 * What the room knows of a client that submits a document. One that lost its connection sends once more what it
 * hasn't seen confirmed, unless it has lost its own base: then it may have come from another room.
 */
export function describeSubmitter(
  { submissions }: RelayRoom,
  connection: RoomConnection,
  { unknownBase }: DocumentUpdateMessage,
): Submitter {
  const { clientId, deviceId } = connection.peer;
  const last = submissions.get(clientId);
  const isOwn = last !== undefined && (last.connection === connection || !unknownBase);
  return {
    lastSubmitted: isOwn ? last.document : undefined,
    writingPlace: isOwn ? last.writingPlace : undefined,
    otherWindows: [...submissions.values()].flatMap((other) =>
      other !== last && other.deviceId === deviceId ? other.document : [],
    ),
  };
}

/**
 * Notes an accepted submission, and where everybody else's writing stands after it. Call it while the room still has
 * its earlier document.
 */
export function rememberSubmission(
  { submissions, document }: RelayRoom,
  connection: RoomConnection,
  { document: next, submitted, written }: DocumentUpdate,
): void {
  const { clientId } = connection.peer;
  for (const [id, other] of submissions) {
    const writingPlace = other.writingPlace && followWriting(other.writingPlace, document, next, written);
    submissions.set(id, { ...other, writingPlace });
  }
  const writingPlace = written
    ? findWritingPlace(next, written)
    : keepWritingPlace(submissions.get(clientId), submitted);
  submissions.delete(clientId);
  submissions.set(clientId, { document: submitted, deviceId: connection.deviceId, connection, writingPlace });
  dropOldest(submissions, MAX_SUBMISSIONS);
}

/** Who sends once more what the room has already goes on writing in the same place. */
function keepWritingPlace(last: Submission | undefined, submitted: LiveDocument): WritingPlace | undefined {
  const place = last?.writingPlace;
  const isSame =
    place && findNote(last!.document, place.noteId)?.text === findNote(submitted, place.noteId)?.text;
  return isSame ? place : undefined;
}
