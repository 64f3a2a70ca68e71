import { type AssetAttachment, caretAt, type TextSelection } from "@vantorel/protocol";
import { type RichTextEditorHandle, remapSelectionAcrossEdit } from "../../editors/index.js";
import { windowMedia } from "../../media/index.js";
import { describeMediaError } from "../notices/describeError.js";
import { MANNERS } from "./manners.js";
import { createAttachment } from "./newAttachment.js";
import type { PinContentHost } from "./PinContent.js";

/**
 * Puts the files into the note, one behind the other. They go to the relay in the background: whoever closes the
 * editor meanwhile still has them all.
 *
 * A large picture takes a moment. Who writes on meanwhile finds it where it was pasted, and not in the middle of the
 * next word; the caret stays in that word.
 */
export async function insertAttachmentFiles(
  host: () => PinContentHost,
  files: readonly File[],
  selection: TextSelection,
): Promise<void> {
  let place = selection;
  let text = host().editor.current?.getText();
  let isWritingOn = false;
  for (const file of files) {
    const paper = host().paper.current;
    const size = { width: paper?.clientWidth || 1, height: paper?.clientHeight || 1 };
    const described = await createAttachment(file, size);
    const editor = host().editor.current;
    if (!editor) return;
    const current = editor.getText();
    if (text !== undefined && text !== current) {
      isWritingOn = true;
      place = caretAt(remapSelectionAcrossEdit(text, current, place).start);
    }
    const caret = editor.getSelection();
    if (insertAttachment(host, editor, { ...described, textOffset: place.start }, file, place)) {
      place = editor.getSelection();
      if (isWritingOn) editor.setSelection(moveBehind(caret, place.start));
    }
    text = editor.getText();
  }
}

/** Where a selection stands after an attachment came into the text that ends at the offset. */
const moveBehind = ({ start, end }: TextSelection, insertedEnd: number): TextSelection => ({
  start: start < insertedEnd - 1 ? start : start + 1,
  end: end < insertedEnd - 1 ? end : end + 1,
});

/** False when the note can't take it; the editor says itself why. */
function insertAttachment(
  host: () => PinContentHost,
  editor: RichTextEditorHandle,
  described: AssetAttachment,
  file: File,
  place: TextSelection,
): boolean {
  const { kind, code, access, uploadingDeviceId, media = windowMedia } = host();
  const attachment = { ...described, ...(uploadingDeviceId && { uploadingDeviceId }) };
  editor.insertAttachment(attachment, place);
  if (!editor.getAttachmentRect(attachment.id)) return false;
  if (MANNERS[kind].focusesAfterInsert) requestAnimationFrame(() => host().editor.current?.focus());
  media
    .shareNewAttachment(code, access, attachment, file)
    .catch((error) => host().showError?.(describeMediaError(error, "upload")))
    .finally(() => host().onUploadEnd?.(attachment));
  return true;
}
