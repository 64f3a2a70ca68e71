import { archiveHomelessNotes, isSixDigits, type NuvrelNote } from "@vantorel/protocol";
import { type DocumentJournal, journalDocument } from "../storage/documentJournal.js";
import { removeJournalParts } from "../storage/journalParts.js";
import {
  documentJournalKey,
  PAIRING_CODE_KEY,
  ROOM_RELOCATION_CLEANUP_KEY,
  relayHistoryKey,
} from "../storage/storageKeys.js";
import type { WindowStorage } from "../storage/windowStorage.js";
import {
  carriedKeys,
  clientJournalKeys,
  parseRoomRelocationCleanup,
  type RoomRelocationCleanup,
  recordSource,
} from "./cleanupMarker.js";
import { createImportedLayoutView, followImport, readClientJournals } from "./importedRoomView.js";
import { mergeArchiveOutboxes } from "./mergeArchiveOutboxes.js";
import { mergeLatePinBoardLayout } from "./mergePinBoardLayout.js";
import { readCarriedJournals } from "./readCarriedJournals.js";
import {
  collectRelocationAssetIds,
  findPinsInHistory,
  foldJournals,
  joinJournals,
  normalizeRelocatedJournal,
} from "./relocatedJournals.js";
import type { CarryMedia } from "./relocateRoom.js";
import { StagedStorage } from "./StagedStorage.js";
import { listClients, listPinIds, writeRelocatedRoom } from "./writeRelocatedRoom.js";

type Generation = Readonly<Record<string, string | null>>;

const isSameGeneration = (recorded: Generation | undefined, current: Generation): boolean =>
  recorded !== undefined &&
  Object.keys(recorded).length === Object.keys(current).length &&
  Object.entries(current).every(([key, digest]) => recorded[key] === digest);

/**
 * Tidies up after a move in two steps: the first empties the old room, the second makes sure that it has stayed empty. What
 * was written there since the move comes along instead: "reconciled". Each step can be cut off and begun again.
 */
export async function runCleanupStep(
  storage: WindowStorage,
  code: string,
  media: { copy: CarryMedia; move: CarryMedia },
): Promise<boolean | "reconciled"> {
  try {
    const marker = parseRoomRelocationCleanup(storage.getItem(ROOM_RELOCATION_CLEANUP_KEY));
    if (marker?.canonicalCode !== code || storage.getItem(PAIRING_CODE_KEY) !== code) return false;
    const { previousCode, canonicalCode, assetIds } = marker;
    const clientIds = listClients(storage, marker.clientIds);
    const hasLateChanges = () =>
      !isSameGeneration(
        marker.sourceGeneration,
        recordSource(storage, previousCode, clientIds).sourceGeneration,
      );
    const reconcile = async () =>
      (await reconcileLateChanges(storage, marker, clientIds, media.copy)) && "reconciled";

    if (hasLateChanges()) return await reconcile();
    await media.move({ previousCode, canonicalCode, assetIds });
    if (hasLateChanges()) return await reconcile();

    const staged = new StagedStorage(storage);
    if (marker.cleanupPrepared) {
      // Pins and long notes lie beside the journal. A window that is still open there may have named them again until now.
      for (const key of clientIds.map((clientId) => documentJournalKey(previousCode, clientId)))
        if (storage.getItem(key) === null) removeJournalParts(storage, key);
      storage.removeItem(relayHistoryKey(previousCode));
      // Last: without the marker nobody would look here again.
      staged.getItem(ROOM_RELOCATION_CLEANUP_KEY);
      staged.removeItem(ROOM_RELOCATION_CLEANUP_KEY);
      return staged.commit();
    }
    // Noted before anything is removed: a step that is cut off in between finds less than was noted, which brings nothing new.
    for (const key of carriedKeys(previousCode, clientIds))
      if (staged.getItem(key) !== null) staged.removeItem(key);
    const { sourceJournals: _none, ...source } = recordSource(staged, previousCode, clientIds);
    const prepared = { ...marker, ...source, cleanupPrepared: true };
    staged.setItem(ROOM_RELOCATION_CLEANUP_KEY, JSON.stringify(prepared));
    return staged.commit();
  } catch {
    return false;
  }
}

/** Brings what the old room has got since the move. */
async function reconcileLateChanges(
  storage: WindowStorage,
  marker: RoomRelocationCleanup,
  clientIds: readonly string[],
  copy: CarryMedia,
): Promise<boolean> {
  const { previousCode, canonicalCode, sourceImport, sourceGeneration = {} } = marker;
  const ids = followImport(sourceImport);
  const staged = new StagedStorage(storage);
  if (staged.getItem(PAIRING_CODE_KEY) !== canonicalCode) return false;
  staged.getItem(ROOM_RELOCATION_CLEANUP_KEY);
  const source = recordSource(staged, previousCode, clientIds);

  // What was carried already has been written in and deleted from since. It must not come again.
  const isCarried = (clientId: string) =>
    clientJournalKeys(previousCode, clientId).every(
      (key) => source.sourceGeneration[key] === sourceGeneration[key],
    );
  const [primaryId = ""] = clientIds;
  const canonical = readClientJournals(staged, canonicalCode, [primaryId]).get(primaryId)!;
  const previous = readClientJournals(staged, previousCode, clientIds, ids);
  const carried = readCarriedJournals(staged, marker);
  const homeless: NuvrelNote[] = [];
  const keepElsewhere = (note: NuvrelNote) => void homeless.push(note);
  const merged = [...previous].reduce<DocumentJournal | null>((joined, [id, late]) => {
    if (!late || isCarried(id)) return joined;
    const known = carried.get(id);
    return joined && known
      ? joinJournals(joined, late, journalDocument(known), keepElsewhere)
      : foldJournals(joined, [late], keepElsewhere);
  }, canonical);
  const { entries } = mergeArchiveOutboxes(staged, canonicalCode, previousCode, true, ids);
  const journal = normalizeRelocatedJournal(merged, findPinsInHistory(merged, entries));
  const history = archiveHomelessNotes(entries, homeless);
  const view = createImportedLayoutView(staged, previousCode, ids);
  const earlier = createImportedLayoutView(
    { getItem: (key) => marker.sourceLayoutValues?.[key] ?? null },
    previousCode,
    ids,
  );
  const earlierLayout = Object.fromEntries(
    Object.keys(source.sourceLayoutValues).map((key) => [key, earlier.getItem(key)]),
  );
  const pinIds = listPinIds(journal);
  const layout = mergeLatePinBoardLayout(view, previousCode, canonicalCode, pinIds, earlierLayout);
  const assetIds = [...new Set([...marker.assetIds, ...collectRelocationAssetIds(journal, history)])];
  await copy({ previousCode, canonicalCode, assetIds });

  writeRelocatedRoom(staged, canonicalCode, primaryId, { journal, history, layout });
  const { cleanupPrepared: _isPrepared, ...unprepared } = marker;
  const sourceJournals = { ...marker.sourceJournals, ...source.sourceJournals };
  const next: RoomRelocationCleanup = { ...unprepared, clientIds, assetIds, ...source, sourceJournals };
  staged.setItem(ROOM_RELOCATION_CLEANUP_KEY, JSON.stringify(next));
  return staged.commit();
}

/** Two for a quiet old room, and two more for each time that something came late. */
const MAX_STEPS = 6;

export async function awaitCleanup(
  storage: WindowStorage,
  code: string,
  media: { copy: CarryMedia; move: CarryMedia },
): Promise<boolean> {
  if (!isSixDigits(code)) return false;
  try {
    for (let step = 0; step <= MAX_STEPS; step++) {
      const text = storage.getItem(ROOM_RELOCATION_CLEANUP_KEY);
      if (text === null) return true;
      const marker = parseRoomRelocationCleanup(text);
      if (!marker || storage.getItem(PAIRING_CODE_KEY) !== code) return false;
      // A move out of this room that was cut off before its last write: everything is still here, for the next one.
      if (marker.previousCode === code) return true;
      if (step === MAX_STEPS || !(await runCleanupStep(storage, code, media))) return false;
    }
  } catch {
    // A store that can't be read says nothing about what is left.
  }
  return false;
}
