import { MAX_SYNC_PINS } from "../../document/liveDocument.js";
import { MAX_SYNC_DRAWINGS_PER_NOTE } from "../../note/limits.js";
import type { GroupDocumentReplicaState, GroupDocumentView } from "../records.js";
import { alignReplicaAliases, hasSameIds, repairLegacyOrigins } from "./aliases.js";
import { GroupDocumentReplicaError } from "./errors.js";
import { readView } from "./materialize.js";
import { keepImportedPins, mergeNote } from "./notes.js";
import {
  compareVersion,
  type Dot,
  entryOf,
  joinClocks,
  keepKnown,
  mergeRegister,
  sortedMap,
} from "./registers.js";
import { joinTombstones, keepHistoryTombstones, keepTombstones } from "./tombstones.js";
import { assertState } from "./validate.js";

type State = GroupDocumentReplicaState;

function joinMaps<Value>(
  left: Readonly<Record<string, Value>>,
  right: Readonly<Record<string, Value>>,
  deletedIds: readonly string[],
  join: (left: Value | undefined, right: Value | undefined) => Value | undefined,
): Readonly<Record<string, Value>> {
  const deleted = new Set(deletedIds);
  const [ids, otherIds] = [Object.keys(right), Object.keys(left)];
  const isRight = (id: string) =>
    !deleted.has(id) && (left[id] === right[id] || join(left[id], right[id]) === right[id]);
  // Of thousands of notes, a letter changes one.
  if (ids.length === otherIds.length && ids.every((id, index) => id === otherIds[index] && isRight(id)))
    return right;
  const joined: [string, Value][] = [];
  for (const id of new Set([...otherIds, ...ids])) {
    const value = deleted.has(id) ? undefined : join(entryOf(left, id), entryOf(right, id));
    if (value !== undefined) joined.push([id, value]);
  }
  return sortedMap(joined);
}

/**
 * Two states of one group as one, the same whichever comes first and however often. It isn't tested yet, unless it is the
 * second one itself: as mostly, when that was built upon the first.
 */
export function join(first: State, second: State): State {
  const [left, right] = (
    hasSameIds(first, second) ? [first, second] : alignReplicaAliases([first, second])
  ) as [State, State];
  const merge = <Value>(ours: readonly Value[], theirs: readonly Value[]) =>
    mergeRegister(ours as never, theirs as never, left.clock, right.clock) as unknown as readonly Value[];
  /**
   * A device that left a group and came back may have taken over other settings in between, while the group took over
   * others than its own: each side has seen the other's and let go of them. Then the newest is as good as any.
   */
  const choose = <Value extends Dot>(ours: readonly Value[], theirs: readonly Value[]) => {
    const merged = merge(ours, theirs);
    return merged.length > 0 ? merged : [...ours, ...theirs].sort(compareVersion).slice(-1);
  };
  const deletedPinIds = joinTombstones(left.deletedPinIds, right.deletedPinIds);
  const deletedHistoryIds = joinTombstones(left.deletedHistoryIds, right.deletedHistoryIds);
  const notes = joinMaps(left.notes, right.notes, deletedPinIds, (ours, theirs) =>
    mergeNote(ours, theirs, left.clock, right.clock),
  );
  const history = joinMaps(left.history, right.history, deletedHistoryIds, (ours, theirs) => {
    const register = merge(ours ?? [], theirs ?? []);
    return register.length > 0 ? register : undefined;
  });
  const formerLiveIds = joinTombstones(left.importedPinIds ?? [], right.importedPinIds ?? []);
  const importedPinIds = keepImportedPins(formerLiveIds, notes, new Set(deletedPinIds));
  const joined: State = {
    schemaVersion: 1,
    groupId: left.groupId,
    clock: keepKnown(joinClocks(left.clock, right.clock), right.clock),
    liveId: choose(left.liveId, right.liveId),
    defaultColor: choose(left.defaultColor, right.defaultColor),
    timer: choose(left.timer, right.timer),
    notes: keepKnown(notes, right.notes),
    history: keepKnown(history, right.history),
    deletedPinIds: keepKnown(keepTombstones(deletedPinIds), right.deletedPinIds),
    deletedHistoryIds: keepKnown(keepHistoryTombstones(deletedHistoryIds), right.deletedHistoryIds),
    importedPinIds: keepKnown(importedPinIds, right.importedPinIds ?? []),
    documentVersion: Math.max(left.documentVersion, right.documentVersion),
  };
  return keepKnown(joined, right);
}

/** What the user can do about two documents that are too much together, though each was allowed. */
function adviseDeletion(state: State): string {
  const { live, pins } = readView(state).document;
  const excess = pins.length - MAX_SYNC_PINS;
  if (excess > 0)
    return `Together the devices have ${pins.length} pins, and ${MAX_SYNC_PINS} fit: delete ${excess} of them.`;
  const crowded = [live, ...pins].find((note) => note.drawings.length > MAX_SYNC_DRAWINGS_PER_NOTE);
  if (!crowded) return "Delete some large pins, images or drawings on one of the devices.";
  const { text, drawings } = crowded;
  const name = text.trim() === "" ? "One pin" : `The pin "${text.trim().slice(0, 30)}"`;
  return `${name} has ${drawings.length} drawings on the devices together, and ${MAX_SYNC_DRAWINGS_PER_NOTE} fit: delete ${drawings.length - MAX_SYNC_DRAWINGS_PER_NOTE} of them.`;
}

/** As `assertState`, for what was joined from valid states: the refusal also says what to delete. */
export function assertJoined(state: State): GroupDocumentView {
  try {
    return assertState(state);
  } catch (error) {
    if (!(error instanceof GroupDocumentReplicaError) || error.code !== "replica_limit") throw error;
    throw new GroupDocumentReplicaError(`${error.message} ${adviseDeletion(state)}`, error.code);
  }
}

/** As `mergeGroupDocumentReplicas`, for states that are known to be valid. */
export function joinValid(local: State, remote: State): State {
  if (local.groupId !== remote.groupId)
    throw new GroupDocumentReplicaError("Independent groups require an authorized import.", "wrong_group");
  return join(repairLegacyOrigins(local), repairLegacyOrigins(remote));
}

/** Two members' states of one group as one, the same whichever comes first. */
export function mergeGroupDocumentReplicas(local: State, remote: State): State {
  assertState(local);
  assertState(remote);
  const joined = joinValid(local, remote);
  assertJoined(joined);
  return joined;
}
