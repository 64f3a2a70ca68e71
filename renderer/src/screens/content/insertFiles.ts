import {
  type AssetAttachment,
  type Attachment,
  caretAt,
  createId,
  type TextSelection,
} from "@vantorel/protocol";
import { type RichTextEditorHandle, remapSelectionAcrossEdit } from "../../editors/index.js";
import { windowMedia } from "../../media/index.js";
import { describeMediaError } from "../notices/describeError.js";
import { MANNERS } from "./manners.js";
import { createAttachment } from "./newAttachment.js";
import type { PinContentHost } from "./PinContent.js";
import { placeAttachment } from "./placeAttachments.js";

/** A place in a note, as it was when the user wanted something there. */
export interface InsertionPlace {
  noteId: string;
  text: string;
  selection: TextSelection;
}

/** Where the place is by now; when somebody has written since, a caret in front of what it held. */
export const followPlace = ({ text, selection }: InsertionPlace, current: string): TextSelection =>
  text === current ? selection : caretAt(remapSelectionAcrossEdit(text, current, selection).start);

/**
 * Puts the files into the note, one behind the other. They go to the relay in the background: whoever closes the
 * editor meanwhile still has them all.
 *
 * A large picture takes a moment. Who writes on meanwhile finds it where it was pasted, and not in the middle of the
 * next word; the caret stays in that word. Who has saved the note meanwhile, or opened another one, finds it there too.
 */
export async function insertAttachmentFiles(
  host: () => PinContentHost,
  files: readonly File[],
  place: InsertionPlace,
): Promise<void> {
  const { noteId } = place;
  let isWritingOn = false;
  const late: { attachment: AssetAttachment; file: File }[] = [];
  for (const file of files) {
    const paper = host().paper.current;
    const size = { width: paper?.clientWidth || 1, height: paper?.clientHeight || 1 };
    const assetId = createId("asset");
    // Content first: the note is on the disk at once, and the window may be killed in the same moment.
    const { code, media = windowMedia } = host();
    const [description] = await Promise.all([
      createAttachment(file, assetId, size),
      media.keepContent(code, assetId, file),
    ]);
    const described = { ...description, textOffset: place.selection.start };
    const { note, editor } = host();
    if (!editor.current || note.id !== noteId || late.length > 0) {
      late.push({ attachment: described, file });
      continue;
    }
    const text = editor.current.getText();
    isWritingOn ||= text !== place.text;
    let selection = followPlace(place, text);
    const caret = editor.current.getSelection();
    if (insertAttachment(host, editor.current, described, file, selection)) {
      selection = editor.current.getSelection();
      if (isWritingOn) editor.current.setSelection(moveBehind(caret, selection.start));
    } else void media.forgetContent(code, assetId);
    place = { noteId, text: editor.current.getText(), selection };
  }
  if (late.length === 0) return;
  const isIn = host().changeNote(noteId, (note) => {
    const { start } = followPlace(place, note.text);
    return late.reduce(
      (changed, { attachment }, index) => placeAttachment(changed, attachment, caretAt(start + index)),
      note,
    );
  });
  const { code, media = windowMedia } = host();
  for (const { attachment, file } of late)
    if (isIn) share(host, attachment, file);
    else void media.forgetContent(code, attachment.assetId);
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
  const { kind, uploadingDeviceId } = host();
  const attachment = { ...described, ...(uploadingDeviceId && { uploadingDeviceId }) };
  editor.insertAttachment(attachment, place);
  if (!editor.getAttachmentRect(attachment.id)) return false;
  if (MANNERS[kind].focusesAfterInsert) requestAnimationFrame(() => host().editor.current?.focus());
  share(host, attachment, file);
  return true;
}

function share(host: () => PinContentHost, attachment: Attachment, file: File): void {
  const { code, access, media = windowMedia } = host();
  media
    .shareNewAttachment(code, access, attachment, file)
    .catch((error) => host().showError?.(describeMediaError(error, "upload")))
    .finally(() => host().onUploadEnd?.(attachment));
}
