import { MEDIA_PLACEHOLDER } from "../../note/attachment.js";
import type { Attachment } from "../../note/types.js";

/** One change between two texts: previous[start, end) became next[nextStart, nextEnd). */
export interface TextChange {
  start: number;
  end: number;
  nextStart: number;
  nextEnd: number;
}

/**
 * A text as whole characters, so that none is ever torn apart: its code points, and a number of its own for each
 * attachment, whose placeholders all look alike.
 */
export interface Characters {
  codes: Uint32Array;
  /** Where each character begins in the text, and the end of the text. */
  offsets: Uint32Array;
}

/**
 * Above this number of inserted and deleted characters in one place and another, whatever lies between them counts
 * as changed too: finding what stayed takes time with the square of it, here some milliseconds.
 */
const MAX_DIFFERENCES = 1000;
const FIRST_ATTACHMENT_CODE = 0x110000;
const PLACEHOLDER_CODE = MEDIA_PLACEHOLDER.charCodeAt(0);

/** `attachmentIds` gives each attachment its number: use one for all texts that are compared. */
export function readCharacters(
  { text, attachments }: { text: string; attachments: readonly Attachment[] },
  attachmentIds: string[],
): Characters {
  const idByOffset = new Map(attachments.map(({ id, textOffset }) => [textOffset, id]));
  const readAttachment = (offset: number): number => {
    const id = idByOffset.get(offset);
    if (id === undefined) return PLACEHOLDER_CODE;
    const known = attachmentIds.indexOf(id);
    return FIRST_ATTACHMENT_CODE + (known === -1 ? attachmentIds.push(id) - 1 : known);
  };
  const codes = new Uint32Array(text.length);
  const offsets = new Uint32Array(text.length + 1);
  let count = 0;
  for (let offset = 0; offset < text.length; count++) {
    const code = text.codePointAt(offset)!;
    codes[count] = code === PLACEHOLDER_CODE ? readAttachment(offset) : code;
    offsets[count] = offset;
    offset += code > 0xffff ? 2 : 1;
  }
  offsets[count] = text.length;
  return { codes: codes.subarray(0, count), offsets: offsets.subarray(0, count + 1) };
}

/** An offset in each of two texts that is known to be the same place. */
export interface TextAnchor {
  previous: number;
  next: number;
}

/**
 * What changed between two texts, in order and apart from each other: all of it, or before and after an anchor.
 * Where equal letters stand side by side, the texts alone don't tell which are which.
 */
export function findTextChanges(
  previous: Characters,
  next: Characters,
  anchor?: TextAnchor,
): { before: TextChange[]; after: TextChange[] } {
  const [a, b] = [previous.codes, next.codes];
  const toOffsets = (changes: readonly TextChange[]) =>
    changes.map((change) => ({
      start: previous.offsets[change.start]!,
      end: previous.offsets[change.end]!,
      nextStart: next.offsets[change.nextStart]!,
      nextEnd: next.offsets[change.nextEnd]!,
    }));
  const end = anchor ? previous.offsets.indexOf(anchor.previous) : -1;
  const nextEnd = anchor ? next.offsets.indexOf(anchor.next) : -1;
  if (end === -1 || nextEnd === -1) {
    const changes = compare(a, b, { start: 0, end: a.length, nextStart: 0, nextEnd: b.length }, false);
    return { before: toOffsets(changes), after: [] };
  }
  const before = compare(a, b, { start: 0, end, nextStart: 0, nextEnd }, true);
  const after = compare(a, b, { start: end, end: a.length, nextStart: nextEnd, nextEnd: b.length }, false);
  return { before: toOffsets(before), after: toOffsets(after) };
}

/** The changes within a stretch, whose ends are sure to belong together at the side that is looked at first. */
function compare(a: Uint32Array, b: Uint32Array, stretch: TextChange, fromEnd: boolean): TextChange[] {
  let { start, end, nextStart, nextEnd } = stretch;
  const trimStart = () => {
    while (start < end && nextStart < nextEnd && a[start] === b[nextStart]) {
      start++;
      nextStart++;
    }
  };
  const trimEnd = () => {
    while (end > start && nextEnd > nextStart && a[end - 1] === b[nextEnd - 1]) {
      end--;
      nextEnd--;
    }
  };
  if (fromEnd) trimEnd();
  trimStart();
  if (!fromEnd) trimEnd();
  if (start === end && nextStart === nextEnd) return [];
  const rest = { start, end, nextStart, nextEnd };
  if (start === end || nextStart === nextEnd) return [rest];
  return slideChanges(a, b, joinChanceMatches(findDifferences(a, b, rest)), stretch, fromEnd);
}

/**
 * A second "l" in "al" may stand before or behind the first one. Each change goes to where it would be found if it were
 * the only one, so that the same change has the same place in every comparison.
 */
function slideChanges(
  a: Uint32Array,
  b: Uint32Array,
  changes: readonly TextChange[],
  stretch: TextChange,
  toStart: boolean,
): TextChange[] {
  const [step, neighbour] = toStart ? [-1, -1] : [1, 0];
  const slid: TextChange[] = [];
  let limit = toStart ? stretch.start : stretch.end;
  for (const change of toStart ? changes : changes.toReversed()) {
    const { start, end, nextStart, nextEnd } = change;
    const [text, first, last] = start === end ? [b, nextStart, nextEnd] : [a, start, end];
    const isReplacement = start < end && nextStart < nextEnd;
    const room = isReplacement ? 0 : Math.abs(limit - (toStart ? start : end));
    let by = 0;
    while (Math.abs(by) < room && text[first + neighbour + by] === text[last + neighbour + by]) by += step;
    const moved = moveChange(change, by);
    slid.push(moved);
    limit = toStart ? moved.end : moved.start;
  }
  return toStart ? slid : slid.reverse();
}

/** The same change, read as made some characters further on. */
export const moveChange = <Change extends TextChange>(change: Change, by: number): Change => ({
  ...change,
  start: change.start + by,
  end: change.end + by,
  nextStart: change.nextStart + by,
  nextEnd: change.nextEnd + by,
});

/** The shortest way from one stretch to the other, after Myers, "An O(ND) Difference Algorithm", section 4. */
function findDifferences(a: Uint32Array, b: Uint32Array, stretch: TextChange): TextChange[] {
  const { start, end, nextStart, nextEnd } = stretch;
  const [length, nextLength] = [end - start, nextEnd - nextStart];
  const most = Math.min(length + nextLength, MAX_DIFFERENCES);
  const middle = most + 1;
  const furthest = new Int32Array(2 * most + 3);
  const rounds: Int32Array[] = [];
  for (let round = 0; round <= most; round++) {
    for (let diagonal = -round; diagonal <= round; diagonal += 2) {
      let x = stepOnto(furthest, middle, diagonal, round).x;
      let y = x - diagonal;
      while (x < length && y < nextLength && a[start + x] === b[nextStart + y]) {
        x++;
        y++;
      }
      furthest[middle + diagonal] = x;
      if (x >= length && y >= nextLength) return traceBack(rounds, stretch);
    }
    rounds.push(furthest.slice(middle - round - 1, middle + round + 2));
  }
  return [stretch];
}

/** The step that leads furthest on a diagonal: over a deleted character, or down an inserted one. */
function stepOnto(
  furthest: Int32Array,
  middle: number,
  diagonal: number,
  round: number,
): { x: number; isInsertion: boolean } {
  const inserted = furthest[middle + diagonal + 1]!;
  const deleted = furthest[middle + diagonal - 1]! + 1;
  const isInsertion = diagonal === -round || (diagonal !== round && deleted <= inserted);
  return { x: isInsertion ? inserted : deleted, isInsertion };
}

function traceBack(rounds: readonly Int32Array[], stretch: TextChange): TextChange[] {
  const changes: TextChange[] = [];
  let diagonal = stretch.end - stretch.start - (stretch.nextEnd - stretch.nextStart);
  for (let round = rounds.length; round > 0; round--) {
    const { x, isInsertion } = stepOnto(rounds[round - 1]!, round, diagonal, round);
    const end = stretch.start + x;
    const nextEnd = stretch.nextStart + x - diagonal;
    const start = isInsertion ? end : end - 1;
    const nextStart = isInsertion ? nextEnd - 1 : nextEnd;
    const after = changes.at(-1);
    if (after?.start === end && after.nextStart === nextEnd) Object.assign(after, { start, nextStart });
    else changes.push({ start, end, nextStart, nextEnd });
    diagonal += isInsertion ? 1 : -1;
  }
  return changes.reverse();
}

const sizeOf = ({ start, end, nextStart, nextEnd }: TextChange): number =>
  Math.max(end - start, nextEnd - nextStart);

/** Two different sentences share some letters. Those are no text that stayed while the rest was replaced. */
function joinChanceMatches(changes: readonly TextChange[]): TextChange[] {
  const joined: TextChange[] = [];
  for (const change of changes) {
    const last = joined.at(-1);
    const together = last && { ...change, start: last.start, nextStart: last.nextStart };
    const isReplaced =
      together !== undefined &&
      change.start - last!.end < Math.min(sizeOf(last!), sizeOf(change)) &&
      [last!, change].some(({ start, end }) => start < end) &&
      [last!, change].some(({ nextStart, nextEnd }) => nextStart < nextEnd);
    if (isReplaced) joined[joined.length - 1] = together;
    else joined.push(change);
  }
  return joined;
}
