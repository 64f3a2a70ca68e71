import {
  createNoteFinder,
  IS_IN_HISTORY,
  type LiveDocument,
  type NuvrelNote,
  type RelayMessage,
} from "@vantorel/protocol";
import { followNoteIds } from "../group/followNoteIds.js";
import { BOARD_IS_FULL, reduceDocumentUpdate } from "../merging/reduceDocumentUpdate.js";
import { isOvertaken, type Submission } from "../merging/submissions.js";
import type { ClientSubmission, RelayRoom, RoomConnection } from "../model/room.js";
import { broadcast } from "../rooms/broadcast.js";
import { changeRoom, replaceHistory } from "../rooms/changeRoom.js";
import { describeDocument } from "../rooms/describeRoom.js";
import { submitterOf } from "../rooms/members.js";
import { findShownHistory, isTooLarge } from "../rooms/messageSpace.js";
import type { ClientRequest, MessageOf } from "./clientRequest.js";

/** A computer has two windows. Who comes under ever new ids leaves no more behind, which each pause would write to the disk. */
const MAX_CLIENTS_OF_DEVICE = 2;

/** Takes a submitted document into the room. Nothing waits in here, so nobody sees half of it. */
export function updateDocument(
  request: ClientRequest,
  received: MessageOf<"document:update">,
): string | undefined {
  const { relay, room, clientId } = request;
  const sender = room.clients.get(clientId);
  if (!sender) throw new Error("The sender has left the room.");
  const previous = room.submissions.get(submitterOf(sender));
  const goesOn = previous?.connection === sender;
  const isContinued = goesOn && previous.document.version === received.document.version;
  const sentBefore = isContinued ? previous.sent : undefined;
  const message = { ...received, baseDocument: findBeginning(received, sentBefore) };
  const input = followNoteIds(
    recallLastAnswer(room, sender),
    message,
    findLastSubmission(room, sender, message),
  );
  // After a lost connection a client goes through its changes again. The room may have more of them by now.
  const isRepeated = !goesOn && isOvertaken(input.message.document, input.last);
  if (isRepeated && message.transient)
    return void broadcast(room, describeDocument(relay, room, clientId, message.transient));
  // Nor has a window that has forgotten its last letters deleted them.
  const last = isRepeated ? undefined : input.last;
  const update = reduceDocumentUpdate({ ...input, last }, relay.options.now(), relay.options.computer, {
    ...sender.peer,
    selected: sender.selected,
  });
  if ("refusal" in update) return update.refusal;
  const { document, deletedPinIds, protectedRestoredPins, autoDeletedNotes } = update;
  const hasNewHistory = autoDeletedNotes !== room.autoDeletedNotes;

  if (isTooLarge(room, document)) return BOARD_IS_FULL;
  rememberSubmission(room, sender, { ...update.submission, sent: received.document });
  const history = hasNewHistory && replaceHistory(room, autoDeletedNotes);
  changeRoom(relay, room, { document, deletedPinIds, protectedRestoredPins, ...history }, update.texts);

  const messages: RelayMessage[] = [describeDocument(relay, room, clientId, message.transient)];
  if (update.isTextEdit) {
    const activeNoteId = update.submission.document.active.id;
    Object.assign(sender.peer, { isEditing: true, activeNoteId });
    const { selection } = sender.peer;
    messages.unshift({ type: "presence:updated", clientId, isEditing: true, selection, activeNoteId });
  }
  if (hasNewHistory) messages.push({ type: "history:updated", autoDeletedNotes: findShownHistory(room) });
  broadcast(room, ...messages);
  return hasNewHistory && update.isBoardFull ? IS_IN_HISTORY : undefined;
}

/**
 * What the client has made the document from. A window names with each letter what the first one was made from, but in a note that the
 * room has forgotten, words that came since would seem to be new: so there, what it sent before counts. That lacks a pin which the window
 * had deleted while its other window was writing there.
 */
function findBeginning(
  { document, baseDocument }: MessageOf<"document:update">,
  sentBefore: LiveDocument | undefined,
): LiveDocument | undefined {
  if (!baseDocument || !sentBefore) return baseDocument;
  const [findBefore, findBegun] = [createNoteFinder(sentBefore), createNoteFinder(baseDocument)];
  const isNew = ({ id }: NuvrelNote, index: number) => !findBefore(id, index + 1);
  const resumed = document.pins.filter(isNew).flatMap(({ id }) => findBegun(id, 0) ?? []);
  return resumed.length === 0 ? sentBefore : { ...sentBefore, pins: [...sentBefore.pins, ...resumed] };
}

/** The room as its sender may have begun from it. */
function recallLastAnswer(room: RelayRoom, { socket }: RoomConnection): RelayRoom {
  const answer = socket.lastAnswer;
  if (!answer || room.documentHistory.get(answer.version) === answer) return room;
  return { ...room, documentHistory: new Map([...room.documentHistory, [answer.version, answer]]) };
}

/**
 * What the client submitted last. One that lost its connection sends once more what it hasn't seen confirmed, unless it
 * has lost its own base: then it may have come from another room.
 */
function findLastSubmission(
  { submissions }: RelayRoom,
  connection: RoomConnection,
  { unknownBase }: MessageOf<"document:update">,
): Submission | undefined {
  const last = submissions.get(submitterOf(connection));
  return last?.connection === connection || !unknownBase ? last : undefined;
}

function rememberSubmission(
  room: RelayRoom,
  connection: RoomConnection,
  submission: Omit<ClientSubmission, "deviceId" | "connection">,
): void {
  const { deviceId } = connection;
  const submitter = submitterOf(connection);
  const others = [...room.submissions].filter(([name]) => name !== submitter);
  const ofDevice = others.filter(([, last]) => last.deviceId === deviceId);
  const dropped = ofDevice.slice(0, 1 - MAX_CLIENTS_OF_DEVICE);
  room.submissions = new Map(others.filter((other) => !dropped.includes(other))).set(submitter, {
    ...submission,
    deviceId,
    connection,
  });
}
