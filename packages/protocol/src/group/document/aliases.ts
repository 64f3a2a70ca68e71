/*
 * Renames notes and history entries in replicated states, so that states which know the same thing
 * under different ids come to agree. `alignReplicaAliases` gathers the imported ids from all
 * states, derives a mapping for each state and has `mapIds` apply it wherever an id needs
 * changing. Entries whose ids fall together are merged, and deletions are applied under the new
 * ids. The repair functions are a separate path: they leave ids alone and correct the origins of
 * imported notes. Given states aren't altered, and one that needs no change is returned as the
 * same object.
 */
import type { AutoDeletedNote } from "../../document/types.js";
import { rememberEach } from "../../values/rememberEach.js";
import type { CausalRegister, GroupDocumentReplicaState, ReplicatedNote } from "../records.js";
import { GroupDocumentReplicaError } from "./errors.js";
import {
  IMPORTED_HISTORY_PREFIX,
  IMPORTED_NOTE_PREFIX,
  isImportedHistoryId,
  isImportedNoteId,
  isReplicaIdentifier,
  scopedHash,
  stableImportedOrigin,
} from "./identities.js";
import { findLiveIds, mergeNote } from "./notes.js";
import { hasSameKeys, mergeRegister, NOTHING_SEEN, sortedMap } from "./registers.js";
import { keepHistoryTombstones, keepTombstones } from "./tombstones.js";
import { assertState, MAX_GROUP_DOCUMENT_REPLICA_ACTORS } from "./validate.js";

type State = GroupDocumentReplicaState;
type MapId = (id: string) => string;

/**
 * One shared list stands in for an absent one, so `importedIds` is handed the same object each
 * time.
 */
const NONE: readonly string[] = [];
const hasStableOrigin = (id: string): boolean => stableImportedOrigin(id) !== undefined;

/** The notes under their new ids; where two meet, both versions of everything stay. */
export function mapNotes(notes: State["notes"], mapId: MapId): State["notes"] {
  const mapped = new Map<string, ReplicatedNote>();
  for (const [id, note] of Object.entries(notes)) {
    const target = mapId(id);
    const other = mapped.get(target);
    // If "a" and "b" both become "x", the first is stored as it is and the second is merged into
    // it. Neither side is credited with having seen the other, so no version is dropped as
    // outdated.
    mapped.set(target, other ? mergeNote(other, note, NOTHING_SEEN, NOTHING_SEEN)! : note);
  }
  return sortedMap(mapped);
}

/**
 * An entry's id stands in its key and again in each version's value, which also holds the id of
 * its note. All of them have to change together.
 */
export function mapHistory(history: State["history"], mapNoteId: MapId, mapId: MapId): State["history"] {
  const mapped = new Map<string, CausalRegister<AutoDeletedNote>>();
  for (const [key, register] of Object.entries(history)) {
    const id = mapId(key);
    const moved = register.map((version) => {
      const { value } = version;
      return { ...version, value: { ...value, id, note: { ...value.note, id: mapNoteId(value.note.id) } } };
    });
    // The first entry to arrive under an id is merged with an empty register, so both cases take
    // the same way.
    mapped.set(id, mergeRegister(mapped.get(id) ?? [], moved, NOTHING_SEEN, NOTHING_SEEN));
  }
  return sortedMap(mapped);
}

/**
 * Two versions may end up with the same id; they stay separate versions.
 */
export const mapLiveIds = (liveId: State["liveId"], mapId: MapId): State["liveId"] =>
  liveId.map((version) => ({ ...version, value: mapId(version.value) }));

const withoutKeys = <Value>(map: Readonly<Record<string, Value>>, keys: ReadonlySet<string>) =>
  Object.fromEntries(Object.entries(map).filter(([key]) => !keys.has(key)));

/** The state with other ids. What they are deleted under is left out of it. */
export function mapIds(state: State, mapNoteId: MapId, mapHistoryId: MapId): State {
  // Deletions are mapped before the notes are filtered, because a note may be present under its
  // first id and deleted under its imported one. Once both have the same id, the deletion wins.
  const deletedPinIds = new Set(state.deletedPinIds.map(mapNoteId));
  const deletedHistoryIds = new Set(state.deletedHistoryIds.map(mapHistoryId));
  // An absent list stays absent instead of turning into an empty one.
  const { importedPinIds } = state;
  return {
    ...state,
    liveId: mapLiveIds(state.liveId, mapNoteId),
    notes: withoutKeys(mapNotes(state.notes, mapNoteId), deletedPinIds),
    history: withoutKeys(mapHistory(state.history, mapNoteId, mapHistoryId), deletedHistoryIds),
    deletedPinIds: keepTombstones(deletedPinIds),
    deletedHistoryIds: keepHistoryTombstones(deletedHistoryIds),
    ...(importedPinIds && {
      importedPinIds: keepTombstones(importedPinIds.map(mapNoteId)).filter((id) => !deletedPinIds.has(id)),
    }),
  };
}

const noteIds = (state: State): string[] => [
  ...Object.keys(state.notes),
  ...state.deletedPinIds,
  ...findLiveIds(state),
  ...historyNoteIds(state.history),
];

const historyNoteIds = (history: State["history"]): string[] =>
  Object.values(history).flatMap((register) => register.map(({ value }) => value.note.id));

/**
 * Deleted ids count too, so that a deletion known under an imported id also reaches states that
 * use the first one.
 */
const historyIds = (state: State): string[] => [...Object.keys(state.history), ...state.deletedHistoryIds];

/** Each letter asks several times for the imported ids among thousands. */
const importedKeys = rememberEach((notes: State["notes"]) => Object.keys(notes).filter(hasStableOrigin));
const importedIds = rememberEach((ids: readonly string[]) => ids.filter(isImportedNoteId));

const importedNoteIds = ({
  notes,
  deletedPinIds,
  importedPinIds = NONE,
  liveId,
  history,
}: State): string[] => [
  ...importedKeys(notes).filter(isImportedNoteId),
  ...importedIds(deletedPinIds),
  ...importedIds(importedPinIds),
  ...[...liveId.map(({ value }) => value), ...historyNoteIds(history)].filter(isImportedNoteId),
];

/**
 * An id without a note, such as a deleted one, counts by its form alone. Where there is a note,
 * its origin must agree with the id; otherwise other states aren't moved to that id.
 */
const isImportedNote = (state: State, id: string): boolean =>
  !Object.hasOwn(state.notes, id) || state.notes[id]!.origin === stableImportedOrigin(id);

/** Whether a state has the very ids of another one, as after each letter: then it is as well aligned as that. */
export const hasSameIds = (state: State, other: State): boolean =>
  state.history === other.history &&
  state.liveId === other.liveId &&
  state.deletedPinIds === other.deletedPinIds &&
  state.deletedHistoryIds === other.deletedHistoryIds &&
  state.importedPinIds === other.importedPinIds &&
  hasSameKeys(state.notes, other.notes);

/**
 * A note that went into another group and came back has an imported id in one state and its first one in another. The
 * states as they are when all use the imported ids that any of them knows.
 */
export function alignReplicaAliases(states: readonly State[]): readonly State[] {
  // Gathered over all states before any is mapped, since an imported id in one decides what the
  // others have to use.
  const importedNotes = new Set(
    states.flatMap((state) => importedNoteIds(state).filter((id) => isImportedNote(state, id))),
  );
  const importedHistory = new Set(states.flatMap((state) => historyIds(state).filter(isImportedHistoryId)));
  if (importedNotes.size === 0 && importedHistory.size === 0) return states;
  const importedOrigins = new Set([...importedNotes].map((id) => stableImportedOrigin(id)));
  // The mapping is made for each state separately, as it depends on that state's notes and group
  // id.
  return states.map((state) => {
    const mapNoteId = (id: string) => {
      // An id that already has the imported form is left alone, even if no other state knows it.
      if (importedNotes.size === 0 || stableImportedOrigin(id) !== undefined) return id;
      // A note tells its own origin. For a deleted id there is none to ask, so it is computed:
      // "n1" in group "g" gives the hash of both, and if another state has an imported id with
      // that origin, "n1" becomes that id.
      const origin = Object.hasOwn(state.notes, id) ? state.notes[id]!.origin : scopedHash(state.groupId, id);
      return importedOrigins.has(origin) ? IMPORTED_NOTE_PREFIX + origin : id;
    };
    const mapHistoryId = (id: string) => {
      if (importedHistory.size === 0 || isImportedHistoryId(id)) return id;
      // No origin is looked up for history entries, so the imported id is always computed from the
      // group id and the entry's id.
      const imported = IMPORTED_HISTORY_PREFIX + scopedHash(state.groupId, id);
      return importedHistory.has(imported) ? imported : id;
    };
    // Tested first, so that an aligned state isn't rebuilt and keeps the very lists that
    // `hasSameIds` compares by identity.
    const isAligned =
      noteIds(state).every((id) => mapNoteId(id) === id) &&
      historyIds(state).every((id) => mapHistoryId(id) === id);
    return isAligned ? state : mapIds(state, mapNoteId, mapHistoryId);
  });
}

/**
 * Earlier releases gave an imported note the origin that it would have as a new one. The state itself when none of its
 * notes has such an origin.
 */
export function repairLegacyOrigins(state: State, sourceGroupIds: readonly string[] = []): State {
  // The wrong origin may have been computed under this group's id or under that of a group the
  // notes came from.
  const scopes = [state.groupId, ...sourceGroupIds];
  const repaired = importedKeys(state.notes).flatMap((id) => {
    const note = state.notes[id]!;
    const origin = stableImportedOrigin(id);
    // Only an origin that equals the hash of the imported id itself is replaced. One that differs
    // in another way is left as it is.
    const isLegacy =
      origin !== undefined &&
      note.origin !== origin &&
      scopes.some((groupId) => note.origin === scopedHash(groupId, id));
    return isLegacy ? [[id, { ...note, origin }] as const] : [];
  });
  if (repaired.length === 0) return state;
  // The repaired notes replace entries under existing keys, so the order of the notes stays the
  // same.
  return { ...state, notes: { ...state.notes, ...Object.fromEntries(repaired) } };
}

export function repairGroupDocumentReplicaOrigins(
  state: State,
  sourceGroupIds: readonly string[] = [],
): State {
  // `repairLegacyOrigins` does no checks of its own, so the state and the scopes are tested here.
  // The number of scopes is bounded because each may cost one more hash per imported note.
  assertState(state);
  if (sourceGroupIds.length > MAX_GROUP_DOCUMENT_REPLICA_ACTORS || !sourceGroupIds.every(isReplicaIdentifier))
    throw new GroupDocumentReplicaError("Invalid source scopes.");
  return repairLegacyOrigins(state, sourceGroupIds);
}
