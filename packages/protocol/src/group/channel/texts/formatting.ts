import { normalizeRichText } from "../../../editing/richText/normalizeRichText.js";
import { type FormattedText, joinRichText } from "../../../editing/threeWayNote/joinRichText.js";
import { findCommonLetters } from "../../../texts/letters.js";
import type { TextPiece } from "../../../texts/textPieces.js";
import type { TextRun } from "../../../texts/textRuns.js";
import { deepEqualSameKeys } from "../../../values/equality.js";
import { type CausalClock, type Dot, hasSeen, joinClocks } from "../../document/registers.js";
import type { LetteredText } from "./letteredText.js";

/** What somebody formats by itself: one mark, or his lines. */
const SETTINGS = ["bold", "italic", "underline", "strike", "scale", "color", "lines"] as const;
type Setting = (typeof SETTINGS)[number];

/** The name in a clock of what a computer has formatted so. Earlier versions have the computer's alone there, for everything. */
const nameOf = (setting: Setting, actor: string): string => `${setting} ${actor}`;

/** The text with these settings alone. */
function pick({ text, richText }: FormattedText, settings: readonly Setting[]): FormattedText {
  if (!richText) return { text };
  const ranges = richText.ranges.map(({ marks, ...range }) => ({
    ...range,
    marks: Object.fromEntries(Object.entries(marks).filter(([mark]) => settings.includes(mark as Setting))),
  }));
  const paragraphs = settings.includes("lines") ? richText.paragraphs : [];
  return { text, richText: { version: 1, ranges, paragraphs } };
}

/** Whose formatting is in a text that somebody has changed. */
export function followFormatted(
  before: LetteredText,
  after: Omit<LetteredText, "formatted">,
  { actor, counter }: Dot,
): CausalClock {
  const { formatted } = before;
  if (!before.value.richText && !after.value.richText) return formatted;
  const common = findCommonLetters(before.letters, after.letters);
  const [was, is] = [
    cutOut(before.value, common),
    cutOut(
      after.value,
      common.map(({ to, length }) => ({ from: to, length })),
    ),
  ];
  if (deepEqualSameKeys(was, is)) return formatted;
  const read = ({ text, richText }: FormattedText) => normalizeRichText(text, richText);
  const changed = SETTINGS.filter(
    (setting) => !deepEqualSameKeys(read(pick(was, [setting])), read(pick(is, [setting]))),
  );
  return joinClocks(
    formatted,
    Object.fromEntries(changed.map((setting) => [nameOf(setting, actor), counter])),
  );
}

/**
 * What two texts have in common, as it was formatted before. Of each setting, who has seen all that the other one has done has
 * changed it since. Where neither has, whatever either side has formatted counts as its change.
 */
export function findFormerText(
  current: LetteredText,
  incoming: LetteredText,
  pieces: readonly TextPiece[],
): FormattedText {
  const common = pieces.filter(({ from }) => from === "base");
  const cut = (side: "current" | "incoming", text: LetteredText, other: LetteredText) => {
    const settings = SETTINGS.filter(
      (setting) => hasSeenFormatted(other, text, setting) && !hasSeenFormatted(text, other, setting),
    );
    const stretches = common.map((piece) => ({ from: piece[side], length: piece.length }));
    return cutOut(pick(text.value, settings), stretches);
  };
  const sides = [cut("current", current, incoming), cut("incoming", incoming, current)];
  return {
    text: sides[0]!.text,
    richText: {
      version: 1,
      ranges: sides.flatMap(({ richText }) => richText?.ranges ?? []),
      paragraphs: sides.flatMap(({ richText }) => richText?.paragraphs ?? []),
    },
  };
}

const hasSeenFormatted = ({ formatted }: LetteredText, other: LetteredText, setting: Setting): boolean =>
  Object.entries(other.formatted).every(
    ([actor, counter]) =>
      SETTINGS.some((another) => another !== setting && actor.startsWith(nameOf(another, ""))) ||
      hasSeen(formatted, { actor, counter }),
  );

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
