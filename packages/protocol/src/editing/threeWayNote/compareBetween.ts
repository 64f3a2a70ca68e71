import { findChangesBetween, type TextChange, type TextRun } from "../../texts/textRuns.js";
import { isReplacement } from "../../texts/words.js";
import { type ComparingBudget, findTextChanges, findWithin, type PlacedText } from "./findTextChanges.js";

/**
 * What changed between two texts of which some runs are known to be the same. Only what lies between those is compared: what
 * somebody has deleted and written again is nothing new in the word where it stands.
 */
export const compareBetween = (
  known: readonly TextRun[],
  earlier: PlacedText,
  later: PlacedText,
  budget?: ComparingBudget,
): TextChange[] =>
  findChangesBetween(known, earlier.text.length, later.text.length).flatMap((change) =>
    isReplacement(change)
      ? findWithin(earlier, later, change, (before, after) =>
          findTextChanges(before, after, undefined, budget),
        )
      : change,
  );
