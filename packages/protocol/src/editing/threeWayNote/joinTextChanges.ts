import { holdsText } from "../../merge/droppedContent.js";
import { splitsCharacter } from "../../values/characters.js";
import { moveChange, type TextChange } from "./findTextChanges.js";

/** The text that two sides started from, and what each made of it. */
export interface TextVersions {
  base: string;
  current: string;
  incoming: string;
}

/**
 * A stretch of a joined text: "base" is text that all versions have, the others are one side's own. It carries its
 * offset in each version; where a version lacks it, the offset at which it would stand.
 */
export interface TextPiece extends Record<keyof TextVersions, number> {
  from: keyof TextVersions;
  /** Offset in the joined text. */
  at: number;
  length: number;
}

/** What the current side changed, up to the place where the incoming one writes and, if that is known, behind it. */
export interface CurrentChanges {
  before: readonly TextChange[];
  after: readonly TextChange[];
}

interface SideChange extends TextChange {
  from: "current" | "incoming";
  /** Order of insertions at one place. */
  rank: number;
}

/**
 * The text that holds the changes of both sides; null where they changed the same stretch differently. With
 * `mayRepeat`, the same insertion on both sides is one.
 */
export function joinTextChanges(
  versions: TextVersions,
  current: CurrentChanges,
  incoming: readonly TextChange[],
  mayRepeat = false,
): TextPiece[] | null {
  const mark = (changes: readonly TextChange[], from: SideChange["from"], rank: number): SideChange[] =>
    changes.map((change) => ({ ...change, from, rank }));
  const changes = [
    ...mark(current.before, "current", 0),
    ...mark(incoming, "incoming", 1),
    ...mark(current.after, "current", 2),
  ];
  changes.sort((left, right) => left.start - right.start || left.end - right.end || left.rank - right.rank);

  const read = ({ from, nextStart, nextEnd }: SideChange) => versions[from].slice(nextStart, nextEnd);
  const joined = new JoinedText();
  let previous: SideChange | undefined;
  for (const change of changes) {
    const other = previous?.from === change.from ? undefined : previous;
    const isSamePlace = other?.start === change.start && other.end === change.end;
    const isReplacement = change.start < change.end;
    const repeated =
      isSamePlace && (mayRepeat || isReplacement) && findRepeated(read(other), read(change), mayRepeat);
    if (repeated) {
      if (repeated === "second" && !isDeletion(other)) joined.dropLast();
      joined.skip(change, repeated === "second");
      previous = change;
      continue;
    }
    if (change.start < joined.reached) {
      if (!isDeletion(change) || !isDeletion(previous!)) return null;
      const deletion = moveInto(versions.base, previous!, change);
      joined.skip(deletion, true);
      if (deletion.end > previous!.end) previous = deletion;
      continue;
    }
    joined.keepUntil(change.start);
    joined.skip(change, true);
    previous = change;
  }
  joined.keepUntil(versions.base.length);
  return joined.pieces;
}

const isDeletion = ({ nextStart, nextEnd }: TextChange): boolean => nextStart === nextEnd;

/**
 * "two " before "three" may also be "wo t" after its first letter. Of two deletions that overlap, the second is read
 * so that it goes as little as possible beyond the first, or a letter would go that nobody deleted.
 */
function moveInto(base: string, first: SideChange, second: SideChange): SideChange {
  let steps = 0;
  while (
    second.end - steps > first.end &&
    second.start - steps > first.start &&
    base[second.start - steps - 1] === base[second.end - steps - 1]
  )
    steps++;
  if (splitsCharacter(base, second.end - steps)) steps--;
  return moveChange(second, -steps);
}

/** Which of two new texts for the same stretch holds the other one; undefined when neither does. */
function findRepeated(first: string, second: string, mayRepeat: boolean): "first" | "second" | undefined {
  if (first === second) return "first";
  if (!mayRepeat) return undefined;
  if (holdsText(first, second)) return "first";
  return holdsText(second, first) ? "second" : undefined;
}

class JoinedText {
  readonly pieces: TextPiece[] = [];
  /** Offset in the base up to which everything is decided. */
  reached = 0;
  readonly #shift = { base: 0, current: 0, incoming: 0 };
  #length = 0;

  keepUntil(end: number): void {
    if (end <= this.reached) return;
    this.#push("base", this.reached, end - this.reached);
    this.reached = end;
  }

  /** Goes on behind the stretch that the change replaced, with its new text if that counts. */
  skip({ from, start, end, nextStart, nextEnd }: SideChange, isAdded: boolean): void {
    if (isAdded && nextStart < nextEnd) this.#push(from, start, nextEnd - nextStart, nextStart);
    this.#shift[from] = nextEnd - end;
    this.reached = Math.max(this.reached, end);
  }

  dropLast(): void {
    this.#length -= this.pieces.pop()?.length ?? 0;
  }

  #push(from: keyof TextVersions, base: number, length: number, own?: number): void {
    const { current, incoming } = this.#shift;
    const piece = {
      from,
      at: this.#length,
      length,
      base,
      current: base + current,
      incoming: base + incoming,
    };
    if (own !== undefined) piece[from] = own;
    this.pieces.push(piece);
    this.#length += length;
  }
}
