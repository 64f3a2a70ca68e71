import { DEFAULT_RICH_MARKS, type TextSelection } from "@vantorel/protocol";
import type { EditorModel } from "./editorModel.js";
import { replaceText } from "./replaceText.js";

/**
 * The note ready for what is to take the place of selected letters: they are one stretch in it, and what others have written
 * between them stands behind that.
 */
export function gatherLetters(
  model: EditorModel,
  [range, ...further]: readonly TextSelection[],
): { model: EditorModel; range: TextSelection } {
  const gathered = further.reduceRight(
    (rest, letters) => replaceText(rest, letters, "", DEFAULT_RICH_MARKS),
    model,
  );
  return { model: gathered, range: range! };
}
