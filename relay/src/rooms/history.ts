import {
  type AutoDeletedNote,
  applyArchivedNoteCreatorOwnership,
  createId,
  createManualDeleteHistoryEntry,
  deleteAutoDeletedHistoryEntry,
  findNewNoteId,
  findNote,
  isSameButForColor,
  isValidLiveDocument,
  type NuvrelNote,
  restoreAutoDeletedHistory,
} from "@vantorel/protocol";
import { withOwnEntryId } from "../merging/deletedPins.js";
import type { RelayRoom } from "../model/room.js";
import type { RelayState } from "../relayState.js";
import { broadcast } from "./broadcast.js";
import { archiveEntry, changeRoom, replaceHistory } from "./changeRoom.js";
import { findShownHistory, isTooLarge, tellRestOfHistory } from "./messageSpace.js";

/** What became of a change to the history: "refused" changed nothing and is told to the client. */
export type HistoryOutcome = "applied" | "absent" | "refused";

/**
 * Brings a cleared or deleted pin back as the first saved one, under the wanted id where that is free. A window does so by
 * itself, under the id that follows from the entry: whoever asks for the same pin in that moment gets this one.
 */
export function restoreAutoDeletedNote(
  relay: RelayState,
  room: RelayRoom,
  historyId: string,
  requester: string,
  wantedId?: string,
): HistoryOutcome {
  const windowsId = findNewNoteId(historyId, (id) => !room.deletedPinIds.has(id));
  if (findNote(room.document, windowsId)) {
    const kept = deleteAutoDeletedHistoryEntry(room.autoDeletedNotes, historyId);
    if (kept) changeRoom(relay, room, replaceHistory(room, kept));
    announceRestored(room, historyId, windowsId, requester);
    return "applied";
  }
  const entry = room.autoDeletedNotes.find(({ id }) => id === historyId);
  if (!entry) return "absent";
  const now = relay.options.now();
  // What a group has deleted stays deleted under that id, whatever this room does, also while the group is closed.
  const isLost = relay.options.groupSync && room.deletedPinIds.has(wantedId ?? entry.note.id);
  const restoration = restoreAutoDeletedHistory(
    room.document,
    room.autoDeletedNotes,
    historyId,
    isLost ? createId("note", now) : wantedId,
    now,
  );
  if (!restoration) return "refused";
  const document = { ...restoration.document, version: room.document.version + 1 };
  if (!isValidLiveDocument(document) || isTooLarge(room, document)) return "refused";

  const restoredNoteId = restoration.restoredNote.id;
  changeRoom(relay, room, {
    document,
    deletedPinIds: new Set([...room.deletedPinIds].filter((id) => id !== restoredNoteId)),
    protectedRestoredPins: new Map(room.protectedRestoredPins).set(restoredNoteId, document.version),
    ...replaceHistory(room, restoration.autoDeletedNotes),
  });
  announceRestored(room, historyId, restoredNoteId, requester);
  return "applied";
}

function announceRestored(
  room: RelayRoom,
  historyId: string,
  restoredNoteId: string,
  updatedBy: string,
): void {
  const autoDeletedNotes = findShownHistory(room, "document");
  broadcast(
    room,
    {
      type: "history:restored",
      historyId,
      restoredNoteId,
      document: room.document,
      autoDeletedNotes,
      updatedBy,
    },
    ...tellRestOfHistory(room, autoDeletedNotes),
  );
}

/**
 * Takes a pin that a client has deleted into the history. The pin leaves the document with the client's next one, which
 * names it as deleted. Until then it isn't: others may be writing in it, and the client may never send that document.
 * Only a pin that was restored is, since documents from before that can't delete it.
 */
export function archiveAutoDeletedNote(
  relay: RelayState,
  room: RelayRoom,
  entry: AutoDeletedNote,
  requester: string,
): void {
  if (!room.consumedHistoryIds.has(entry.id) && !isFiledAlready(room, entry)) {
    const owned = applyArchivedNoteCreatorOwnership(room, entry, requester);
    const { deletedPinIds, ...history } = archiveEntry(room, withOwnEntryId(room, owned));
    const { id } = entry.note;
    const isKept = findNote(room.document, id) !== undefined && !room.protectedRestoredPins.has(id);
    changeRoom(relay, room, isKept ? history : { ...history, deletedPinIds });
  }
  // A client that repeats itself is answered again, or it would go on.
  announceHistory(room, "history:archived", entry.id, requester);
}

/**
 * Whether the history has this very version of a pin that others have deleted. The relay files what they hadn't seen,
 * and so does the window where it was written, which doesn't know yet. It may send another id for the note; the entry's
 * own still follows from the right one.
 */
function isFiledAlready({ document, autoDeletedNotes }: RelayRoom, { id, note, deletedAt }: AutoDeletedNote) {
  const isSameVersion = (other: NuvrelNote) =>
    createManualDeleteHistoryEntry(other, "default", deletedAt).id === id && isSameButForColor(other, note);
  return (
    findNote(document, note.id) === undefined &&
    autoDeletedNotes.some((known) => known.id !== id && isSameVersion(known.note))
  );
}

/** Deletes an entry for good. */
export function deleteAutoDeletedNote(
  relay: RelayState,
  room: RelayRoom,
  historyId: string,
  requester: string,
): HistoryOutcome {
  const kept = deleteAutoDeletedHistoryEntry(room.autoDeletedNotes, historyId);
  if (!kept) return "absent";
  changeRoom(relay, room, replaceHistory(room, kept));
  announceHistory(room, "history:deleted", historyId, requester);
  return "applied";
}

function announceHistory(
  room: RelayRoom,
  type: "history:archived" | "history:deleted",
  historyId: string,
  updatedBy: string,
): void {
  broadcast(room, { type, historyId, autoDeletedNotes: findShownHistory(room), updatedBy });
}
