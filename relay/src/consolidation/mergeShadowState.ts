import {
  type AutoDeletedNote,
  applyPinTombstones,
  createId,
  cutHistory,
  dropOldest,
  hasNuvrelNoteContent,
  healScopeConflictPins,
  isValidLiveDocument,
  type LiveDocument,
  MAX_HISTORY_TOMBSTONES,
  MAX_SYNC_PINS,
  type NuvrelNote,
  reconcileUnknownStaleDocument,
  sameNoteContent,
} from "@vantorel/protocol";
import type { RelayRoom } from "../model/room.js";
import { allocateFreshReenrollmentPin } from "./reenrollmentPin.js";

/**
 * The established room with everything that the shadow rooms hold. What one room has deleted stays deleted, unless
 * `preserveIndependentVisiblePins`: then pins that another room still shows come back under new ids. Changes none
 * of the rooms; throws when they exceed the limits of one.
 */
export function mergeDesktopShadowState(
  canonical: RelayRoom,
  shadows: readonly RelayRoom[],
  preserveIndependentVisiblePins = false,
): RelayRoom {
  const rooms = [canonical, ...shadows];
  const consumedHistoryIds = mergeBoundedStringSets(
    MAX_HISTORY_TOMBSTONES,
    rooms.map((room) => room.consumedHistoryIds),
  );
  const autoDeletedNotes = mergeDesktopShadowHistory(rooms, consumedHistoryIds);
  const deletedPinIds = mergeBoundedStringSets(MAX_SYNC_PINS, [
    ...rooms.map((room) => room.deletedPinIds),
    new Set(autoDeletedNotes.map(({ note }) => note.id)),
  ]);

  const reenrolledIds: string[] = [];
  let documents = rooms.map((room) => room.document);
  if (preserveIndependentVisiblePins) {
    const occupied = documents.flatMap(({ live, pins }) => [live, ...pins]);
    documents = rooms.map((room) => preserveVisiblePins(room, deletedPinIds, occupied, reenrolledIds));
  }
  const [first, ...others] = documents as [LiveDocument, ...LiveDocument[]];
  let document = applyPinTombstones(first, deletedPinIds);
  for (const shadow of others)
    document = addShadowDocument(
      document,
      renewLiveNote(shadow, deletedPinIds, autoDeletedNotes),
      deletedPinIds,
    );

  const savedIds = new Set(document.pins.map(({ id }) => id));
  const wanted = [...reenrolledIds, ...rooms.flatMap((room) => [...room.protectedRestoredPins.keys()])];
  const protectedIds = [...new Set(wanted)].filter((id) => savedIds.has(id)).sort();
  const {
    groupBase = { document: canonical.document, history: canonical.autoDeletedNotes, deletedPinIds: [] },
  } = canonical;
  return {
    ...canonical,
    groupBase,
    document,
    documentHistory: new Map([[document.version, document]]),
    autoDeletedNotes,
    consumedHistoryIds,
    deletedPinIds,
    protectedRestoredPins: new Map(protectedIds.map((id) => [id, document.version])),
    lastActiveAt: Math.max(...rooms.map((room) => room.lastActiveAt)),
  };
}

/** All values, a repeated one at its last place. Where they are too many, the oldest go, as in a room itself. */
export function mergeBoundedStringSets(maximum: number, sets: readonly ReadonlySet<string>[]): Set<string> {
  const merged = new Set<string>();
  for (const value of sets.flatMap((set) => [...set])) {
    merged.delete(value);
    merged.add(value);
  }
  dropOldest(merged, maximum);
  return merged;
}

/** The newest entries of all rooms without the consumed ones; of one id the newest variant, or the first seen. */
export function mergeDesktopShadowHistory(
  rooms: readonly RelayRoom[],
  consumedHistoryIds: ReadonlySet<string>,
): AutoDeletedNote[] {
  const variants = new Map<string, AutoDeletedNote>();
  for (const entry of rooms.flatMap((room) => room.autoDeletedNotes)) {
    const known = variants.get(entry.id);
    if (consumedHistoryIds.has(entry.id)) continue;
    if (!known || compareDesktopShadowHistoryVariants(entry, known) > 0) variants.set(entry.id, entry);
  }
  return cutHistory(
    [...variants.values()].sort(
      (left, right) => compareDesktopShadowHistoryVariants(right, left) || left.id.localeCompare(right.id),
    ),
  );
}

/** Positive when the left entry is the newer one. */
export const compareDesktopShadowHistoryVariants = (left: AutoDeletedNote, right: AutoDeletedNote): number =>
  left.deletedAt - right.deletedAt || left.note.updatedAt - right.note.updatedAt;

/** The room's document with new ids for the saved pins that only another room has deleted. */
function preserveVisiblePins(
  { document, deletedPinIds: ownDeletedPinIds, group }: RelayRoom,
  deletedPinIds: ReadonlySet<string>,
  occupied: NuvrelNote[],
  reenrolledIds: string[],
): LiveDocument {
  const replacements = new Map<string, NuvrelNote>();
  for (const pin of document.pins) {
    if (!deletedPinIds.has(pin.id) || ownDeletedPinIds.has(pin.id)) continue;
    const { defaultColor } = document;
    const fresh = allocateFreshReenrollmentPin(pin, defaultColor, group.groupId, occupied, deletedPinIds);
    replacements.set(pin.id, fresh);
    occupied.push(fresh);
    reenrolledIds.push(fresh.id);
  }
  const replace = (note: NuvrelNote) => replacements.get(note.id) ?? note;
  return { ...document, active: replace(document.active), pins: document.pins.map(replace) };
}

/**
 * The timer empties a live note and counts its id as deleted, yet people write on in it. Merging takes a deleted
 * note for an old copy, so one that holds more than the history does needs another id to survive.
 */
function renewLiveNote(
  document: LiveDocument,
  deletedPinIds: ReadonlySet<string>,
  history: readonly AutoDeletedNote[],
): LiveDocument {
  const { live, active } = document;
  const isInHistory = history.some(({ note }) => note.id === live.id && sameNoteContent(note, live));
  if (!deletedPinIds.has(live.id) || !hasNuvrelNoteContent(live) || isInHistory) return document;
  const id = createId("note");
  return { ...document, live: { ...live, id }, active: active.id === live.id ? { ...active, id } : active };
}

function addShadowDocument(
  document: LiveDocument,
  shadow: LiveDocument,
  deletedPinIds: ReadonlySet<string>,
): LiveDocument {
  const version = Math.max(document.version, shadow.version) + 1;
  if (!Number.isSafeInteger(version))
    throw new Error("Desktop shadow document version cannot advance safely.");
  const incoming = applyPinTombstones(shadow, deletedPinIds);
  const merged = reconcileUnknownStaleDocument(document, incoming, deletedPinIds);
  const healed = healScopeConflictPins(applyPinTombstones({ ...merged, version }, deletedPinIds)).document;
  if (!isValidLiveDocument(healed))
    throw new Error("Desktop shadow Pins exceed safe synchronization bounds.");
  return healed;
}
