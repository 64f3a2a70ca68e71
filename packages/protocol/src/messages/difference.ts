import { textEditSpan } from "../editing/richText/textEditSpan.js";
import { hasSameItems } from "../values/equality.js";
import { isRecord } from "../values/primitives.js";
import { rememberPairs } from "../values/rememberPairs.js";

type Members = Readonly<Record<string, unknown>>;
type TextDifference = readonly [start: number, end: number, text: string];

/**
 * What one JSON value has differently from another, itself JSON:
 * - of a record or a list, the members that differ, null for one that is gone from a record. A new one stands before the next
 *   that is told, or else last: groups compare their states as texts;
 * - of a text, what stands in place of the known one from `start` to `end`; of a list the same, and the members that differ
 *   beside that;
 * - of anything else the new value, in a list of its own.
 */
export type Difference =
  | { readonly [member: string]: Difference | null }
  | readonly [value: unknown]
  | TextDifference
  | readonly [start: number, end: number, items: readonly unknown[], members: Difference];

export const NO_DIFFERENCE: Difference = {};

/** Undefined when there is nothing. Values are never altered, so nobody looks into what is the same object. */
export function findDifference(known: unknown, value: unknown): Difference | undefined {
  if (known === value) return undefined;
  if (typeof known === "string" && typeof value === "string") {
    const { prefix, previousEnd, nextEnd } = textEditSpan(known, value);
    return [prefix, previousEnd, value.slice(prefix, nextEnd)];
  }
  if (Array.isArray(known) && Array.isArray(value)) return findListDifference(value, known);
  return isRecord(known) && isRecord(value) ? findRecordDifference(known, value) : [value];
}

function findRecordDifference(known: Members, value: Members): Difference | undefined {
  const text = findDifference(known.text, value.text);
  const moved = isTextDifference(text) ? moveWithText(known, text) : known;
  const members: [string, Difference | null][] = [];
  let isNewBefore = false;
  // The open note of a document is nearly always its live one: both are compared once.
  let last: { known: unknown; member: unknown; difference: Difference | undefined } | undefined;
  for (const name of Object.keys(value)) {
    const member = value[name];
    // To JSON, a member without a value is none.
    if (member === undefined) continue;
    const knownMember = getMember(moved, name);
    if (!last || last.known !== knownMember || last.member !== member) {
      const difference = name === "text" ? text : findDifference(knownMember, member);
      last = { known: knownMember, member, difference };
    }
    const { difference } = last;
    if (difference || isNewBefore) members.push([name, difference ?? NO_DIFFERENCE]);
    isNewBefore = knownMember === undefined;
  }
  for (const name of Object.keys(known))
    if (known[name] !== undefined && getMember(value, name) === undefined) members.push([name, null]);
  return members.length > 0 ? Object.fromEntries(members) : undefined;
}

/** Nothing that every object has, such as "constructor". */
const getMember = (record: Members, name: string): unknown =>
  Object.hasOwn(record, name) ? record[name] : undefined;

/** Nobody compares thousands of pins or points twice. */
const findListDifference = rememberPairs(compareLists);

function compareLists(value: readonly unknown[], known: readonly unknown[]): Difference | undefined {
  const shorter = Math.min(known.length, value.length);
  const areAlone = known.length === 1 && value.length === 1;
  const members: [number, Difference][] = [];
  /**
   * Whether the item is still there. Notes, strokes and pictures have ids: while something changes in them, they stay what they are.
   * So does a record without one that is alone in its list, as the version of a text mostly is. Of thousands of points, new ones are
   * told sooner.
   */
  const isKept = (knownPlace: number, place: number): boolean => {
    const [item, next] = [known[knownPlace], value[place]];
    const isNamed = isRecord(item) && isRecord(next) && (areAlone || item.id !== undefined);
    if (isNamed && item.id !== next.id) return false;
    const difference = findDifference(item, next);
    if (isNamed && difference) members.push([place, difference]);
    return isNamed || !difference;
  };
  let start = 0;
  while (start < shorter && isKept(start, start)) start++;
  let kept = 0;
  while (kept < shorter - start && isKept(known.length - 1 - kept, value.length - 1 - kept)) kept++;
  const [end, valueEnd] = [known.length - kept, value.length - kept];
  const beside: Difference = Object.fromEntries(members);
  if (end > start || valueEnd > start) return [start, end, value.slice(start, valueEnd), beside];
  return members.length > 0 ? beside : undefined;
}

/** The value that differs so from the known one. Throws where it is the difference to something else. */
export function applyDifference(known: unknown, difference: unknown): unknown {
  if (!Array.isArray(difference)) return applyMembers(known, difference);
  if (difference.length === 1) return difference[0];
  const [start, end, added, members] = difference;
  const isThere = 0 <= start && start <= end && end <= ((known as string | unknown[] | null)?.length ?? -1);
  if (isThere && typeof known === "string" && typeof added === "string")
    return `${known.slice(0, start)}${added}${known.slice(end)}`;
  if (isThere && Array.isArray(known) && Array.isArray(added))
    return applyMembers([...known.slice(0, start), ...added, ...known.slice(end)], members);
  throw new Error("This is the difference to something else.");
}

function applyMembers(known: unknown, difference: unknown): unknown {
  const changes = isRecord(difference) ? Object.entries(difference) : [];
  if (isRecord(difference) && changes.length === 0) return known;
  if (!isRecord(difference) || typeof known !== "object" || known === null)
    throw new Error("This is the difference to something else.");
  const { text } = difference;
  const members = new Map<string, unknown>(
    Object.entries(isRecord(known) && isTextDifference(text) ? moveWithText(known, text) : known),
  );
  let added: [string, unknown][] = [];
  const addedBefore = new Map<string, typeof added>();
  for (const [name, change] of changes)
    if (change === null) members.delete(name);
    else if (members.has(name)) {
      members.set(name, applyDifference(members.get(name), change));
      if (added.length > 0) addedBefore.set(name, added);
      added = [];
    } else added.push([name, applyDifference(undefined, change)]);
  if (Array.isArray(known)) return [...members.values()];
  const placed = [...members].flatMap((member) => [...(addedBefore.get(member[0]) ?? []), member]);
  return Object.fromEntries([...placed, ...added]);
}

const isTextDifference = (difference: unknown): difference is TextDifference =>
  Array.isArray(difference) && difference.length === 3;

const OFFSETS = ["start", "end", "textOffset"] as const;

/** What stands behind a change of a note's text moves with it: nobody has to tell that of each mark and picture. */
function moveWithText(note: Members, [start, end, text]: TextDifference): Members {
  const shift = text.length - (end - start);
  const moveItem = (item: unknown) => {
    if (!isRecord(item)) return item;
    const behind = OFFSETS.filter((name) => typeof item[name] === "number" && item[name] >= end);
    return behind.length === 0
      ? item
      : { ...item, ...Object.fromEntries(behind.map((name) => [name, (item[name] as number) + shift])) };
  };
  const moveLists = (holder: Members, names: readonly string[]): Members => {
    const moved = names.flatMap((name) => {
      const list = holder[name];
      const items = Array.isArray(list) ? list.map(moveItem) : [];
      return Array.isArray(list) && !hasSameItems(list, items) ? [[name, items]] : [];
    });
    return moved.length === 0 ? holder : { ...holder, ...Object.fromEntries(moved) };
  };
  const { richText } = note;
  const moved = isRecord(richText) ? moveLists(richText, ["ranges", "paragraphs"]) : richText;
  return moveLists(moved === richText ? note : { ...note, richText: moved }, ["attachments"]);
}
