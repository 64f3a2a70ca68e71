/*
 * Builds a group's first replica state and derives each later one from a local edit. Both entry
 * points refuse malformed arguments before they compute anything, and both pass their result
 * through assertState before handing it out. Working out what an edit writes is left to writeEdit,
 * which gets its arguments only after they were tested here.
 */
import { isValidAutoDeletedNoteForSync } from "../../document/history.js";
import { isValidLiveDocument } from "../../document/liveDocument.js";
import type { AutoDeletedNote, LiveDocument } from "../../document/types.js";
import { digest } from "../../values/canonicalJson.js";
import { isRecord, isWholeNumber } from "../../values/primitives.js";
import type { GroupDocumentReplicaState } from "../records.js";
import { GroupDocumentReplicaError } from "./errors.js";
import { isReplicaIdentifier } from "./identities.js";
import { newNote } from "./notes.js";
import { type CausalClock, entryOf, sortedMap, write } from "./registers.js";
import { keepTombstones, sortedIds } from "./tombstones.js";
import { assertState, MAX_GROUP_DOCUMENT_REPLICA_ACTORS } from "./validate.js";
import { type ObservedGroupDocument, writeEdit } from "./writeEdit.js";

type State = GroupDocumentReplicaState;

const MAX_ACTOR_ID_LENGTH = 1024;

const isHistory = (value: unknown): value is AutoDeletedNote[] =>
  Array.isArray(value) && value.every(isValidAutoDeletedNoteForSync);
const isIdList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every(isReplicaIdentifier);

/** The first state of a group. Whoever makes it from the same room makes the same one. */
export function createGroupDocumentReplica(
  groupId: string,
  document: LiveDocument,
  history: readonly AutoDeletedNote[] = [],
  deletedPinIds: readonly string[] = [],
): State {
  if (
    !isReplicaIdentifier(groupId) ||
    !isValidLiveDocument(document) ||
    !isHistory(history) ||
    !isIdList(deletedPinIds)
  )
    throw new GroupDocumentReplicaError("Invalid group bootstrap.");
  const deleted = new Set(deletedPinIds);
  // The digest makes equal input give an equal actor, so members who start from the same room hold
  // the same dots and mergeRegister finds nothing to add. Different input gets another actor;
  // under a shared one, the same dot could carry two values, which mergeRegister refuses as a
  // conflict. Sorting the distinct deleted ids keeps their order and repeats out of the digest.
  const actor = `seed:${digest([groupId, document, history, sortedIds(deleted)])}`;
  const dot = { actor, counter: 1 };
  const { live, pins, defaultColor, autoClearSeconds, autoClearDeadline, version } = document;
  // Each register starts with the same dot, and the clock has to cover it: checkRegister refuses a
  // counter above the clock's. Notes with a deleted id are left out because checkNote rejects a
  // note that also has a tombstone.
  const state: State = {
    schemaVersion: 1,
    groupId,
    clock: { [actor]: 1 },
    liveId: write(dot, live.id),
    defaultColor: write(dot, defaultColor),
    timer: write(dot, { autoClearSeconds, autoClearDeadline }),
    notes: sortedMap(
      [live, ...pins]
        .filter(({ id }) => !deleted.has(id))
        .map((note) => [note.id, newNote(groupId, note, note.id !== live.id, dot)]),
    ),
    history: sortedMap(history.map((entry) => [entry.id, write(dot, entry)])),
    deletedPinIds: keepTombstones(deleted),
    deletedHistoryIds: [],
    importedPinIds: [],
    documentVersion: version,
  };
  assertState(state);
  return state;
}

/**
 * An observed clock may lag behind the state's but not run ahead. With { a: 5 } in the state, { a:
 * 3 } passes, while { a: 6 } fails, and so does any actor that the state doesn't know. Actors may
 * be missing from it.
 */
function isObservedClock(value: unknown, clock: CausalClock): value is CausalClock {
  if (!isRecord(value)) return false;
  const entries = Object.entries(value);
  return (
    entries.length <= MAX_GROUP_DOCUMENT_REPLICA_ACTORS &&
    entries.every(
      ([actor, counter]) =>
        isReplicaIdentifier(actor) && isWholeNumber(counter, entryOf(clock, actor) ?? 0) && counter > 0,
    )
  );
}

/**
 * The state after one edit of the local member: what is different between the two documents is written, and nothing
 * else. Throws when the edit is malformed or would pass a bound; the state then stays as it is.
 */
export function updateGroupDocumentReplica(
  state: State,
  actorId: string,
  before: LiveDocument,
  after: LiveDocument,
  history?: readonly AutoDeletedNote[],
  deletedPinIds: readonly string[] = [],
  observed: ObservedGroupDocument = {},
): State {
  const { beforeHistory, beforeClock, deletedHistoryIds = [] } = observed;
  assertState(state);
  if (
    typeof actorId !== "string" ||
    actorId.length === 0 ||
    actorId.length > MAX_ACTOR_ID_LENGTH ||
    !isValidLiveDocument(before) ||
    !isValidLiveDocument(after) ||
    !(history === undefined || isHistory(history)) ||
    !(beforeHistory === undefined || isHistory(beforeHistory)) ||
    !isIdList(deletedPinIds) ||
    !isIdList(deletedHistoryIds)
  )
    throw new GroupDocumentReplicaError("Invalid local document change.");
  // Tested apart from the other arguments, as it is measured against the state's own clock, which
  // assertState has checked by now.
  if (beforeClock !== undefined && !isObservedClock(beforeClock, state.clock))
    throw new GroupDocumentReplicaError("Invalid observed causal clock.");
  const updated = writeEdit(state, actorId, before, after, history, deletedPinIds, observed);
  // Passing also records the new state as valid, so the next edit that starts from it skips the
  // full check.
  assertState(updated);
  return updated;
}
