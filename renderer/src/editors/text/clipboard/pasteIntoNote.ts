/*
 * Pastes into a note through its data alone, with no region, selection or `TextInput` involved.
 * The given note stays unchanged, and the result is a new one.
 */
import type { NuvrelNote, TextSelection } from "@vantorel/protocol";
import { insertText } from "../input/insertText.js";
import { createEditorModel } from "../model/editorModel.js";
import { insertFragment } from "../model/fragments.js";
import { stretchOverMarkers } from "../model/listItems.js";
import { findExceededLimit } from "../model/textLimit.js";
import { marksAt } from "../model/typingMarks.js";
import { findCopy } from "./lastCopy.js";

/** A note that no editor shows, with what `Clipboard.pasteText` would make of the text there. Null when it's full. */
export function pasteIntoNote(note: NuvrelNote, text: string, place: TextSelection): NuvrelNote | null {
  const model = createEditorModel(note.text, note.richText, note.attachments);
  // An empty text counts as a deletion, which the last argument tells.
  const range = stretchOverMarkers(model, place, text === "");
  // A remembered copy brings its formatting and attachments; other text takes the marks found at
  // the place.
  const copied = findCopy(text);
  const pasted = copied
    ? insertFragment(model, range, copied)
    : insertText(model, range, text, marksAt(model, range), null);
  if (findExceededLimit(model, pasted.model)) return null;
  return { ...note, ...pasted.model, attachments: [...pasted.model.attachments] };
}
