/*
 * Moves this desktop's notes, history, layout and media to another room, either that of its group
 * or a new one of its own. Both entry points check the request, fold the old room's journals into
 * one, merge it with the other side and hand the result to `move`. Writes collect in one
 * `StagedStorage` and are committed as the last step, so an error before that ends in false
 * without a commit. Notes that a merge has no place for are gathered on the way and join the
 * history before it is written.
 */
import {
  archiveHomelessNotes,
  isSixDigits,
  isValidAutoDeletedNoteForSync,
  isValidLiveDocument,
  type NuvrelNote,
  type PairingGroupState,
  sha256HexOfText,
} from "@vantorel/protocol";
import { type GroupDocumentImportMapping, isGroupDocumentImportMapping } from "@vantorel/protocol/group";
import type { MediaRelocation } from "../media/store/relocateMedia.js";
import { type DocumentJournal, journalDocument } from "../storage/documentJournal.js";
import {
  documentJournalKey,
  HAS_PAIRED_DEVICE_KEY,
  historyDeleteOutboxKey,
  PAIRED_DEVICES_KEY,
  PAIRING_CODE_KEY,
  pairingGroupKey,
  ROOM_RELOCATION_CLEANUP_KEY,
  STANDALONE_ROOM_KEY,
} from "../storage/storageKeys.js";
import { unionTombstones } from "../storage/tombstones.js";
import type { WindowStorage } from "../storage/windowStorage.js";
import type { KeepElsewhere } from "../sync/document/joinDocuments.js";
import { mergeHistoryEntries, readPendingDeletions } from "../sync/history/historyQueues.js";
import {
  carriedKeys,
  clientJournalKeys,
  parseRoomRelocationCleanup,
  type RoomRelocationCleanup,
  recordSource,
} from "./cleanupMarker.js";
import {
  createImportedLayoutView,
  followImport,
  readClientJournals,
  remapDocumentIds,
  remapHistoryEntry,
} from "./importedRoomView.js";
import { mergeArchiveOutboxes } from "./mergeArchiveOutboxes.js";
import { mergePinBoardLayout } from "./mergePinBoardLayout.js";
import { readCarriedJournals } from "./readCarriedJournals.js";
import {
  collectRelocationAssetIds,
  createBaselessJournal,
  findPinsInHistory,
  foldJournals,
  joinJournals,
  mergeDocumentJournals,
  normalizeRelocatedJournal,
} from "./relocatedJournals.js";
import type { DesktopRoomRelocationRequest, StandaloneRelocationRequest } from "./relocation.js";
import { StagedStorage } from "./StagedStorage.js";
import {
  listClients,
  listPinIds,
  type RelocatedRoom,
  writeKey,
  writeRelocatedRoom,
} from "./writeRelocatedRoom.js";

/** Takes pictures and files along. Fails by throwing. */
export type CarryMedia = (relocation: MediaRelocation) => Promise<void>;

/**
 * Throwing is how a move is called off: both entry points catch the error, log it and return
 * false.
 */
function check(isRight: boolean, message: string): asserts isRight {
  if (!isRight) throw new Error(message);
}

/**
 * What `move` needs once everything is merged. A move to a standalone room passes the new room's
 * code as `canonicalCode`.
 */
interface Move {
  previousCode: string;
  canonicalCode: string;
  clientIds: readonly string[];
  deviceId: string;
  group: PairingGroupState;
  assetIds: readonly string[];
  room: RelocatedRoom;
  sourceImport?: GroupDocumentImportMapping;
}

/** The room code is written last: until then everything goes on in the old room, whose records stay as they are. */
async function move(staged: StagedStorage, copy: CarryMedia, request: Move): Promise<boolean> {
  const { previousCode, canonicalCode, clientIds, deviceId, group, assetIds, room, sourceImport } = request;
  // Put together before this function stages anything, so `recordSource` reads the old room
  // without any of the writes below.
  const marker: RoomRelocationCleanup = {
    schemaVersion: 1,
    previousCode,
    canonicalCode,
    clientIds,
    assetIds,
    ...recordSource(staged, previousCode, clientIds),
    ...(sourceImport && { sourceImport }),
  };
  // Media go first. If copying throws, no record has been staged that would point to a picture or
  // file the new room lacks.
  await copy({ previousCode, canonicalCode, assetIds });

  const isAlone = group.members.length === 1;
  staged.setItem(pairingGroupKey(canonicalCode), JSON.stringify(group));
  writeRelocatedRoom(staged, canonicalCode, deviceId, room);
  // What these had is in the main window's journal now.
  const journalKey = documentJournalKey(canonicalCode, deviceId);
  // The main window's own key has to be skipped, or the journal that was staged just above would
  // be removed again.
  for (const key of clientIds.flatMap((id) => clientJournalKeys(canonicalCode, id)))
    if (key !== journalKey) writeKey(staged, key, null);
  // First, so that after a move that was cut off the next one knows what is there already.
  const journalText = staged.getItem(journalKey);
  // Ties the marker to the exact journal text of the new room. A repeated move uses the recorded
  // journals as a base only while that text still has this digest. Without a journal the marker
  // carries no digest, and the check then fails.
  const journalDigest = journalText === null ? {} : { journalDigest: sha256HexOfText(journalText) };
  staged.setFirst(ROOM_RELOCATION_CLEANUP_KEY, JSON.stringify({ ...marker, ...journalDigest }));
  writeKey(staged, HAS_PAIRED_DEVICE_KEY, isAlone ? null : "true");
  // A group of one has no other devices to list. In a larger group the list stays as it is.
  if (isAlone) writeKey(staged, PAIRED_DEVICES_KEY, null);
  // Once this is there, only the code is missing.
  const alone = JSON.stringify({ schemaVersion: 1, code: canonicalCode, deviceId });
  // In a larger group this removes the record that a move to a standalone room may have left.
  writeKey(staged, STANDALONE_ROOM_KEY, isAlone ? alone : null);
  staged.setItem(PAIRING_CODE_KEY, canonicalCode);
  return staged.commit();
}

/**
 * Starts from the main window's journal and folds the others into it one by one, in the order of
 * the map. A missing main journal counts as null.
 */
function foldClients(
  journals: ReadonlyMap<string, DocumentJournal | null>,
  primaryId: string,
  keepElsewhere: KeepElsewhere,
): DocumentJournal | null {
  const others = [...journals].flatMap(([id, journal]) => (id === primaryId ? [] : [journal]));
  return foldJournals(journals.get(primaryId) ?? null, others, keepElsewhere);
}

/**
 * The destination is a parameter of its own because the two requests name it differently.
 */
function checkRequest(
  request: DesktopRoomRelocationRequest | StandaloneRelocationRequest,
  destination: string,
): void {
  const { previousCode, clientId, deviceId, group, history } = request;
  const areRooms = isSixDigits(previousCode) && isSixDigits(destination) && previousCode !== destination;
  check(areRooms, "These are no two rooms.");
  // `move` writes the new room's journal under the device id, and a repeated move looks it up
  // under the client id, so the two must be equal.
  check(clientId === deviceId, "Only the main window moves.");
  check(
    group.members.some((member) => member.deviceId === deviceId),
    "This desktop isn't in the group.",
  );
  check(history.every(isValidAutoDeletedNoteForSync), "The history is invalid.");
}

/** Joins this desktop's data with what it has in the room of its group. False: nothing has changed. */
export async function relocateDesktopRoom(
  storage: WindowStorage,
  request: DesktopRoomRelocationRequest,
  copy: CarryMedia,
): Promise<boolean> {
  try {
    const { previousCode, canonicalCode, clientId, deviceId, relatedClientIds = [], group } = request;
    checkRequest(request, canonicalCode);
    const staged = new StagedStorage(storage);
    // A finished move has replaced this code, so the same request can't run a second time.
    check(staged.getItem(PAIRING_CODE_KEY) === previousCode, "The window is in another room.");
    const markerText = staged.getItem(ROOM_RELOCATION_CLEANUP_KEY);
    const marker = parseRoomRelocationCleanup(markerText);
    // A marker of the same old room is let through, so that a move that was cut off can be
    // repeated. One that can't be parsed stops the move: there is text, but no `previousCode` that
    // could match.
    check(markerText === null || marker?.previousCode === previousCode, "Another move isn't finished.");
    // Windows that the unfinished move knew are taken along even if the request no longer names
    // them.
    const clientIds = listClients(staged, [clientId, ...relatedClientIds, ...(marker?.clientIds ?? [])]);

    const canonical = readClientJournals(staged, canonicalCode, clientIds);
    const previous = readClientJournals(staged, previousCode, clientIds);
    // Filled as a side effect of the folds and the merge, so it is complete only once `merged`
    // exists.
    const homeless: NuvrelNote[] = [];
    const keepElsewhere = (note: NuvrelNote) => void homeless.push(note);
    const fold = (journals: typeof canonical) => foldClients(journals, clientId, keepElsewhere);
    const [there, here] = [canonical, previous].map(fold);
    const text = staged.getItem(documentJournalKey(canonicalCode, clientId));
    // True only while the new room's journal is, character for character, what the earlier attempt
    // wrote. A single edit there since then makes it false.
    const wasWritten =
      marker?.canonicalCode === canonicalCode &&
      text !== null &&
      marker.journalDigest === sha256HexOfText(text);
    const carried = wasWritten ? fold(readCarriedJournals(staged, marker)) : null;
    // With the carried journal as a base, `joinJournals` can tell later changes from what both
    // sides had already. Without one, the merge has to keep what either side has.
    const merged =
      there && here && carried
        ? joinJournals(there, here, journalDocument(carried), keepElsewhere)
        : mergeDocumentJournals(there!, here!, keepElsewhere);
    const archives = mergeArchiveOutboxes(staged, canonicalCode, previousCode, false).entries;
    const history = mergeHistoryEntries(request.history, archives).entries;
    // Pins that the history has taken count as deleted: with a deletion at 120, a pin last updated
    // at 100 goes, while one updated at 130 stays.
    const journal = normalizeRelocatedJournal(merged, findPinsInHistory(merged, history));
    // Comes after the search for pins in the history, so that a homeless note isn't taken for a
    // deletion.
    const kept = archiveHomelessNotes(history, homeless);
    const layout = mergePinBoardLayout(staged, previousCode, canonicalCode, listPinIds(journal));
    // The new marker replaces the old one, so the assets listed there are carried over even if no
    // note shows them any more. Using `kept` includes those of the homeless notes.
    const assetIds = [...new Set([...(marker?.assetIds ?? []), ...collectRelocationAssetIds(journal, kept)])];
    const room = { journal, history: kept, layout };
    // The `await` matters: without it a rejected move would get past the `catch` below and reach
    // the caller as an error.
    return await move(staged, copy, {
      previousCode,
      canonicalCode,
      clientIds,
      deviceId,
      group,
      assetIds,
      room,
    });
  } catch (error) {
    console.warn("Vantorel stays in its room:", error);
    return false;
  }
}

/** Takes this desktop's data to a new room of its own, out of reach of the group's deletions. False: nothing has changed. */
export async function relocateToStandaloneRoom(
  storage: WindowStorage,
  request: StandaloneRelocationRequest,
  copy: CarryMedia,
): Promise<boolean> {
  try {
    const { previousCode, standaloneCode, clientId, deviceId, relatedClientIds = [], group } = request;
    checkRequest(request, standaloneCode);
    // `checkRequest` has found this device among the members, so the single member can only be
    // this desktop.
    const isAlone = group.members.length === 1 && group.members[0]!.deviceKind === "desktop";
    check(isAlone && isValidLiveDocument(request.document), "The new group or the document is invalid.");
    const staged = new StagedStorage(storage);
    check(staged.getItem(PAIRING_CODE_KEY) === previousCode, "The window is in another room.");
    const markerText = staged.getItem(ROOM_RELOCATION_CLEANUP_KEY);
    const isFree =
      markerText === null || parseRoomRelocationCleanup(markerText)?.previousCode === previousCode;
    check(isFree, "Another move isn't finished.");
    const clientIds = listClients(staged, [clientId, ...relatedClientIds]);
    // Unlike the group's room, this one must be empty: a single record under one of these keys
    // stops the move.
    const taken = [
      ...carriedKeys(standaloneCode, clientIds),
      pairingGroupKey(standaloneCode),
      historyDeleteOutboxKey(standaloneCode),
    ];
    check(
      taken.every((key) => staged.getItem(key) === null),
      "The new room is in use.",
    );

    // Journals, tombstones, document, history and layout all go through the same `ids`, so that
    // they still refer to each other in the new room.
    const mapping = createImportMapping(request.sourceGroupId, group.groupId);
    const ids = followImport(mapping);
    const previous = readClientJournals(staged, previousCode, clientIds, ids);
    // An id that has no counterpart in the mapping is kept as it is.
    const deletedPinIds = unionTombstones(request.deletedPinIds.map((id) => ids?.noteId(id) ?? id));
    // There is nothing to read in the new room, so the request's document takes the canonical side
    // of the merge.
    const current = createBaselessJournal(remapDocumentIds(request.document, ids), deletedPinIds);
    const homeless: NuvrelNote[] = [];
    const keepElsewhere = (note: NuvrelNote) => void homeless.push(note);
    const folded = foldClients(previous, clientId, keepElsewhere);
    const merged = mergeDocumentJournals(current, folded, keepElsewhere);
    const journal = normalizeRelocatedJournal(merged, deletedPinIds);

    // The commands of the old room name its own ids.
    const archives = mergeArchiveOutboxes(staged, standaloneCode, previousCode, false, ids);
    const isCovered = readPendingDeletions(staged, previousCode);
    // Has to happen before the remapping below, while the entries still have the ids that the
    // commands name.
    const shown = request.history.filter((entry) => !isCovered(entry));
    const { entries } = mergeHistoryEntries(
      shown.map((entry) => remapHistoryEntry(entry, ids)),
      archives.entries,
    );
    const history = archiveHomelessNotes(entries, homeless);
    const view = createImportedLayoutView(staged, previousCode, ids);
    const layout = mergePinBoardLayout(view, previousCode, standaloneCode, listPinIds(journal));
    return await move(staged, copy, {
      previousCode,
      canonicalCode: standaloneCode,
      clientIds,
      deviceId,
      group,
      assetIds: collectRelocationAssetIds(journal, history),
      room: { journal, history, layout },
      ...(mapping && { sourceImport: mapping }),
    });
  } catch (error) {
    console.warn("Vantorel stays in its room:", error);
    return false;
  }
}

function createImportMapping(
  sourceGroupId: string | undefined,
  targetGroupId: string,
): GroupDocumentImportMapping | undefined {
  // Without a source group no ids are remapped, and the marker gets no `sourceImport`.
  if (sourceGroupId === undefined) return undefined;
  // Moving within the same group still yields a mapping, with `remap` false, and the marker
  // records it.
  const step = { sourceGroupId, targetGroupId, remap: sourceGroupId !== targetGroupId };
  const mapping = { sourceGroupId, targetGroupId, steps: [step] };
  check(isGroupDocumentImportMapping(mapping), "The groups' ids are invalid.");
  return mapping;
}
