import type { Attachment } from "@vantorel/protocol";
import type { SessionContext } from "./context.js";

/** Sees to it that this window and the relay both have every file of the notes that are shown. */
export function replicateAttachments({ environment, window, view }: SessionContext): void {
  const { clientId, assetToken, document, autoDeletedNotes } = view;
  if (assetToken === null) return;
  const notes = [
    document.active,
    document.live,
    ...document.pins,
    ...autoDeletedNotes.map(({ note }) => note),
  ];
  const attachments: Attachment[] = notes.flatMap((note) => note.attachments);
  if (attachments.some(({ assetId }) => assetId !== undefined))
    environment.attachments.ensureAttachmentsReplicated(window.code, { clientId, assetToken }, attachments);
}
