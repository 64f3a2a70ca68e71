import { holdsText } from "../../merge/droppedContent.js";
import { MAX_CHANCE_MATCH } from "./findTextChanges.js";
import { addRun, type TextChange, type TextRun } from "./textRuns.js";
import { isGlued, isReplacement } from "./words.js";

/** The text that two sides started from, and what each made of it. */
export interface TextVersions {
  base: string;
  current: string;
  incoming: string;
}

/**
 * A stretch of a joined text: "base" is text that all versions have, "current" and "incoming" are one side's own, and a
 * "blank" is nobody's. It carries its offset in each version; where a version lacks it, the offset at which it would stand.
 */
export interface TextPiece extends Record<keyof TextVersions, number> {
  from: keyof TextVersions | "blank";
  /** Offset in the joined text. */
  at: number;
  /** Of what one side has written: where. What the other one has written there has the same. */
  place?: string | number;
  length: number;
}

type Side = "current" | "incoming";

interface SideChange extends TextChange {
  from: Side;
  /** Order of the changes at one place. */
  rank: number;
}

export interface JoinTextOptions {
  /** What one side inserted may be there because it got it from the other one: "words" if it's more than some equal letters. */
  mayRepeat?: boolean | "words";
  /**
   * The incoming side's insertions stand first, and where both replaced the same words, its stay. At the end of the text they
   * stand last: who writes there goes on behind what was there.
   */
  prefersIncoming?: boolean;
}

/** The text with all that either side inserted, and without what either deleted. */
export function joinTextChanges(
  versions: TextVersions,
  current: readonly TextChange[],
  incoming: readonly TextChange[],
  options: JoinTextOptions = {},
): TextPiece[] {
  const { prefersIncoming } = options;
  // What was inserted in front of a word stays in front of what has replaced it.
  const rank = ({ start, end }: TextChange, order: number) => (start < end ? 4 : 1) + order;
  const changes: SideChange[] = [
    ...current.map((change) => ({ ...change, from: "current" as const, rank: rank(change, 1) })),
    ...incoming.map((change) => ({
      ...change,
      from: "incoming" as const,
      rank: rank(change, prefersIncoming && change.start < versions.base.length ? 0 : 2),
    })),
  ];
  changes.sort((left, right) => left.start - right.start || left.rank - right.rank);

  const joined = new JoinedText();
  const last: Partial<Record<Side, SideChange>> = {};
  for (const change of changes) {
    const other = last[change.from === "current" ? "incoming" : "current"];
    last[change.from] = change;
    joined.keepUntil(change.start);
    const kept = other ? choose(versions, other, change, options) : "both";
    if (kept === "second") joined.dropLast(other!);
    joined.replace(change, kept !== "first");
  }
  joined.keepUntil(versions.base.length);
  return joined.pieces;
}

/** Which of two changes keep their new text. */
function choose(
  versions: TextVersions,
  first: SideChange,
  second: SideChange,
  { mayRepeat, prefersIncoming }: JoinTextOptions,
): "first" | "second" | "both" {
  if (first.start !== second.start || first.end !== second.end) return "both";
  if (prefersIncoming && isReplacement(first) && isReplacement(second))
    return second.from === "incoming" ? "second" : "first";
  const [one, two] = [first, second].map(({ from, nextStart, nextEnd }) =>
    versions[from].slice(nextStart, nextEnd),
  ) as [string, string];
  const least = mayRepeat === "words" ? MAX_CHANCE_MATCH + 1 : 0;
  if (!mayRepeat || Math.min(one.length, two.length) < least) return "both";
  if (holdsText(one, two)) return "first";
  return holdsText(two, one) ? "second" : "both";
}

/**
 * The pieces with a blank between two words that would run into each other, though nobody has written them as one: both sides
 * wrote theirs in one place, or one side deleted the blank with a word that the other has replaced. Within a word there is none.
 */
export function separateWords(texts: TextVersions, pieces: readonly TextPiece[]): TextPiece[] {
  const text = readPieces(texts, pieces);
  const goesOnIn = (side: Side, piece: TextPiece) => isGlued(texts[side], piece[side]);
  const isMet = (piece: TextPiece, before: TextPiece | undefined) => {
    const { at, from, place } = piece;
    if (!isGlued(text, at) || from === "blank") return false;
    if (from === "base") return !goesOnIn("current", piece) && !goesOnIn("incoming", piece);
    const isSamePlace = place === before?.place && from !== before?.from;
    if (!isSamePlace && goesOnIn(from, piece)) return false;
    const next = pieces.find((other) => other.at > at && other.from !== from);
    return !(next && isGlued(text, next.at));
  };
  let added = 0;
  return pieces.flatMap((piece, index) => {
    const moved = { ...piece, at: piece.at + added };
    if (!isMet(piece, pieces[index - 1])) return moved;
    added++;
    return [
      { ...moved, from: "blank", length: 1 },
      { ...moved, at: moved.at + 1 },
    ];
  });
}

export const readPieces = (texts: TextVersions, pieces: readonly TextPiece[]): string =>
  pieces
    .map((piece) =>
      piece.from === "blank" ? " " : texts[piece.from].substr(piece[piece.from], piece.length),
    )
    .join("");

/** What the joined text has of one side's. */
export function findRunsOf(side: Side, pieces: readonly TextPiece[]): TextRun[] {
  const runs: TextRun[] = [];
  for (const piece of pieces)
    if (piece.from === "base" || piece.from === side)
      addRun(runs, { from: piece[side], to: piece.at, length: piece.length });
  return runs;
}

class JoinedText {
  readonly pieces: TextPiece[] = [];
  /** Offset in the base up to which everything is decided. */
  #reached = 0;
  /** Where each side's last change ends in the base, and how far its text is ahead from there. */
  readonly #sides = { current: { end: 0, ahead: 0 }, incoming: { end: 0, ahead: 0 } };
  #length = 0;

  keepUntil(end: number): void {
    if (end <= this.#reached) return;
    this.#push("base", this.#reached, end - this.#reached);
    this.#reached = end;
  }

  /** Goes on behind the stretch that the change replaced, with its new text if that counts. */
  replace({ from, start, end, nextStart, nextEnd }: SideChange, isAdded: boolean): void {
    if (isAdded && nextStart < nextEnd) this.#push(from, start, nextEnd - nextStart, nextStart);
    this.#sides[from] = { end, ahead: nextEnd - end };
    this.#reached = Math.max(this.#reached, end);
  }

  /** Takes the new text of the change back that was the last to add one. */
  dropLast({ nextStart, nextEnd }: SideChange): void {
    if (nextStart < nextEnd) this.#length -= this.pieces.pop()?.length ?? 0;
  }

  #push(from: keyof TextVersions, base: number, length: number, own?: number): void {
    const find = (side: Side) => Math.max(base, this.#sides[side].end) + this.#sides[side].ahead;
    const piece = {
      from,
      at: this.#length,
      length,
      base,
      current: find("current"),
      incoming: find("incoming"),
    };
    if (own !== undefined) Object.assign(piece, { [from]: own, place: base });
    this.pieces.push(piece);
    this.#length += length;
  }
}
