import { type DocumentUpdateMessage, dropOldest } from "@vantorel/protocol";
import type { RelayRoom, RoomConnection } from "../rooms/room.js";
import type { Submitter } from "./createNoteJoins.js";
import type { DocumentUpdate } from "./reduceDocumentUpdate.js";
import { findWritingPlace, followWriting } from "./writingPlaces.js";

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
    welcomedAtVersion: connection.welcomedAtVersion,
    otherWindows: [...submissions.values()].flatMap((other) =>
      other !== last && other.connection.deviceId === deviceId ? other.document : [],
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
  submissions.delete(clientId);
  for (const other of submissions.values())
    other.writingPlace &&= followWriting(other.writingPlace, document, next, written);
  const writingPlace = written && findWritingPlace(next, written);
  submissions.set(clientId, { document: submitted, connection, writingPlace });
  dropOldest(submissions, MAX_SUBMISSIONS);
}
