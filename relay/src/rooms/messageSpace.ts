import {
  type AutoDeletedNote,
  fitsInMessage,
  type LiveDocument,
  MAX_SYNC_DOCUMENT_BYTES,
  rememberEach,
} from "@vantorel/protocol";
import { encodeDocument, writeDocument } from "./encodedDocument.js";
import type { RelayRoom } from "./room.js";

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
 * The room's history as clients are told of it: what fits into a message beside the document, the newest first. The rest
 * shows when there is room again.
 */
export function findShownHistory(room: RelayRoom): AutoDeletedNote[] {
  let free = MAX_SYNC_DOCUMENT_BYTES - encodeDocument(room, room.document).length;
  return room.autoDeletedNotes.filter((entry) => {
    const size = measureEntry(entry);
    if (size > free) return false;
    free -= size;
    return true;
  });
}
