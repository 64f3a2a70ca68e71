import { DEFAULT_RICH_MARKS, type TextSelection } from "@vantorel/protocol";
import { spanOf } from "./editDiff.js";
import type { EditorModel } from "./editorModel.js";
import { copyFragment } from "./fragments.js";
import { replaceText } from "./replaceText.js";

/**
 * The note ready for what is to take the place of selected letters: they are one stretch in it, and what others have written
 * between them stands behind that.
 */
export const gatherLetters = (
  model: EditorModel,
  [range, ...further]: readonly TextSelection[],
): { model: EditorModel; range: TextSelection } => ({ model: remove(model, further), range: range! });

/** The selected letters as a note of their own, without what others have written between them. */
export function copyLetters(model: EditorModel, letters: readonly TextSelection[]): EditorModel {
  const others = letters.slice(1).map(({ start }, index) => ({ start: letters[index]!.end, end: start }));
  const rest = remove(model, others);
  const { start, end } = spanOf(letters);
  return copyFragment(rest, { start, end: end - model.text.length + rest.text.length });
}

const remove = (model: EditorModel, stretches: readonly TextSelection[]): EditorModel =>
  stretches.reduceRight((rest, stretch) => replaceText(rest, stretch, "", DEFAULT_RICH_MARKS), model);
