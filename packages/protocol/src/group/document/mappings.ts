/*
 * Describes how ids change on the way from one group to another, as a chain of steps, and derives
 * the new ids from it. A mapping from outside is asserted first, since the derivation and the
 * shortening rely on an unbroken chain. Composed and merged mappings are brought to one or two
 * steps that yield the same ids as the longer chain. Nothing is kept here between calls, though
 * the hashes come from the cache behind `scopedHash`.
 */
import { canonicalJson } from "../../values/canonicalJson.js";
import { compareStableIdentifiers } from "../../values/identifiers.js";
import { isRecord } from "../../values/primitives.js";
import type { GroupDocumentImportMapping } from "../records.js";
import { GroupDocumentReplicaError } from "./errors.js";
import {
  IMPORTED_HISTORY_PREFIX,
  IMPORTED_NOTE_PREFIX,
  isReplicaIdentifier,
  keepsIdInEveryGroup,
  scopedHash,
} from "./identities.js";
import { MAX_GROUP_DOCUMENT_REPLICA_ACTORS } from "./validate.js";

type Mapping = GroupDocumentImportMapping;
type Step = Mapping["steps"][number];

/**
 * `remap` follows from the two ids, and `assertMapping` refuses a step where it says otherwise.
 */
export const importStep = (sourceGroupId: string, targetGroupId: string): Step => ({
  sourceGroupId,
  targetGroupId,
  remap: sourceGroupId !== targetGroupId,
});

/** How ids change when the notes of one group go to another. */
export const importMapping = (sourceGroupId: string, targetGroupId: string): Mapping => ({
  sourceGroupId,
  targetGroupId,
  steps: [importStep(sourceGroupId, targetGroupId)],
});

/**
 * Who leaves a group takes its notes along under other ids, the same wherever he goes. Once he is back, or the group has
 * become part of another one, all use those.
 */
export const leavingMapping = (sourceGroupId: string): Mapping => importMapping(sourceGroupId, "elsewhere");

/**
 * The steps must form a chain from source to target: A to B, then B to C, for a mapping from A to
 * C. An empty list is refused even where source and target are the same; that takes one step with
 * `remap` false.
 */
export function assertMapping(value: unknown): asserts value is Mapping {
  const invalid = () => new GroupDocumentReplicaError("Invalid import mapping.");
  if (
    !isRecord(value) ||
    !isReplicaIdentifier(value.sourceGroupId) ||
    !isReplicaIdentifier(value.targetGroupId)
  )
    throw invalid();
  const { steps } = value;
  if (!Array.isArray(steps) || steps.length === 0) throw invalid();
  if (steps.length > MAX_GROUP_DOCUMENT_REPLICA_ACTORS)
    throw new GroupDocumentReplicaError("Import mapping capacity reached.", "replica_limit");
  // The group reached so far: each step has to start there, and the last has to end at the target.
  let groupId = value.sourceGroupId;
  for (const step of steps as unknown[]) {
    if (
      !isRecord(step) ||
      step.sourceGroupId !== groupId ||
      !isReplicaIdentifier(step.targetGroupId) ||
      step.remap !== (step.sourceGroupId !== step.targetGroupId)
    )
      throw invalid();
    groupId = step.targetGroupId;
  }
  if (groupId !== value.targetGroupId) throw invalid();
}

export function isGroupDocumentImportMapping(value: unknown): value is Mapping {
  try {
    assertMapping(value);
    return true;
  } catch {
    // A mapping with too many steps also ends here, so the caller can't tell it from a malformed
    // one.
    return false;
  }
}

/** The id that a note or history entry of the source group has in the target group. */
export function mapGroupDocumentImportedId(
  mapping: Mapping,
  id: string,
  kind: "note" | "history" = "note",
): string {
  // Checked for callers from outside; code that has asserted its mapping calls `mapImportedId`
  // directly and saves this for each id.
  assertMapping(mapping);
  if (!isReplicaIdentifier(id)) throw new GroupDocumentReplicaError("Invalid import identity.");
  return mapImportedId(mapping, id, kind);
}

export function mapImportedId({ steps }: Mapping, id: string, kind: "note" | "history"): string {
  const prefix = kind === "note" ? IMPORTED_NOTE_PREFIX : IMPORTED_HISTORY_PREFIX;
  // An id that an earlier import made stays, since a second hash would give the same note another
  // id.
  if (id.startsWith(prefix) || (kind === "note" && keepsIdInEveryGroup(id))) return id;
  // The first remapping step settles the id, because its result has the prefix that later steps
  // leave alone. On the way from A to B to C, note "n" gets the hash of A and "n"; neither B nor C
  // enters into it.
  const first = steps.find((step) => step.remap);
  return first ? prefix + scopedHash(first.sourceGroupId, id) : id;
}

/** The same mapping in the fewest steps. */
function normalizedMapping({ sourceGroupId, targetGroupId, steps }: Mapping): Mapping {
  const first = steps.find((step) => step.remap);
  // Where the ends differ, one direct step gives the same ids, as the first remapping step starts
  // at the source anyway. A way back to the source needs two: a single step from A to A would say
  // that the ids never changed. So A to B to C to A becomes A to B, B to A.
  if (!first || sourceGroupId !== targetGroupId) return importMapping(sourceGroupId, targetGroupId);
  return {
    sourceGroupId,
    targetGroupId,
    steps: [importStep(sourceGroupId, first.targetGroupId), importStep(first.targetGroupId, sourceGroupId)],
  };
}

export function composeGroupDocumentImportMappings(first: Mapping, second: Mapping): Mapping {
  assertMapping(first);
  assertMapping(second);
  if (first.targetGroupId !== second.sourceGroupId)
    throw new GroupDocumentReplicaError("Import mappings do not form a chain.", "wrong_group");
  // The order matters: the steps of the first come first, as its source is what the ids are hashed
  // with.
  return normalizedMapping({
    sourceGroupId: first.sourceGroupId,
    targetGroupId: second.targetGroupId,
    steps: [...first.steps, ...second.steps],
  });
}

/** Each mapping once, in its fewest steps and in the order that all members write. */
export function mergeGroupDocumentImportMappings(mappings: readonly Mapping[]): Mapping[] {
  const byMove = new Map<string, string>();
  for (const mapping of mappings) {
    assertMapping(mapping);
    const normalized = normalizedMapping(mapping);
    const { sourceGroupId, targetGroupId, steps } = normalized;
    // The last part keeps A to A apart from A to B to A, which have the same ends but different
    // ids.
    const key = JSON.stringify([sourceGroupId, targetGroupId, steps.some((step) => step.remap)]);
    const text = canonicalJson(normalized);
    const known = byMove.get(key);
    // A to B to A and A to C to A share a key and yield the same ids. The smaller text wins, so
    // the choice doesn't depend on the order of the mappings.
    if (known === undefined || text < known) byMove.set(key, text);
  }
  return [...byMove.values()].sort(compareStableIdentifiers).map((text) => {
    const { sourceGroupId, targetGroupId, steps } = JSON.parse(text) as Mapping;
    return {
      sourceGroupId,
      targetGroupId,
      steps: steps.map((step) => importStep(step.sourceGroupId, step.targetGroupId)),
    };
  });
}
