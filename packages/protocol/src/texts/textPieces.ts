import { addRun, type TextRun } from "./textRuns.js";
import { isGlued, isLetter } from "./words.js";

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

export type Side = "current" | "incoming";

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
    return !(isGlued(texts.base, piece.base) && isLetter(texts.base, piece.base - 1));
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
