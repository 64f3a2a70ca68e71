/*
 * Carries a document from one group into another and joins the documents of several groups into
 * one. The ids of the source are first rewritten by an import mapping, then both sides are aligned
 * and joined. Callers that bring unchecked states have them asserted before any of this and the
 * result asserted after it; `importValidStates` leaves both out, so its caller answers for them.
 * Nothing is shared between calls: each step hands a state on to the next.
 */
import { compareStableIdentifiers } from "../../values/identifiers.js";
import type { GroupDocumentImportMapping, GroupDocumentReplicaState } from "../records.js";
import { alignReplicaAliases, mapIds, repairLegacyOrigins } from "./aliases.js";
import { GroupDocumentReplicaError } from "./errors.js";
import { isReplicaIdentifier } from "./identities.js";
import { assertJoined, join, joinValid } from "./join.js";
import { assertMapping, importMapping, mapImportedId } from "./mappings.js";
import { keepImportedPins } from "./notes.js";
import { assertState } from "./validate.js";

type State = GroupDocumentReplicaState;
type Mapping = GroupDocumentImportMapping;

/** The state in another group. Unless it keeps its live note, that goes on as a pin while there is something in it. */
function remapDocumentReplica(source: State, mapping: Mapping, keepsLive: boolean): State {
  // The spread puts the new group id into a copy, so the source state stays as it was.
  const mapped = mapIds(
    { ...repairLegacyOrigins(source), groupId: mapping.targetGroupId },
    (id) => mapImportedId(mapping, id, "note"),
    (id) => mapImportedId(mapping, id, "history"),
  );
  // The live ids are taken from the mapped state, since the notes are already filed under their
  // new ids. A mapping without a remapping step stays in its group, where the live note goes on as
  // such.
  const formerLive =
    keepsLive || !mapping.steps.some((step) => step.remap) ? [] : mapped.liveId.map(({ value }) => value);
  const ids = [...(mapped.importedPinIds ?? []), ...formerLive];
  return { ...mapped, importedPinIds: keepImportedPins(ids, mapped.notes, new Set(mapped.deletedPinIds)) };
}

/** The document for a group of its own, and how its ids changed. */
export function forkGroupDocumentReplica(
  state: State,
  targetGroupId: string,
): { state: State; mapping: Mapping } {
  assertState(state);
  if (!isReplicaIdentifier(targetGroupId)) throw new GroupDocumentReplicaError("Invalid destination group.");
  // A fork into the same group gives a step that doesn't remap, and so leaves the ids alone.
  const mapping = importMapping(state.groupId, targetGroupId);
  const forked = remapDocumentReplica(state, mapping, true);
  assertState(forked);
  return { state: forked, mapping };
}

/** The destination with another group's document in it. It keeps its own live note, colour and timer. */
export function applyGroupDocumentImportMapping(destination: State, source: State, mapping: Mapping): State {
  assertState(destination);
  assertState(source);
  assertMapping(mapping);
  // Ids are derived from the mapping alone, so one for other groups would file the notes under
  // wrong ids.
  if (source.groupId !== mapping.sourceGroupId || destination.groupId !== mapping.targetGroupId)
    throw new GroupDocumentReplicaError("Import mapping scope mismatch.", "wrong_group");
  const joined = importValid(destination, source, mapping);
  assertJoined(joined);
  return joined;
}

function importValid(destination: State, source: State, mapping: Mapping): State {
  const [target, imported] = alignReplicaAliases([
    repairLegacyOrigins(destination),
    remapDocumentReplica(source, mapping, false),
  ]) as [State, State];
  // Without a remapping step both states belong to one group, and its live note, colour and timer
  // are joined like all else. A way there and back, A to B to A, does remap and goes on below.
  if (!mapping.steps.some((step) => step.remap)) return join(target, imported);
  const { liveId, defaultColor, timer } = target;
  const joined = join(target, { ...imported, liveId: [], defaultColor: [], timer: [] });
  // Put back as they were before the join, whatever the two clocks make of them. They come from
  // the aligned target, so the live id fits the joined notes.
  return { ...joined, liveId, defaultColor, timer };
}

/** The documents of several groups as that of one of them. */
export function importGroupDocumentReplicas(
  canonicalGroupId: string,
  states: readonly State[],
): { state: State; mappings: Mapping[] } {
  if (!isReplicaIdentifier(canonicalGroupId) || states.length === 0)
    throw new GroupDocumentReplicaError("A group import requires source replicas.");
  for (const state of states) assertState(state);
  const imported = importValidStates(canonicalGroupId, states);
  assertJoined(imported.state);
  return imported;
}

/** As `importGroupDocumentReplicas`, for states that are known to be valid. What comes of them isn't tested yet. */
export function importValidStates(
  canonicalGroupId: string,
  states: readonly State[],
): { state: State; mappings: Mapping[] } {
  // States of the same group are joined first, so that each group is imported once and has one
  // mapping. With states of A, B and A, and B as canonical, the mappings are B to B and A to B.
  const groups = new Map<string, State>();
  for (const state of states) {
    const known = groups.get(state.groupId);
    groups.set(state.groupId, known ? joinValid(known, state) : state);
  }
  const canonical = groups.get(canonicalGroupId);
  if (!canonical)
    throw new GroupDocumentReplicaError(
      "The canonical group must be one of the imported groups.",
      "wrong_group",
    );
  groups.delete(canonicalGroupId);
  // Sorted by group id, so that the order in which the groups were given doesn't matter.
  const sources = [...groups.values()].sort((a, b) => compareStableIdentifiers(a.groupId, b.groupId));
  const mappings = [canonical, ...sources].map(({ groupId }) => importMapping(groupId, canonicalGroupId));
  // The first mapping is that of the canonical group to itself, hence the index plus one. With no
  // other group the canonical state is returned as it is.
  const state = sources.reduce(
    (merged, source, index) => importValid(merged, source, mappings[index + 1]!),
    canonical,
  );
  return { state, mappings };
}
