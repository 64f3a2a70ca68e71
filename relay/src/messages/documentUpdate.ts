import type { RelayMessage } from "@vantorel/protocol";
import { reduceDocumentUpdate } from "../merging/reduceDocumentUpdate.js";
import { describeSubmitter, rememberSubmission } from "../merging/submissions.js";
import { broadcast } from "../rooms/broadcast.js";
import { changeRoom, replaceHistory } from "../rooms/changeRoom.js";
import { describeDocument } from "../rooms/describeRoom.js";
import { findShownHistory, isTooLarge } from "../rooms/messageSpace.js";
import { answerError, type ClientRequest, type MessageOf } from "./clientRequest.js";

/** Takes a submitted document into the room. Nothing waits in here, so nobody sees half of it. */
export function updateDocument(request: ClientRequest, message: MessageOf<"document:update">) {
  const { relay, room, clientId } = request;
  const sender = room.clients.get(clientId);
  if (!sender) throw new Error("The sender has left the room.");
  const submitter = describeSubmitter(room, sender, message);
  const update = reduceDocumentUpdate(room, message, submitter, relay.options.now());
  if ("refusal" in update) return answerError(request, update.refusal);
  const { document, deletedPinIds, protectedRestoredPins, autoDeletedNotes } = update;
  const hasNewHistory = autoDeletedNotes !== room.autoDeletedNotes;

  if (isTooLarge(room, document))
    return answerError(
      request,
      "Your pins have become too large to synchronize. This change was not applied.",
    );
  rememberSubmission(room, sender, update);
  changeRoom(relay, room, {
    document,
    deletedPinIds,
    protectedRestoredPins,
    ...(hasNewHistory && replaceHistory(room, autoDeletedNotes)),
  });

  const messages: RelayMessage[] = [describeDocument(relay, room, clientId, message.transient)];
  if (update.isTextEdit) {
    const activeNoteId = update.submitted.active.id;
    Object.assign(sender.peer, { isEditing: true, activeNoteId });
    const { selection } = sender.peer;
    messages.unshift({ type: "presence:updated", clientId, isEditing: true, selection, activeNoteId });
  }
  if (hasNewHistory) messages.push({ type: "history:updated", autoDeletedNotes: findShownHistory(room) });
  broadcast(room, ...messages);
}
