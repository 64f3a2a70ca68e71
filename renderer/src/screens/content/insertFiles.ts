import type { TextSelection } from "@vantorel/protocol";
import { windowMedia } from "../../media/index.js";
import { describeMediaError } from "../notices/describeError.js";
import { MANNERS } from "./manners.js";
import { createAttachment } from "./newAttachment.js";
import type { PinContentHost } from "./PinContent.js";

/**
 * Puts the files into the note, one behind the other. They go to the relay in the background: whoever closes the
 * editor meanwhile still has them all.
 */
export async function insertAttachmentFiles(
  host: () => PinContentHost,
  files: readonly File[],
  selection: TextSelection,
): Promise<void> {
  const { text } = host().note;
  let place: TextSelection | null = selection;
  for (const file of files) {
    const paper = host().paper.current;
    const size = { width: paper?.clientWidth || 1, height: paper?.clientHeight || 1 };
    const described = await createAttachment(file, size);
    // Who wrote on meanwhile wants it where the caret is now.
    if (host().note.text !== text) place = null;
    insertAttachment(host, file, described, place);
    place = null;
  }
}

function insertAttachment(
  host: () => PinContentHost,
  file: File,
  described: Awaited<ReturnType<typeof createAttachment>>,
  place: TextSelection | null,
): void {
  const { kind, code, access, uploadingDeviceId, media = windowMedia } = host();
  const editor = host().editor.current;
  if (!editor) return;
  const selection = place ?? editor.getSelection();
  const attachment = {
    ...described,
    ...(uploadingDeviceId && { uploadingDeviceId }),
    textOffset: selection.start,
  };
  editor.insertAttachment(attachment, selection);
  // The editor says itself why a note can't take it.
  if (!editor.getAttachmentRect(attachment.id)) return;
  if (MANNERS[kind].focusesAfterInsert) requestAnimationFrame(() => host().editor.current?.focus());
  media
    .shareNewAttachment(code, access, attachment, file)
    .catch((error) => host().showError?.(describeMediaError(error, "upload")))
    .finally(() => host().onUploadEnd?.(attachment));
}
