import {
  type AutoDeletedNote,
  fitsInMessage,
  type LiveDocument,
  MAX_SYNC_DOCUMENT_BYTES,
  type RelayMessage,
  rememberEach,
} from "@vantorel/protocol";
import { encodeDocument, writeDocument } from "../model/encodedDocument.js";
import type { RelayRoom } from "../model/room.js";

/**
 * A message that is too large ends the connection, and the next one begins with the same message. So nothing may get
 * into a room that its clients couldn't be told of.
 */

/** Whether the room's document would outgrow a message. One that was too large before may still shrink. */
export const isTooLarge = (room: RelayRoom, document: LiveDocument): boolean =>
  !fitsInMessage(document) &&
  encodeDocument(room, document).length > writeDocument(room.document).text.length;

const measureEntry = rememberEach((entry: AutoDeletedNote) => Buffer.byteLength(JSON.stringify(entry)));

/**
 * The room's history as clients are told of it: what fits into a message, the newest first, and with `document` into one
 * that tells the room's document, too.
 */
export function findShownHistory(room: RelayRoom, besides?: "document"): AutoDeletedNote[] {
  let free = MAX_SYNC_DOCUMENT_BYTES - (besides ? encodeDocument(room, room.document).length : 0);
  return room.autoDeletedNotes.filter((entry) => {
    const size = measureEntry(entry);
    if (size > free) return false;
    free -= size;
    return true;
  });
}

/** Follows a message that tells the document and this much of the history: on a full board, what had no place in it. */
export function tellRestOfHistory(room: RelayRoom, told: readonly AutoDeletedNote[]): RelayMessage[] {
  const autoDeletedNotes = findShownHistory(room);
  return autoDeletedNotes.length > told.length ? [{ type: "history:updated", autoDeletedNotes }] : [];
}
