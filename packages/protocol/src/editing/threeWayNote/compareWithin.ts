import { type ComparingBudget, findTextChanges, findWithin, type PlacedText } from "./findTextChanges.js";
import type { TextChange } from "./textRuns.js";
import { isReplacement } from "./words.js";

/** What somebody has deleted and written again is nothing new in the word where it stands. */
export const compareWithin = (
  base: PlacedText,
  current: PlacedText,
  change: TextChange,
  budget?: ComparingBudget,
): TextChange[] =>
  isReplacement(change)
    ? findWithin(base, current, change, (before, after) => findTextChanges(before, after, undefined, budget))
    : [change];
