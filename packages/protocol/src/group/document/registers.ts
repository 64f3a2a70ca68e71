import { deepCopy } from "../../values/deepCopy.js";
import { deepEqualSameKeys, hasSameItems } from "../../values/equality.js";
import { compareStableIdentifiers } from "../../values/identifiers.js";
import type { CausalRegister, CausalVersion } from "../records.js";
import { GroupDocumentReplicaError } from "./errors.js";

export const MAX_GROUP_DOCUMENT_REPLICA_CONCURRENT_VALUES = 16;

/** Of each actor, the newest counter that a state has seen. */
export type CausalClock = Readonly<Record<string, number>>;
/** Who writes, and their how-manieth write it is. */
export type Dot = Pick<CausalVersion<unknown>, "actor" | "counter">;

export const NOTHING_SEEN: CausalClock = {};

/** A map's own entry: every identifier is a key, "__proto__" and "constructor" too. */
export const entryOf = <Value>(map: Readonly<Record<string, Value>>, key: string): Value | undefined =>
  Object.hasOwn(map, key) ? map[key] : undefined;

/** A map with its keys in the one order that all members write. */
export function sortedMap<Value>(entries: Iterable<readonly [string, Value]>): Record<string, Value> {
  const list = [...entries];
  // Mostly they come from such a map.
  const isSorted = list.every(([key], index) => index === 0 || list[index - 1]![0] <= key);
  return Object.fromEntries(
    isSorted ? list : list.sort(([left], [right]) => compareStableIdentifiers(left, right)),
  );
}

/** The sorted map with other values, and without the entries that have none any more. */
export function replaceEntries<Value>(
  map: Readonly<Record<string, Value>>,
  entries: ReadonlyMap<string, Value | undefined>,
): Readonly<Record<string, Value>> {
  if (entries.size === 0) return map;
  const replaced = { ...map, ...Object.fromEntries(entries) } as Record<string, Value>;
  const isInPlace = [...entries].every(([key, value]) => value !== undefined && Object.hasOwn(map, key));
  return isInPlace
    ? replaced
    : sortedMap(Object.entries(replaced).filter(([, value]) => value !== undefined));
}

/** In the same order as well. */
export const hasSameKeys = (left: object, right: object): boolean =>
  hasSameItems(Object.keys(left), Object.keys(right));

export const compareVersion = (left: Dot, right: Dot): number =>
  left.counter - right.counter || compareStableIdentifiers(left.actor, right.actor);

export const hasSeen = (clock: CausalClock, { actor, counter }: Dot): boolean =>
  (entryOf(clock, actor) ?? 0) >= counter;

/** What either has seen. */
export const joinClocks = (left: CausalClock, right: CausalClock): CausalClock =>
  sortedMap(
    [...new Set([...Object.keys(left), ...Object.keys(right)])].map((actor) => [
      actor,
      Math.max(entryOf(left, actor) ?? 0, entryOf(right, actor) ?? 0),
    ]),
  );

export const winner = <Value>(register: CausalRegister<Value>): Value => register.at(-1)!.value;

export const write = <Value>({ actor, counter }: Dot, value: Value): CausalRegister<Value> => [
  { actor, counter, value: deepCopy(value) },
];

/** The write in place of all that its author had seen; without a clock that is everything. */
export function replace<Value>(
  register: CausalRegister<Value>,
  dot: Dot,
  value: Value,
  seen?: CausalClock,
): CausalRegister<Value> {
  const unseen = seen
    ? register.filter((version) => version.actor !== dot.actor && !hasSeen(seen, version))
    : [];
  return [...unseen, ...write(dot, value)].sort(compareVersion);
}

/** The known list or record where the other one has the same parts: what was found out about it goes on being of use. */
export function keepKnown<Value extends object>(value: Value, known: Value): Value {
  if (value === known) return known;
  const names = Object.keys(value) as (keyof Value)[];
  const knownNames = Object.keys(known);
  return names.length === knownNames.length &&
    names.every((name, index) => name === knownNames[index] && value[name] === known[name])
    ? known
    : value;
}

export const isSameDot = (left: Dot, right: Dot): boolean =>
  left.counter === right.counter && left.actor === right.actor;

/**
 * What neither side has replaced. A version that one side has seen and no longer holds was replaced or deleted there.
 * Answers with the left register itself when nothing is different in it, or else with the right one.
 */
export function mergeRegister<Value>(
  left: CausalRegister<Value>,
  right: CausalRegister<Value>,
  leftClock: CausalClock,
  rightClock: CausalClock,
): CausalRegister<Value> {
  if (left === right) return left;
  const added: CausalVersion<Value>[] = [];
  for (const version of right) {
    const known = left.find((candidate) => isSameDot(candidate, version));
    if (!known) {
      if (!hasSeen(leftClock, version)) added.push(version);
    } else if (!deepEqualSameKeys(known.value, version.value))
      throw new GroupDocumentReplicaError("One causal dot contains different values.", "dot_conflict");
  }
  const kept = left.filter(
    (version) => !hasSeen(rightClock, version) || right.some((candidate) => isSameDot(candidate, version)),
  );
  if (added.length === 0 && kept.length === left.length) return left;
  const merged = [...kept, ...added].sort(compareVersion);
  if (merged.length > MAX_GROUP_DOCUMENT_REPLICA_CONCURRENT_VALUES)
    throw new GroupDocumentReplicaError("Too many concurrent field values.", "replica_limit");
  return keepKnown(merged, right);
}
