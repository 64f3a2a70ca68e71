import { isRecord } from "../../values/primitives.js";
import {
  GROUP_STATE_DELTA_MAX_DEPTH,
  GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES,
  isSafeName,
  type JsonRecord,
  jsonBytes,
  partBytes,
  safeJson,
  sameJson,
} from "./json.js";

export const GROUP_STATE_DELTA_MAX_OPS = 128;
export const GROUP_STATE_DELTA_MAX_BYTES = 256 * 1024;

/** One step from a state to the next. The path leads through records only; the empty one is the whole state. */
export type GroupStateDeltaOperation =
  | { readonly op: "set"; readonly path: readonly string[]; readonly value: unknown }
  | { readonly op: "delete"; readonly path: readonly string[] };

class TooManyOperations extends Error {}

/** The steps from one value to another, or null when there are more than a difference may have. */
export function createOperations(before: unknown, after: unknown): GroupStateDeltaOperation[] | null {
  const operations: GroupStateDeltaOperation[] = [];
  const emit = (operation: GroupStateDeltaOperation) => {
    if (operations.push(operation) > GROUP_STATE_DELTA_MAX_OPS) throw new TooManyOperations();
  };
  const visit = (old: unknown, now: unknown, path: readonly string[]): void => {
    if (old === now) return;
    if (!isRecord(old) || !isRecord(now)) {
      if (!sameJson(old, now)) emit({ op: "set", path, value: now });
      return;
    }
    const [names, oldNames] = [Object.keys(now), Object.keys(old)];
    if (names.length === oldNames.length && names.every((name, index) => name === oldNames[index])) {
      // Of thousands of notes, a letter changes one.
      for (const name of names) if (old[name] !== now[name]) visit(old[name], now[name], [...path, name]);
      return;
    }
    const kept = oldNames.filter((name) => Object.hasOwn(now, name));
    const added = names.filter((name) => !Object.hasOwn(old, name));
    // Sets change members in place or add them at the end; another order takes the whole record.
    if (!names.every((name, index) => name === (kept[index] ?? added[index - kept.length]))) {
      emit({ op: "set", path, value: now });
      return;
    }
    for (const name of oldNames) if (!Object.hasOwn(now, name)) emit({ op: "delete", path: [...path, name] });
    for (const name of kept) visit(old[name], now[name], [...path, name]);
    for (const name of added) emit({ op: "set", path: [...path, name], value: now[name] });
  };
  try {
    visit(before, after, []);
    return operations;
  } catch (error) {
    if (error instanceof TooManyOperations) return null;
    throw error;
  }
}

export interface SizedState {
  readonly value: unknown;
  /** Of its compact text, kept up to date so that it needn't be written after each step. */
  readonly bytes: number;
}

/** What a member takes beside its value: the name, its colon, and the comma beside a neighbour. */
const frameBytes = (name: string, hasOthers: boolean): number => jsonBytes(name) + 1 + (hasOthers ? 1 : 0);

/**
 * The state after one step, or null when the step doesn't fit it. What the state held before stays as it was, but for the
 * `copies` that earlier steps have made.
 */
function applyOperation(
  { value: state, bytes }: SizedState,
  operation: GroupStateDeltaOperation,
  copies: Set<JsonRecord>,
): SizedState | null {
  const value = operation.op === "set" ? operation.value : undefined;
  const name = operation.path.at(-1);
  if (name === undefined) return operation.op === "set" ? { value, bytes: jsonBytes(value) } : null;
  if (!isRecord(state)) return null;
  const copy = (record: JsonRecord): JsonRecord => {
    if (copies.has(record)) return record;
    const copied = { ...record };
    copies.add(copied);
    return copied;
  };
  const root = copy(state);
  let parent = root;
  for (const step of operation.path.slice(0, -1)) {
    const child = Object.hasOwn(parent, step) ? parent[step] : undefined;
    if (!isRecord(child)) return null;
    parent = parent[step] = copy(child);
  }
  const isPresent = Object.hasOwn(parent, name);
  const oldBytes = isPresent ? partBytes(parent[name]) : 0;
  if (operation.op === "set" && isPresent) {
    parent[name] = value;
    return { value: root, bytes: bytes + partBytes(value) - oldBytes };
  }
  const hasOthers = Object.keys(parent).length > (isPresent ? 1 : 0);
  const frame = frameBytes(name, hasOthers);
  if (operation.op === "delete") {
    if (!isPresent) return null;
    delete parent[name];
    return { value: root, bytes: bytes - frame - oldBytes };
  }
  parent[name] = value;
  return { value: root, bytes: bytes + partBytes(value) + frame };
}

/** The state after all steps, or null when one doesn't fit or the state outgrows a message. */
export function applyOperations(
  base: SizedState,
  operations: readonly GroupStateDeltaOperation[],
): SizedState | null {
  let state: SizedState | null = base;
  const copies = new Set<JsonRecord>();
  for (const operation of operations) {
    state = applyOperation(state, operation, copies);
    if (!state || state.bytes > GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES) return null;
  }
  return state.value === null ? null : state;
}

/**
 * The bytes of the state to which the steps from `createOperations` lead, without making it: with 1500 pins that takes
 * half a millisecond.
 */
export function bytesAfter(base: SizedState, operations: readonly GroupStateDeltaOperation[]): number {
  /** Of records that gain or lose some. */
  const memberCounts = new Map<JsonRecord, number>();
  let { bytes } = base;
  for (const operation of operations) {
    const name = operation.path.at(-1);
    const added = operation.op === "set" ? partBytes(operation.value) : 0;
    if (name === undefined) return added;
    const parent = operation.path
      .slice(0, -1)
      .reduce((record, step) => record[step] as JsonRecord, base.value as JsonRecord);
    const isPresent = Object.hasOwn(parent, name);
    bytes += added - (isPresent ? partBytes(parent[name]) : 0);
    if (operation.op === "set" && isPresent) continue;
    const count = memberCounts.get(parent) ?? Object.keys(parent).length;
    const change = isPresent ? -1 : 1;
    memberCounts.set(parent, count + change);
    bytes += change * frameBytes(name, Math.max(count, count + change) > 1);
  }
  return bytes;
}

/** Whether a peer's step keeps every rule; other members than its own are refused. */
function isOperation(value: unknown): value is GroupStateDeltaOperation {
  if (!isRecord(value)) return false;
  const { op, path } = value;
  if (!Array.isArray(path) || path.length > GROUP_STATE_DELTA_MAX_DEPTH || !path.every(isSafeName))
    return false;
  const memberCount = Object.keys(value).length;
  if (op === "delete") return memberCount === 2 && path.length > 0;
  return (
    op === "set" && memberCount === 3 && Object.hasOwn(value, "value") && safeJson(value.value, path.length)
  );
}

/** The bytes of a difference's JSON text. */
export const patchBytes = (operations: readonly GroupStateDeltaOperation[]): number =>
  operations.reduce((bytes, operation) => {
    if (operation.op === "delete") return bytes + jsonBytes(operation);
    return bytes + jsonBytes({ ...operation, value: 0 }) - 1 + partBytes(operation.value);
  }, 1 + Math.max(1, operations.length));

export const isPatch = (value: unknown): value is GroupStateDeltaOperation[] =>
  Array.isArray(value) &&
  value.length <= GROUP_STATE_DELTA_MAX_OPS &&
  value.every(isOperation) &&
  patchBytes(value) <= GROUP_STATE_DELTA_MAX_BYTES;
