import { type FormattedText, joinRichText } from "../../../editing/threeWayNote/joinRichText.js";
import type { TextPiece } from "../../../editing/threeWayNote/joinTextChanges.js";
import type { TextRun } from "../../../editing/threeWayNote/textRuns.js";
import { findCommonLetters } from "../../../texts/letters.js";
import { deepEqualSameKeys } from "../../../values/equality.js";
import { type CausalClock, type Dot, hasSeen, joinClocks } from "../../document/registers.js";
import type { LetteredText } from "./letteredText.js";

/**
 * Whose formatting is in a text that somebody has changed. What came from a computer that doesn't tell counts as his: others may
 * not have seen it.
 */
export function followFormatted(
  before: LetteredText,
  after: LetteredText,
  { actor, counter }: Dot,
): CausalClock {
  const { formatted = {} } = before;
  if (!before.value.richText && !after.value.richText) return formatted;
  const common = findCommonLetters(before.letters, after.letters);
  const [was, is] = [
    cutOut(before.value, common),
    cutOut(
      after.value,
      common.map(({ to, length }) => ({ from: to, length })),
    ),
  ];
  const isKnown = before.formatted && deepEqualSameKeys(was, is);
  return isKnown ? formatted : joinClocks(formatted, { [actor]: counter });
}

export const joinFormatted = (current: LetteredText, incoming: LetteredText): CausalClock | undefined =>
  current.formatted && incoming.formatted && joinClocks(current.formatted, incoming.formatted);

/**
 * What two texts have in common, as it was formatted before. Who has seen all of the other one's formatting has changed it since.
 * Where neither has, whatever either side has formatted counts as its change.
 */
export function findFormerText(
  current: LetteredText,
  incoming: LetteredText,
  pieces: readonly TextPiece[],
): FormattedText {
  const [isOurs, isTheirs] = [hasSeenFormatted(incoming, current), hasSeenFormatted(current, incoming)];
  const side = isTheirs ? "incoming" : "current";
  const { text, richText } = (isTheirs ? incoming : current).value;
  return cutOut(
    isOurs === isTheirs ? { text } : { text, richText },
    pieces
      .filter(({ from }) => from === "base")
      .map((piece) => ({ from: piece[side], length: piece.length })),
  );
}

const hasSeenFormatted = ({ formatted }: LetteredText, other: LetteredText): boolean =>
  formatted !== undefined &&
  other.formatted !== undefined &&
  Object.entries(other.formatted).every(([actor, counter]) => hasSeen(formatted, { actor, counter }));

/** Some stretches of a text, as a text of their own. */
function cutOut(whole: FormattedText, stretches: readonly Pick<TextRun, "from" | "length">[]): FormattedText {
  let at = 0;
  const pieces = stretches.map(({ from, length }): TextPiece => {
    at += length;
    return { from: "current", at: at - length, length, base: 0, current: from, incoming: 0 };
  });
  const text = stretches.map(({ from, length }) => whole.text.substr(from, length)).join("");
  const nothing = { text: "" };
  const richText = joinRichText({ base: nothing, current: whole, incoming: nothing }, text, pieces);
  return richText ? { text, richText } : { text };
}
