import { MEDIA_PLACEHOLDER } from "../../note/attachment.js";
import type { Attachment } from "../../note/types.js";
import {
  type FindWritten,
  findRunsBetween,
  keepAll,
  type TextChange,
  type TextRun,
  type Writers,
} from "../../texts/textRuns.js";
import { isLetter, replaceWords } from "../../texts/words.js";
import { splitsCharacter } from "../../values/characters.js";
import { type TextEditSpan, textEditSpan } from "../richText/textEditSpan.js";
import { findLikelyEdits } from "./findLikelyEdits.js";

/** A text and the attachments that stand in it. */
export interface PlacedText {
  text: string;
  attachments: readonly Attachment[];
}

/**
 * Above this number of inserted and deleted characters in one place and another, whatever lies between them counts
 * as changed too: finding what stayed takes time with the square of it, here some milliseconds.
 */
const MAX_DIFFERENCES = 1000;
/** Of longer texts the beginnings tell first whether that will be so. */
const PROBE_LENGTH = 64 * MAX_DIFFERENCES;
/** Looking for the likeliest edits takes as many steps: here some milliseconds. */
const MAX_COMPARED_PAIRS = 250_000;
/** Letters in a row that two different words may share. */
export const MAX_CHANCE_MATCH = 2;
/** Steps for all texts of one message, of some nanoseconds each: ten long ones that have nothing in common. */
const MAX_STEPS = 5_000_000;
/** Each text has as many, whatever the others took: enough for some words here and there. */
const MIN_STEPS = 2500;
const PLACEHOLDER_UNIT = MEDIA_PLACEHOLDER.charCodeAt(0);
/** In a line of dashes, one more could have been written anywhere. */
const MAX_PLACES = 1000;

/**
 * How many steps comparing may still take. Once they are used up, whatever lies between the first difference and the last one
 * counts as changed. Steps and not time: so the same texts always have the same changes.
 */
export interface ComparingBudget {
  steps: number;
}

/** One for all texts that are compared at once: else a message with very many new ones would hold everybody up. */
export const createComparingBudget = (): ComparingBudget => ({ steps: MAX_STEPS });

/**
 * What changed between two texts, in order and apart from each other. Where equal letters stand side by side, the texts
 * alone don't tell which are which: a change is read as made in what the same person has written before, if it can be,
 * else as that of a whole word.
 */
export function findTextChanges(
  previous: PlacedText,
  next: PlacedText,
  writers: Writers = {},
  budget = createComparingBudget(),
): TextChange[] {
  budget.steps = Math.max(budget.steps, MIN_STEPS);
  const stretch = findChangedStretch(previous, next);
  const changes = isOneSided(stretch) ? [stretch] : compare(previous, next, stretch, writers, budget);
  for (const [index, change] of changes.entries()) {
    const room = {
      start: changes[index - 1]?.end ?? 0,
      end: changes[index + 1]?.start ?? previous.text.length,
    };
    changes[index] = moveToPlace(previous.text, next.text, change, room, writers.findWritten);
  }
  return changes.filter(({ start, end, nextStart, nextEnd }) => start < end || nextStart < nextEnd);
}

/**
 * The same for what somebody typed. Whoever selects "milk" to write "mint" has "m" first, and that is a new letter: the old one
 * goes with its word when somebody else replaces it, too. So is a letter read that stands alone where the rest of its word
 * went at once, unless it wasn't selected with that, or somebody else had typed it there: who deletes his word has typed nothing.
 */
export function findTypedChanges(
  previous: PlacedText,
  next: PlacedText,
  writers: Writers = {},
  budget?: ComparingBudget,
): TextChange[] {
  const changes = findTextChanges(previous, next, writers, budget);
  const [first, last] = [changes[0], changes.at(-1)];
  if (!first || !last || last.end - first.start < 2) return changes;
  // One stretch was deleted, or two around a single letter.
  if (changes.length > 2 || last.nextEnd - first.nextStart !== changes.length - 1) return changes;
  const { isOfOne = () => true, selected } = writers;
  const mayBeNew = (offset: number) =>
    !selected || selected.start === selected.end || (selected.start <= offset && offset < selected.end);
  const before = { from: first.start - 1, to: first.nextStart - 1 };
  const behind = { from: first.end, to: first.nextEnd };
  for (const { from, to } of first === last ? [before, behind] : [behind]) {
    const [start, end] = [Math.min(first.start, from), Math.max(last.end, from + 1)];
    const isAlone = standsAlone(next.text, to) && !standsAlone(previous.text, from);
    if (isAlone && mayBeNew(from) && isOfOne(start, end))
      return [{ start, end, nextStart: to, nextEnd: to + 1 }];
  }
  return changes;
}

/** Tells whether a word of one letter stands there. */
const standsAlone = (text: string, offset: number): boolean =>
  isLetter(text, offset) && !isLetter(text, offset - 1) && !isLetter(text, offset + 1);

/** The same in whole words: who replaces letters of one has written another. */
export const findTypedWords = (
  previous: PlacedText,
  next: PlacedText,
  writers?: Writers,
  budget?: ComparingBudget,
): readonly TextChange[] => replaceWords(previous.text, findTypedChanges(previous, next, writers, budget));

/** What the later text has of the earlier one, as far as comparing tells. */
export const findKeptRuns = (earlier: PlacedText, later: PlacedText): readonly TextRun[] =>
  earlier.text === later.text
    ? keepAll(earlier.text)
    : findRunsBetween(findTextChanges(earlier, later), earlier.text.length);

/** What changed within a part of two texts. */
export function findWithin(
  previous: PlacedText,
  next: PlacedText,
  { start, end, nextStart, nextEnd }: TextChange,
  find: (previous: PlacedText, next: PlacedText) => TextChange[],
): TextChange[] {
  return find(cutOut(previous, start, end), cutOut(next, nextStart, nextEnd)).map((part) => ({
    start: start + part.start,
    end: start + part.end,
    nextStart: nextStart + part.nextStart,
    nextEnd: nextStart + part.nextEnd,
  }));
}

const cutOut = ({ text, attachments }: PlacedText, start: number, end: number): PlacedText => ({
  text: text.slice(start, end),
  attachments: attachments.flatMap((attachment) => {
    const { textOffset = -1 } = attachment;
    return start <= textOffset && textOffset < end ? { ...attachment, textOffset: textOffset - start } : [];
  }),
});

/** Something was only inserted or only deleted. */
const isOneSided = ({ start, end, nextStart, nextEnd }: TextChange): boolean =>
  start === end || nextStart === nextEnd;

/** The lengths alone tell that `findDifferences` would give up. A character may have two units. */
function hasTooDifferentLengths({ start, end, nextStart, nextEnd }: TextChange): boolean {
  const [shorter, longer] = [end - start, nextEnd - nextStart].sort((one, other) => one - other);
  return longer! / 2 - shorter! > MAX_DIFFERENCES;
}

/** Whole words first: letters that the words of two sentences share by chance tell nothing. */
function compare(
  previous: PlacedText,
  next: PlacedText,
  stretch: TextChange,
  writers: Writers,
  budget: ComparingBudget,
): TextChange[] {
  const known = new Map<string, number>();
  const find = (
    stretch: TextChange,
    readPieces: typeof splitWords,
    findBetween: typeof findDifferences,
  ): TextChange[] => {
    const before = numberPieces(previous, stretch.start, stretch.end, readPieces, known);
    const after = numberPieces(next, stretch.nextStart, stretch.nextEnd, readPieces, known);
    return findBetween(before.numbers, after.numbers, budget).map((change) => ({
      start: before.offsets[change.start]!,
      end: before.offsets[change.end]!,
      nextStart: after.offsets[change.nextStart]!,
      nextEnd: after.offsets[change.nextEnd]!,
    }));
  };
  // To read a letter takes a step, too.
  budget.steps -= stretch.end - stretch.start + stretch.nextEnd - stretch.nextStart;
  if (budget.steps < 0) return [stretch];
  const words = widenToWords(previous.text, stretch);
  const isOneWord = !/\s/.test(previous.text.slice(words.start, words.end).trim());
  const readings = isOneWord ? [splitCharacters] : [splitWords, splitCharacters];
  if (readings.every((readPieces) => isNewText(previous, next, words, readPieces, budget))) return [stretch];
  return (isOneWord ? [stretch] : find(words, splitWords, findDifferences)).flatMap((change) => {
    if (isOneSided(change)) return change;
    const pairs = (change.end - change.start) * (change.nextEnd - change.nextStart);
    const isLong = pairs > MAX_COMPARED_PAIRS;
    if (isLong ? hasTooDifferentLengths(change) : pairs > budget.steps)
      return findWithin(previous, next, change, (before, after) => [findChangedStretch(before, after)]);
    if (!isLong) budget.steps -= pairs;
    const findBetween = isLong ? findDifferences : findLikelyEdits;
    return joinChanceMatches(find(change, splitCharacters, findBetween), writers);
  });
}

const splitWords = (text: string): Iterable<string> => text.match(/\uFFFC|[^\s\uFFFC]+\s*|\s+/g) ?? [];
const splitCharacters = (text: string): Iterable<string> => text;

/** The stretch with the rest of the words that it begins and ends in. */
function widenToWords(previous: string, stretch: TextChange): TextChange {
  let { start, end, nextStart, nextEnd } = stretch;
  while (start > 0 && /\S/.test(previous[start - 1]!)) {
    start--;
    nextStart--;
  }
  while (end < previous.length && /\S/.test(previous[end]!)) {
    end++;
    nextEnd++;
  }
  return { start, end, nextStart, nextEnd };
}

/** A part of a text in pieces, each with a number that equal ones share, and where each begins. */
function numberPieces(
  placed: PlacedText,
  start: number,
  end: number,
  readPieces: typeof splitWords,
  known: Map<string, number>,
): { numbers: Uint32Array; offsets: Uint32Array } {
  const attachments = indexAttachments(placed);
  const numbers = new Uint32Array(end - start);
  const offsets = new Uint32Array(end - start + 1);
  let [count, offset] = [0, start];
  for (const piece of readPieces(placed.text.slice(start, end))) {
    const name = piece === MEDIA_PLACEHOLDER ? piece + attachments.get(offset) : piece;
    const number = known.get(name) ?? known.size;
    if (number === known.size) known.set(name, number);
    numbers[count] = number;
    offsets[count++] = offset;
    offset += piece.length;
  }
  offsets[count] = end;
  return { numbers: numbers.subarray(0, count), offsets: offsets.subarray(0, count + 1) };
}

/**
 * Whether the texts have so little in common that `findDifferences` would give up. Their first pieces, as many of both, have
 * at most twice as many differences as the whole.
 */
function isNewText(
  previous: PlacedText,
  next: PlacedText,
  { start, end, nextStart, nextEnd }: TextChange,
  readPieces: typeof splitWords,
  budget: ComparingBudget,
): boolean {
  if (Math.min(end - start, nextEnd - nextStart) <= PROBE_LENGTH) return false;
  const known = new Map<string, number>();
  const before = numberPieces(previous, start, start + PROBE_LENGTH, readPieces, known).numbers;
  const after = numberPieces(next, nextStart, nextStart + PROBE_LENGTH, readPieces, known).numbers;
  // The last ones may be cut.
  const count = Math.min(before.length, after.length) - 1;
  const most = 2 * MAX_DIFFERENCES;
  const [change] = findDifferences(before.subarray(0, count), after.subarray(0, count), budget, most);
  return change !== undefined && change.end - change.start + change.nextEnd - change.nextStart > most;
}

/** The one stretch that holds all changes, in whole characters. */
function findChangedStretch(previous: PlacedText, next: PlacedText): TextChange {
  const span = wholeCharacterSpan(previous.text, next.text);
  const [before, after] = [indexAttachments(previous), indexAttachments(next)];
  const growth = next.text.length - previous.text.length;
  let { prefix, previousEnd } = span;
  // All placeholders look alike: the text may be the same where one attachment has replaced another.
  for (const [offset, id] of before) {
    if (offset < 0) continue;
    if (offset < prefix && after.get(offset) !== id) prefix = offset;
    if (offset >= previousEnd && after.get(offset + growth) !== id) previousEnd = offset + 1;
  }
  return { start: prefix, end: previousEnd, nextStart: prefix, nextEnd: previousEnd + growth };
}

const indexAttachments = ({ attachments }: PlacedText): Map<number, string> =>
  new Map(attachments.map(({ id, textOffset = -1 }) => [textOffset, id]));

/** The edit between two texts with its ends moved outward where they would tear a surrogate pair apart. */
function wholeCharacterSpan(previous: string, next: string): TextEditSpan {
  let { prefix, previousEnd, nextEnd } = textEditSpan(previous, next);
  if (splitsCharacter(previous, prefix) || splitsCharacter(next, prefix)) prefix--;
  if (splitsCharacter(previous, previousEnd) || splitsCharacter(next, nextEnd)) {
    previousEnd++;
    nextEnd++;
  }
  return { prefix, previousEnd, nextEnd };
}

/**
 * A second "l" in "al" may stand before or behind the first one, and "two " before "three" may also be "wo t". Reads a
 * text that was only inserted or deleted where people would: at the end of their own text, else from the start of a word. What
 * may have come or gone as whole lines did, but rather in their own text than in others'.
 */
function moveToPlace(
  previous: string,
  next: string,
  change: TextChange,
  room: { start: number; end: number },
  findWritten: FindWritten = () => [],
): TextChange {
  const { start, end, nextStart, nextEnd } = change;
  if (!isOneSided(change)) return change;
  const [text, first, last] = start === end ? [next, nextStart, nextEnd] : [previous, start, end];
  const moveBy = (by: number): TextChange => ({
    start: start + by,
    end: end + by,
    nextStart: nextStart + by,
    nextEnd: nextEnd + by,
  });
  const isSame = (offset: number) => {
    const unit = text.charCodeAt(first + offset);
    return unit === text.charCodeAt(last + offset) && unit !== PLACEHOLDER_UNIT;
  };
  let [least, most] = [0, 0];
  while (most < MAX_PLACES && end + most < room.end && isSame(most)) most++;
  while (least > -MAX_PLACES && start + least > room.start && isSame(least - 1)) least--;
  const isPossible = (by: number) => least <= by && by <= most && !splitsCharacter(text, first + by);

  const isLine = (by: number) => {
    const [from, to] = [first + by, last + by];
    const isLast = to === text.length && text[from] === "\n";
    return isLast || (text[to - 1] === "\n" && (from === 0 || text[from - 1] === "\n"));
  };
  const findLine = (from: number, to: number): number | undefined => {
    if (last - first > 1) for (let by = to; by >= from; by--) if (isLine(by)) return by;
  };

  const places = findWritten(start + least, end + most).flatMap((stretch) => {
    const latest = Math.min(most, stretch.end - end);
    const by = findLine(Math.max(least, stretch.start - start), latest) ?? latest;
    // People go on at the end of what they have written, seldom where that is deleted, and hardly ever in front of it.
    const rarity = stretch.start === stretch.end ? 1 : end + by === stretch.start ? 2 : 0;
    return start + by >= stretch.start && isPossible(by) ? { by, rarity } : [];
  });
  const place = places.sort((one, other) => one.rarity - other.rarity)[0];
  const line = place?.by ?? findLine(least, most);
  if (line !== undefined) return moveBy(line);
  const isWritten = (offset: number) => /\S/.test(text.charAt(offset));
  if (isWritten(last + most))
    for (let by = most; by >= least; by--)
      if (isWritten(first + by) && !isWritten(first + by - 1) && !splitsCharacter(text, first + by))
        return moveBy(by);
  return moveBy(isPossible(most) ? most : 0);
}

/** The shortest way from one list to the other, after Myers, "An O(ND) Difference Algorithm", section 4. */
function findDifferences(
  a: Uint32Array,
  b: Uint32Array,
  budget: ComparingBudget,
  maximum = MAX_DIFFERENCES,
): TextChange[] {
  let start = 0;
  while (start < a.length && start < b.length && a[start] === b[start]) start++;
  let [end, nextEnd] = [a.length, b.length];
  while (end > start && nextEnd > start && a[end - 1] === b[nextEnd - 1]) {
    end--;
    nextEnd--;
  }
  const nextStart = start;
  const stretch = { start, end, nextStart, nextEnd };
  if (start === end && nextStart === nextEnd) return [];
  if (isOneSided(stretch)) return [stretch];
  const [length, nextLength] = [end - start, nextEnd - nextStart];
  const most = Math.min(length + nextLength, maximum);
  const middle = most + 1;
  const furthest = new Int32Array(2 * most + 3);
  const rounds: Int32Array[] = [];
  for (let round = 0; round <= most && budget.steps > 0; round++) {
    budget.steps -= round;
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

/**
 * Two different words share some letters. Those are no text that stayed while the rest was replaced. Others' letters are:
 * somebody may have deleted a letter in front of them and written on behind.
 */
function joinChanceMatches(changes: readonly TextChange[], { isOfOne = () => true }: Writers): TextChange[] {
  const joined: TextChange[] = [];
  for (const change of changes) {
    const last = joined.at(-1);
    const kept = last ? change.start - last.end : 0;
    const isReplaced =
      last !== undefined &&
      kept <= MAX_CHANCE_MATCH &&
      kept < Math.max(sizeOf(last), sizeOf(change)) &&
      [last, change].some(({ start, end }) => start < end) &&
      [last, change].some(({ nextStart, nextEnd }) => nextStart < nextEnd) &&
      isOfOne(last.start, change.start);
    if (isReplaced) joined[joined.length - 1] = { ...change, start: last.start, nextStart: last.nextStart };
    else joined.push(change);
  }
  return joined;
}
