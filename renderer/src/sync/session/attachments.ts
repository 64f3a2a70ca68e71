import { type NuvrelNote, rememberEach } from "@vantorel/protocol";
import type { SessionContext } from "./context.js";

/** While somebody writes in the live note, a full board stays the same list. */
const listOnPins = rememberEach((pins: readonly NuvrelNote[]) => pins.flatMap((pin) => pin.attachments));

/** Sees to it that this window and the relay both have every file of the notes that are shown. */
export function replicateAttachments({ environment, window, view }: SessionContext): void {
  const { clientId, assetToken, document, autoDeletedNotes } = view;
  if (assetToken === null) return;
  const { active, live, pins } = document;
  const attachments = [
    ...active.attachments,
    ...live.attachments,
    ...listOnPins(pins),
    ...autoDeletedNotes.flatMap(({ note }) => note.attachments),
  ];
  environment.attachments.ensureAttachmentsReplicated(window.code, { clientId, assetToken }, attachments);
}
