import { holdsText } from "../../merge/droppedContent.js";
import { joinLetters } from "../../texts/joinLetters.js";
import type { Letters } from "../../texts/letters.js";
import { Runs } from "../../texts/runs.js";
import type { Side, TextPiece, TextVersions } from "../../texts/textPieces.js";
import { composeRuns, findRunsIn, type TextChange } from "../../texts/textRuns.js";
import { isReplacement } from "../../texts/words.js";
import { MAX_CHANCE_MATCH } from "./findTextChanges.js";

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
  const { length } = versions.base;
  const runs = Runs.of([{ author: "base", first: 0, length }]);
  const base: Letters = { ground: "base", runs, seen: new Map() };
  const write = (changes: readonly TextChange[], findName: (change: TextChange) => string): Letters => {
    const written = changes.map((change) => {
      const { start, end, nextStart, nextEnd } = change;
      const run = { author: findName(change), first: nextStart, length: nextEnd - nextStart };
      return { start, end, runs: Runs.of([run]) };
    });
    return { ...base, runs: runs.change(written) };
  };
  // Whoever goes first has the lower name.
  const isFirst = ({ start }: TextChange) => options.prefersIncoming && start < length;
  const pieces = joinLetters(
    versions,
    write(current, () => "2"),
    write(incoming, (change) => (isFirst(change) ? "1" : "3")),
    base,
  );

  const others = new Map(incoming.map((change) => [`${change.start} ${change.end}`, change]));
  const needless = new Set<TextChange>();
  for (const ours of current) {
    const theirs = others.get(`${ours.start} ${ours.end}`);
    const side = theirs && findNeedless(versions, ours, theirs, options);
    if (side) needless.add(side === "current" ? ours : theirs);
  }
  const findNeeded = (changes: readonly TextChange[]) =>
    changes
      .filter((change) => !needless.has(change))
      .map(({ nextStart, nextEnd }) => ({ from: nextStart, to: nextStart, length: nextEnd - nextStart }));
  const needed = { current: findNeeded(current), incoming: findNeeded(incoming) };
  let at = 0;
  return pieces.flatMap((piece) => {
    const side = piece.from as Side | "base";
    const start = piece[side];
    const whole = { from: start, to: start, length: piece.length };
    // Changes that touch are one piece, of which a part may be needless.
    const parts =
      side === "base" ? [whole] : composeRuns([whole], findRunsIn(needed[side], start, start + piece.length));
    return parts.map(({ from, length }) => {
      at += length;
      return { ...piece, [side]: from, at: at - length, length };
    });
  });
}

/** Of two changes of the same stretch, the side whose new text doesn't count. */
function findNeedless(
  versions: TextVersions,
  ours: TextChange,
  theirs: TextChange,
  { mayRepeat, prefersIncoming }: JoinTextOptions,
): Side | undefined {
  if (prefersIncoming && isReplacement(ours) && isReplacement(theirs)) return "current";
  const one = versions.current.slice(ours.nextStart, ours.nextEnd);
  const two = versions.incoming.slice(theirs.nextStart, theirs.nextEnd);
  const least = mayRepeat === "words" ? MAX_CHANCE_MATCH + 1 : 0;
  if (!mayRepeat || Math.min(one.length, two.length) < least) return undefined;
  if (holdsText(one, two)) return "incoming";
  return holdsText(two, one) ? "current" : undefined;
}
