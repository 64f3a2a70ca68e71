import type { AutoDeletedNote, LiveDocument } from "../document/types.js";

/** History ids that a room remembers after they left. */
export const MAX_HISTORY_TOMBSTONES = 256;
/** Earlier documents that clients may still name as their base. */
export const MAX_DOCUMENT_HISTORY = 16;

/** The part of a room that the rules of its document read and change. Sets and maps run from oldest to newest. */
export interface RoomDocumentState {
  document: LiveDocument;
  /** Version to document. */
  documentHistory: Map<number, LiveDocument>;
  /** Newest first. */
  autoDeletedNotes: AutoDeletedNote[];
  /** Ids that left the history or never made it in; neither the timer nor a client adds them again. */
  consumedHistoryIds: Set<string>;
  /** Saved pins that are deleted for good. */
  deletedPinIds: ReadonlySet<string>;
  /** Saved pin restored from the history to the document version of that moment. */
  protectedRestoredPins: Map<string, number>;
}

/** Marks a history id as gone, the newest of all. */
export function rememberConsumedHistoryId(
  room: Pick<RoomDocumentState, "consumedHistoryIds">,
  historyId: string,
): void {
  room.consumedHistoryIds.delete(historyId);
  room.consumedHistoryIds.add(historyId);
  dropOldest(room.consumedHistoryIds, MAX_HISTORY_TOMBSTONES);
}

/** Sets the room's history. What left it, and what was attempted but didn't get in, is consumed. */
export function replaceRoomHistory(
  room: Pick<RoomDocumentState, "autoDeletedNotes" | "consumedHistoryIds">,
  next: AutoDeletedNote[],
  attemptedIds: readonly string[] = [],
): void {
  const kept = new Set(next.map((entry) => entry.id));
  for (const id of [...room.autoDeletedNotes.map((entry) => entry.id), ...attemptedIds]) {
    if (!kept.has(id)) rememberConsumedHistoryId(room, id);
  }
  room.autoDeletedNotes = next;
}

/** Puts the room's document into its window of versions. */
export function rememberDocumentVersion(room: Pick<RoomDocumentState, "document" | "documentHistory">): void {
  const { document, documentHistory } = room;
  documentHistory.delete(document.version);
  documentHistory.set(document.version, document);
  dropOldest(documentHistory, MAX_DOCUMENT_HISTORY);
}

/** Sets and maps keep the order in which their members came. */
export function dropOldest<Key>(members: Set<Key> | Map<Key, unknown>, maximum: number): void {
  for (const key of members.keys()) {
    if (members.size <= maximum) return;
    members.delete(key);
  }
}
