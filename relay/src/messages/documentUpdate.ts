import { type RelayMessage, rememberDocumentVersion, replaceRoomHistory } from "@vantorel/protocol";
import { reduceDocumentUpdate } from "../merging/reduceDocumentUpdate.js";
import { describeSubmitter, rememberSubmission } from "../merging/submissions.js";
import { broadcast } from "../rooms/broadcast.js";
import { encodeDocument } from "../rooms/encodedDocument.js";
import { answerError, type ClientRequest, type MessageOf } from "./clientRequest.js";

/** Takes a submitted document into the room. Nothing waits in here, so nobody sees half of it. */
export function updateDocument(request: ClientRequest, message: MessageOf<"document:update">) {
  const { context, room, clientId } = request;
  const sender = room.clients.get(clientId);
  if (!sender) throw new Error("The sender has left the room.");
  const update = reduceDocumentUpdate(
    room,
    message,
    describeSubmitter(room, sender, message),
    context.options.now(),
  );
  if ("refusal" in update) return answerError(request, update.refusal);
  const { document, autoDeletedNotes } = update;
  const hasNewHistory = autoDeletedNotes !== room.autoDeletedNotes;
  // What can't be written can't be sent or stored either: it fails here, while nothing has changed.
  encodeDocument(room, document);

  rememberSubmission(room, sender, update);
  room.document = document;
  room.deletedPinIds = update.deletedPinIds;
  room.protectedRestoredPins = update.protectedRestoredPins;
  rememberDocumentVersion(room);
  if (hasNewHistory) replaceRoomHistory(room, autoDeletedNotes);
  context.scheduleAutoDelete(room);
  // Before anybody hears of it: what is reported must outlive the process.
  context.schedulePersistence();

  const messages: RelayMessage[] = [
    {
      type: "document:updated",
      autoClearRemainingMs: context.autoClearRemainingMs(room.document, room),
      document: room.document,
      deletedPinIds: [...room.deletedPinIds],
      updatedBy: clientId,
      transient: message.transient,
    },
  ];
  if (update.isTextEdit) {
    const activeNoteId = update.submitted.active.id;
    Object.assign(sender.peer, { isEditing: true, activeNoteId });
    const { selection } = sender.peer;
    messages.unshift({ type: "presence:updated", clientId, isEditing: true, selection, activeNoteId });
  }
  if (hasNewHistory) messages.push({ type: "history:updated", autoDeletedNotes });
  broadcast(room, ...messages);
}
