/*
 * Hands each message of the relay to the part of the session that deals with it, through a table
 * keyed by message type. A snapshot takes the longest path: it settles room and group, plans how
 * local and relay state fit together, shows the connection, then applies the plan and resumes
 * waiting device work. Errors part ways by whether the documents are ready. Handlers work on one
 * shared context whose state objects are replaced rather than altered, so a value taken out before
 * a call can be outdated after it.
 */
import {
  deepEqual,
  type RelayError,
  type RelayMessage,
  type RoomPeer,
  type RoomSnapshot,
} from "@vantorel/protocol";
import { planSnapshot } from "../connection/planSnapshot.js";
import { receiveDocument, receiveRestoredPin } from "../document/receiveDocument.js";
import { enterGroup } from "../document/renamedNotes.js";
import { writeRelayHistory } from "../history/historyCommands.js";
import { receiveHistory } from "../history/historyState.js";
import { isRemoteTransientUpdate } from "../playback/remotePlayback.js";
import { replicateAttachments } from "./attachments.js";
import { changeDocuments, changeHistory, followStroke } from "./changes.js";
import { type SessionContext, send } from "./context.js";
import { receiveGroup, receivePeers, sendDeviceNames } from "./devices.js";
import { prepareInvitation, receiveCode, receiveInvitation, watchPhones } from "./invitation.js";
import { receiveJoinResult, receiveManualWaiting } from "./joining.js";
import { announceConnection } from "./journal.js";
import { finishEarlierMove, followRoom } from "./moving.js";
import { endRefusal, findRefusedDocument, treatRefusedHello } from "./refusals.js";
import { goOnClearing, receiveRemoval, receiveRemovalRefusal, removeNext } from "./removals.js";
import { followSandboxImport } from "./sandboxImport.js";
import { endReconnection, receivePreparation } from "./sandboxPairing.js";
import { showMessage, showTrouble } from "./troubles.js";

type MessageOf<Type extends RelayMessage["type"]> = Extract<RelayMessage, { type: Type }>;

/** What each message of the relay does here; all others are for other parts of the application. */
const HANDLERS: {
  [Type in RelayMessage["type"]]?: (context: SessionContext, message: MessageOf<Type>) => void;
} = {
  snapshot: receiveRoom,
  "document:updated": (context, message) => {
    const { window, documents } = context;
    const { updatedBy, transient, autoClearRemainingMs } = message;
    const isOwn = updatedBy === window.clientId;
    // The window's own update coming back proves that the relay took it, so the doubled retry
    // delay falls back to its start and a shown refusal goes away.
    if (isOwn) endRefusal(context);
    const next = receiveDocument(documents, message, isOwn);
    const isStroke = !window.isBoard && isRemoteTransientUpdate(updatedBy, window.clientId, transient);
    // Only a stroke that alters the document is played back. One that changes nothing takes the
    // ordinary way, as does every update in the pin board.
    if (isStroke && next.document !== documents.document) followStroke(context, next, autoClearRemainingMs);
    else changeDocuments(context, next, autoClearRemainingMs);
  },
  "history:updated": receiveHistoryNews,
  "history:archived": receiveHistoryNews,
  "history:deleted": receiveHistoryNews,
  "history:restored": (context, message) => {
    // The document takes the pin before the history changes, the same order as when this window
    // restores one itself.
    changeDocuments(context, receiveRestoredPin(context.documents, message));
    receiveHistoryNews(context, message);
  },
  "asset:available": (context) => replicateAttachments(context),
  "peers:updated": (context, { peers }) => {
    receivePeers(context, peers);
    watchPhones(context, peers);
  },
  "presence:updated"(context, { type: _, ...presence }) {
    const { peers } = context.view;
    const next = peers.map((peer): RoomPeer => {
      if (peer.clientId !== presence.clientId) return peer;
      // Both fields are optional, so the old ones are taken off before the new presence is spread
      // over the peer. Otherwise a peer that had a selection and now reports none would keep
      // showing it.
      const { selection: _selection, activeNoteId: _activeNoteId, ...rest } = peer;
      return { ...rest, ...presence };
    });
    // The relay says it again before each letter, which would wait until the window has been rendered for nothing.
    if (!deepEqual(next, peers)) context.show({ peers: next });
  },
  "group:updated": (context, { group }) => {
    receiveGroup(context, group);
    removeNext(context);
  },
  "device:removed": receiveRemoval,
  "pairing:invite:ready": receiveInvitation,
  "group:manual:code": (context, { pairingCode }) => receiveCode(context, pairingCode),
  "group:manual:request"(context, { pending }) {
    // The outcome of an earlier attempt would seem to be this one's.
    if (pending) context.show({ pairingError: null });
    context.show({ manualPairingRequest: pending });
  },
  "group:manual:waiting": receiveManualWaiting,
  "group:unshared": (context, { reason = null }) => showTrouble(context, "sharing", reason),
  "group:join:started": ({ options }, { attemptId }) => options.onPairingStarted?.(attemptId),
  "group:join:ended": ({ options }, { attemptId }) => options.onPairingEnded?.(attemptId),
  "group:join:result": receiveJoinResult,
  "sandbox:pairing:prepared": receivePreparation,
  error: receiveError,
};

export function receiveMessage(context: SessionContext, message: RelayMessage): void {
  // During a move every message is dropped here, errors and snapshots included. After that the
  // attachments get the first look, and what they claim reaches no handler.
  if (context.isMoving) return;
  if (context.environment.attachments.routeSecureAssetMessage(message)) return;
  // The cast is needed because TypeScript can't tie the handler it looks up to the type of this
  // message; the mapped type of the table has already checked each pair. A type without a handler
  // is passed over.
  (HANDLERS[message.type] as ((context: SessionContext, message: RelayMessage) => void) | undefined)?.(
    context,
    message,
  );
}

/** The connection begins with all that the room has. */
function receiveRoom(context: SessionContext, snapshot: RoomSnapshot): void {
  // The two guards answer in opposite senses: true from the first and false from the second end
  // the handling of this snapshot. Nothing below has happened by then, so isNew is not cleared
  // here.
  if (followRoom(context, snapshot)) return;
  if (!followSandboxImport(context, snapshot)) return;
  // Comes before the plan, which is made from the context and has to find the documents already in
  // this group.
  context.documents = enterGroup(context.documents, snapshot.group.groupId);
  // Must be worked out before isNew is cleared below, or it would be false for every snapshot.
  const beginsPlain = context.isNew && !context.hasChosenColor && !context.window.isBoard;
  const plan = planSnapshot(context, snapshot, { beginsPlain, now: context.environment.clock.now() });
  context.isNew = false;
  context.show({
    status: "connected",
    assetToken: snapshot.assetToken,
    sandboxPairingRequired: snapshot.sandboxPairingRequired === true,
  });
  showTrouble(context, "connection", null);
  // A snapshot without a reason passes null, which clears a trouble shown earlier.
  showTrouble(context, "sharing", snapshot.unsharedReason ?? null);
  receivePeers(context, snapshot.peers);
  receiveGroup(context, snapshot.group);
  const { members } = context.view.group;
  // Takes both this device and a phone among the members: a group of this computer alone doesn't
  // count, nor does one with a phone that lacks this device. The callback runs for each such
  // snapshot, after a reconnection too, so it has to bear being called again.
  const isPaired =
    members.some(({ deviceId }) => deviceId === context.window.deviceId) &&
    members.some(({ deviceKind }) => deviceKind === "mobile");
  if (isPaired && !context.window.isBoard) context.options.onPairingCommitted?.();
  changeHistory(context, plan.history);
  keepRelayHistory(context);
  for (const message of plan.messages) send(context, message);
  changeDocuments(context, plan.documents, snapshot.autoClearRemainingMs);
  announceConnection(context);
  resumeDeviceOperations(context);
}

/** What waited for the connection, now that the relay has said who belongs to the group. */
function resumeDeviceOperations(context: SessionContext): void {
  watchPhones(context, context.view.peers);
  // The view was set from this same snapshot, where a missing flag counts as false and so ends the
  // reconnection.
  if (!context.view.sandboxPairingRequired) endReconnection(context);
  goOnClearing(context);
  removeNext(context);
  sendDeviceNames(context);
  prepareInvitation(context);
  // Not awaited: the handling of the snapshot ends while this may still be going on.
  void finishEarlierMove(context);
}

function receiveHistoryNews(
  context: SessionContext,
  message: MessageOf<"history:updated" | "history:archived" | "history:deleted" | "history:restored">,
): void {
  changeHistory(context, receiveHistory(context.history, message));
  // Has to follow changeHistory, because it takes the confirmed entries from the context at the
  // moment of the call.
  keepRelayHistory(context);
}

function keepRelayHistory({ environment, window, history }: SessionContext): void {
  // A pin board without a connection reads its relay history from this storage key, so the main
  // window writes it and the board doesn't.
  if (!window.isBoard) writeRelayHistory(environment.storage, window.code, history.confirmed);
}

/** Whatever the relay refuses, the window goes on following the others. */
function receiveError(context: SessionContext, error: RelayError): void {
  const { code, message } = error;
  // Before the documents are ready, an error is taken as the answer to the hello. It ends in
  // leaving the group or dropping the connection, not in a search for a refused document.
  if (!context.documents.isReady) {
    treatRefusedHello(context, error);
    return;
  }
  if (receiveRemovalRefusal(context, error)) return;
  showMessage(context, message);
  // Only this code starts the search, which does nothing when no document is in flight. Other
  // refusals are just shown.
  if (code === "invalid_message") findRefusedDocument(context, message);
}
