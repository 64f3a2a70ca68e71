import {
  type AutoDeletedNote,
  applyPinTombstones,
  expireAutoClear,
  getAutoClearSeconds,
  hasSameItems,
  type LiveDocument,
  mergeAutoDeletedNotes,
  mergePinTombstonesStrict,
  type RoomDocumentState,
  rememberDocumentVersion,
  replaceRoomHistory,
} from "@vantorel/protocol";
import { dropOutgrownClears, withOwnEntryId } from "../merging/deletedPins.js";
import { followTexts, type KnownLetters } from "../merging/textHistory.js";
import { messageOf } from "../model/describeFailure.js";
import type { RelayRoom } from "../model/room.js";
import type { RelayState } from "../relayState.js";
import { PERSISTENCE_RETRY_MS, schedulePersistence } from "../state/persistence.js";
import { findAutoClearDeadline } from "./autoClearDeadline.js";
import { broadcast } from "./broadcast.js";
import { describeDocument } from "./describeRoom.js";
import { forgetDeletedNotes } from "./forgetDeletedNotes.js";
import { findShownHistory } from "./messageSpace.js";

/** The longest delay that a timer can take; with a longer one it would fire at once, again and again. */
export const MAX_TIMER_DELAY_MS = 2 ** 31 - 1;

/**
 * The one door for a room's document and what belongs to it; what the change lacks stays as it is. Afterwards the new
 * version is remembered, its timer is armed, and everything is noted on the disk: whatever clients are told of the room
 * from then on outlives the process. `texts` has what the caller knows of them.
 */
export function changeRoom(
  relay: RelayState,
  room: RelayRoom,
  change: Partial<RoomDocumentState>,
  texts?: KnownLetters,
): void {
  const document = change.document && dropIdleDeadline(withOwnVersion(change.document, room));
  const groupBase = findGroupBase(relay, room);
  const { autoDeletedNotes: historyBefore } = room;
  const textHistory = followTexts(
    room.textHistory,
    room.document,
    document ?? room.document,
    texts,
    relay.options.computer,
  );
  Object.assign(room, keepKnown(room, change), document && { document }, { textHistory });
  if (document) {
    rememberDocumentVersion(room);
    scheduleAutoDelete(relay, room);
  }
  room.groupBase = groupBase;
  forgetDeletedNotes(room, historyBefore);
  schedulePersistence(relay);
}

/** With each letter come all deletions and restored pins. As the same lists, they aren't encoded for the disk with it. */
function keepKnown(room: RelayRoom, change: Partial<RoomDocumentState>): Partial<RoomDocumentState> {
  const { deletedPinIds = room.deletedPinIds, protectedRestoredPins = room.protectedRestoredPins } = change;
  const hasDeleted = !hasSameItems([...room.deletedPinIds], [...deletedPinIds]);
  const hasRestored = !hasSameItems(
    [...room.protectedRestoredPins],
    [...protectedRestoredPins],
    hasSameItems,
  );
  return {
    ...change,
    deletedPinIds: hasDeleted ? deletedPinIds : room.deletedPinIds,
    protectedRestoredPins: hasRestored ? protectedRestoredPins : room.protectedRestoredPins,
  };
}

/** While the group is closed, the room goes on by itself: the first change parts them. */
function findGroupBase({ options }: RelayState, room: RelayRoom): RelayRoom["groupBase"] {
  const { document, autoDeletedNotes: history, groupBase, sharing } = room;
  if (!options.groupSync || sharing || groupBase !== undefined) return groupBase;
  return { document, history, deletedPinIds: [] };
}

/** Clients name the document that they started from by its version. In a group, others may have used the next one too. */
const withOwnVersion = (document: LiveDocument, room: RelayRoom): LiveDocument =>
  document.version > room.document.version ? document : { ...document, version: room.document.version + 1 };

/** A deadline without an interval means nothing. */
const dropIdleDeadline = (document: LiveDocument): LiveDocument =>
  getAutoClearSeconds(document) === 0 && document.autoClearDeadline !== null
    ? { ...document, autoClearDeadline: null }
    : document;

/** Arms the room's timer for its document's deadline, or stops it when nothing is due. */
export function scheduleAutoDelete(relay: RelayState, room: RelayRoom): void {
  clearTimeout(room.autoClearTimer);
  room.autoClearTimer = undefined;
  const { autoClearDeadline } = room.document;
  const deadline = findAutoClearDeadline(room);
  if (deadline === null || relay.closing) return;
  const delay = Math.min(Math.max(0, deadline - relay.options.now()), MAX_TIMER_DELAY_MS);
  room.autoClearTimer = setTimeout(() => {
    room.autoClearTimer = undefined;
    // It may be early, after the longest delay or by a moved clock; then the timer is armed again.
    autoDeleteNote(relay, room, autoClearDeadline!);
  }, delay).unref();
}

/** Clears the room's active note in the background, if that deadline is still in force and has passed. */
export function autoDeleteNote(relay: RelayState, room: RelayRoom, expectedDeadline: number): void {
  expireNote(relay, room, expectedDeadline).catch((error) => {
    console.warn("Vantorel group auto-delete:", messageOf(error));
    // Nobody else may ever change the document, and what was to be cleared would stay in sight.
    if (relay.closing || room.document.autoClearDeadline !== expectedDeadline) return;
    room.autoClearTimer ??= setTimeout(() => {
      room.autoClearTimer = undefined;
      autoDeleteNote(relay, room, expectedDeadline);
    }, PERSISTENCE_RETRY_MS).unref();
  });
}

/** Waits for the group only: in a room of its own the note is cleared before this returns. */
async function expireNote(relay: RelayState, room: RelayRoom, expectedDeadline: number): Promise<void> {
  if (relay.closing) return;
  const { document, sharing } = room;
  if (document.autoClearDeadline !== expectedDeadline) return;
  const deadline = findAutoClearDeadline(room);
  if (deadline === null) return;
  const now = relay.options.now();
  if (now < deadline) return scheduleAutoDelete(relay, room);
  // By the clock of the desktop that set it, the deadline has passed, even where this one's runs behind.
  const expiry = expireAutoClear(document, expectedDeadline, Math.max(now, expectedDeadline));
  if (!expiry) return;

  const entry = expiry.historyEntry && withOwnEntryId(room, expiry.historyEntry);
  // The open note may be a saved pin. That is gone for everybody, not only empty.
  const cleared = applyPinTombstones(expiry.document, new Set(entry && [entry.note.id]));
  const known = entry
    ? dropOutgrownClears(room.autoDeletedNotes, entry, expectedDeadline)
    : room.autoDeletedNotes;
  if (sharing) {
    const history = entry ? mergeAutoDeletedNotes([entry], known) : known;
    const deletedPinIds = mergePinTombstonesStrict(room.deletedPinIds, entry ? [entry.note.id] : []);
    // The room follows when the group has taken it.
    return sharing.bridge.node.updateDocument(document, cleared, history, [...deletedPinIds]);
  }
  const archived = entry && archiveEntry(room, entry, known);
  changeRoom(relay, room, { ...archived, document: cleared });
  // It isn't there when it is older than all the others, or was restored or deleted before.
  if (entry && room.autoDeletedNotes.some(({ id }) => id === entry.id))
    broadcast(room, { type: "history:updated", autoDeletedNotes: findShownHistory(room) });
  broadcast(room, describeDocument(relay, room, "relay"));
}

/** The change that puts an entry into the room's history, of which `known` stays, and its note among the deleted ones. */
export const archiveEntry = (
  room: RelayRoom,
  entry: AutoDeletedNote,
  known = room.autoDeletedNotes,
): Partial<RoomDocumentState> => ({
  deletedPinIds: mergePinTombstonesStrict(room.deletedPinIds, [entry.note.id]),
  ...(!room.consumedHistoryIds.has(entry.id) &&
    replaceHistory(room, mergeAutoDeletedNotes([entry], known), [entry.id])),
});

/** The change that gives the room this history. What left it, and what was attempted but didn't get in, is consumed. */
export function replaceHistory(
  { autoDeletedNotes, consumedHistoryIds }: RelayRoom,
  next: AutoDeletedNote[],
  attemptedIds?: readonly string[],
): Pick<RoomDocumentState, "autoDeletedNotes" | "consumedHistoryIds"> {
  const history = { autoDeletedNotes, consumedHistoryIds: new Set(consumedHistoryIds) };
  replaceRoomHistory(history, next, attemptedIds);
  return history;
}
