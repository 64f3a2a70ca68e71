import { isRecord } from "../../values/primitives.js";
import { rememberEach } from "../../values/rememberEach.js";

/** 16 MiB of JSON text. Only states up to there serve as a base. */
export const GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES = 16 * 1024 * 1024;
export const GROUP_STATE_DELTA_MAX_DEPTH = 32;
export const MAX_NAME_LENGTH = 1024;

export type JsonRecord = Record<string, unknown>;

const encoder = new TextEncoder();
const MAX_STRETCH = 16_384;
const MAX_SHORT = 1024;
/** Any that takes more than one byte. */
const WIDE_CHARACTER = /[\x80-\uffff]/;
/** A UTF-16 unit takes at most three bytes. */
const scratch = new Uint8Array(3 * MAX_STRETCH);

/**
 * The bytes of a JSON text in UTF-8. Whole states are measured at each letter, and to write one into memory of its own
 * takes a hundred times as long as stretch by stretch.
 */
export function groupStateDeltaBytes(text: string): number {
  // A letter has dozens of names and values measured, and even one stretch takes longer than to look at such a text.
  if (text.length <= MAX_SHORT && !WIDE_CHARACTER.test(text)) return text.length;
  let bytes = 0;
  for (let start = 0; start < text.length; ) {
    let end = Math.min(start + MAX_STRETCH, text.length);
    // The halves of a pair stay together.
    if (end < text.length && (text.charCodeAt(end - 1) & 0xfc00) === 0xd800) end--;
    bytes += encoder.encodeInto(text.slice(start, end), scratch).written;
    start = end;
  }
  return bytes;
}

/** The same of a value's compact text. */
export const jsonBytes = (value: unknown): number => groupStateDeltaBytes(JSON.stringify(value));

const measureOnce = rememberEach<object, number>(jsonBytes);

/** The same for a part of a state, which is never altered: it is asked for when it comes, when it is sent and when it goes. */
export const partBytes = (value: unknown): number =>
  typeof value === "object" && value !== null ? measureOnce(value) : jsonBytes(value);

/** The same of a record of such parts. */
export const recordBytes = (record: object): number =>
  Object.entries(record).reduce(
    (bytes, [name, part], index) => bytes + jsonBytes(name) + (index === 0 ? 1 : 2) + partBytes(part),
    2,
  );

/** Names that mean something else than a member in careless code, of ours or of a peer. */
const REFUSED_NAMES = new Set(["__proto__", "constructor", "prototype"]);

export const isSafeName = (name: unknown): name is string =>
  typeof name === "string" && name.length <= MAX_NAME_LENGTH && !REFUSED_NAMES.has(name);

/** Whether a value can take part in a difference: finite, of bounded depth and without refused names. */
export function safeJson(value: unknown, depth = 0): boolean {
  if (depth > GROUP_STATE_DELTA_MAX_DEPTH) return false;
  if (typeof value === "number") return Number.isFinite(value);
  if (typeof value !== "object" || value === null)
    return value === null || typeof value === "string" || typeof value === "boolean";
  if (Array.isArray(value)) return value.every((item) => safeJson(item, depth + 1));
  return Object.entries(value).every(([name, member]) => isSafeName(name) && safeJson(member, depth + 1));
}

/** Whether two values have the same text: the order of members counts. */
export function sameJson(left: unknown, right: unknown): boolean {
  if (left === right) return true;
  if (Array.isArray(left) && Array.isArray(right))
    return left.length === right.length && left.every((item, index) => sameJson(item, right[index]));
  if (!isRecord(left) || !isRecord(right)) return false;
  const [leftNames, rightNames] = [Object.keys(left), Object.keys(right)];
  return (
    leftNames.length === rightNames.length &&
    leftNames.every(
      (name, index) =>
        name === rightNames[index] && (left[name] === right[name] || sameJson(left[name], right[name])),
    )
  );
}
