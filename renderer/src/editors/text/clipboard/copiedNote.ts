import { hasValidNoteAttachments } from "@vantorel/protocol";
import { cleanInsertedText } from "../model/cleanInsertedText.js";
import { createEditorModel, type EditorModel } from "../model/editorModel.js";
import { fragmentToHtml } from "./fragmentToHtml.js";

/** What editors read: the stretch of the note as it was. Other programs take the HTML or the plain text beside it. */
const NOTE_TYPE = "application/x-nuvrel-note";

/** Puts a stretch of a note on the clipboard and gives its plain text. */
export function writeCopiedNote(data: DataTransfer, fragment: EditorModel): string {
  const text = toPlainText(fragment);
  data.setData(NOTE_TYPE, JSON.stringify(fragment));
  data.setData("text/html", fragmentToHtml(fragment));
  data.setData("text/plain", text);
  return text;
}

/** A copy of nothing but attachments is known by their names. */
const toPlainText = ({ text, attachments }: EditorModel): string =>
  cleanInsertedText(text) || attachments.map(({ name }) => name).join("\n");

/** What was copied in a note, or null. Any program can write to the clipboard, so nothing in it is taken on trust. */
export function readCopiedNote(data: DataTransfer): EditorModel | null {
  const written = data.getData(NOTE_TYPE);
  if (written === "") return null;
  try {
    const { text, richText, attachments } = JSON.parse(written) as EditorModel;
    const isNote = typeof text === "string" && hasValidNoteAttachments({ text, attachments });
    return isNote ? createEditorModel(text, richText, attachments) : null;
  } catch {
    return null;
  }
}
