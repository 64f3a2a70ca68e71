import { getAutoClearSeconds } from "@vantorel/protocol";
import { answerError, type ClientRequest, type MessageOf } from "./clientRequest.js";

/** A window saw the live pin's time run out; the relay has the last word on that. */
export function requestAutoDelete(
  request: ClientRequest,
  { expectedDeadline }: MessageOf<"note:auto-delete">,
) {
  const { context, room } = request;
  const { document } = room;
  if (expectedDeadline === 0)
    return answerError(request, "Auto-delete deadline must be a finite positive number.");
  if (getAutoClearSeconds(document) === 0 || document.autoClearDeadline !== expectedDeadline) return;
  const remainingMs = context.autoClearRemainingMs(document, room);
  if (remainingMs !== null && remainingMs > 0) context.scheduleAutoDelete(room);
  else context.autoDeleteNote(room, expectedDeadline);
}

export function restoreHistoryEntry(
  request: ClientRequest,
  { historyId, restoredNoteId }: MessageOf<"history:restore">,
): void {
  const { context, room, clientId } = request;
  const outcome = context.restoreAutoDeletedNote(room, historyId, clientId, restoredNoteId);
  if (outcome === "refused") answerError(request, "This pin could not be restored. The history was kept.");
}

export function archiveHistoryEntry(request: ClientRequest, { entry }: MessageOf<"history:archive">): void {
  request.context.archiveAutoDeletedNote(request.room, entry, request.clientId);
}

export function deleteHistoryEntry(request: ClientRequest, { historyId }: MessageOf<"history:delete">): void {
  request.context.deleteAutoDeletedNote(request.room, historyId, request.clientId);
}
