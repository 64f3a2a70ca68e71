/*
 * Joins this desktop to another group for its main window, and lets that window cancel the join or
 * answer a pairing request. An attempt is stored by socket in `joinRequests` as soon as it is
 * accepted, and in `runningJoins` only once the mesh is about to join. Cancelling marks the
 * attempt, which silences its result, and stops the mesh only if that attempt has got that far.
 */
import { SANDBOX_RELAY_PAIRING_MESSAGE, sandboxRelayPairingRequired } from "@vantorel/protocol/v2";
import { ensureOwnGroup, GROUP_NOT_OPENED } from "../group/ensureGroupBridge.js";
import { SOCKET_OPEN } from "../model/applicationSocket.js";
import type { ApplicationConnection } from "../model/connection.js";
import { describeFailure } from "../model/describeFailure.js";
import type { GroupSyncBridge } from "../model/group.js";
import type { GroupJoinAttempt, RelayState } from "../relayState.js";
import { send } from "../rooms/broadcast.js";
import {
  type ClientRequest,
  isLocalMainWindow,
  type MessageOf,
  ONLY_MAIN_WINDOW_CONNECTS,
} from "./clientRequest.js";

/**
 * Takes this desktop into another desktop's group. The join runs in the background; a window has one at a time,
 * and hears of its end unless it has cancelled it.
 */
export function joinGroup(request: ClientRequest, message: MessageOf<"group:join">) {
  const { relay, connection, room } = request;
  const { socket } = connection;
  const { joinRequests } = relay.group;
  const { requestId } = message;
  const refuse = (text: string) =>
    send(socket, { type: "group:join:result", requestId, accepted: false, message: text });

  if (!isLocalMainWindow(request)) return refuse(ONLY_MAIN_WINDOW_CONNECTS);
  const bridge = room.sharing?.bridge;
  if (!bridge) return refuse(relay.group.toldFailure ?? GROUP_NOT_OPENED);
  const previous = joinRequests.get(socket);
  // A cancelled attempt doesn't block a new one, although its work may still be winding down.
  if (previous && !previous.cancelled) return refuse("Another device connection is already being completed.");

  // Resolves however the join ends and never rejects, so a failed attempt can't make its
  // successor's wait throw.
  let settle = () => {};
  const settled = new Promise<void>((resolve) => {
    settle = resolve;
  });
  const attempt: GroupJoinAttempt = { requestId, cancelled: false, settled };
  joinRequests.set(socket, attempt);
  const isCurrent = () =>
    joinRequests.get(socket) === attempt && !attempt.cancelled && socket.readyState === SOCKET_OPEN;

  runJoin(request, bridge, message, attempt, previous, isCurrent)
    .then(
      () => isCurrent() && send(socket, { type: "group:join:result", requestId, accepted: true }),
      (error: unknown) =>
        isCurrent() &&
        refuse(describeFailure(error, "The groups could not be connected. Existing data was kept.")),
    )
    .finally(() => {
      // After a cancellation the socket may already map to a newer attempt, which a delete without
      // this comparison would drop.
      for (const attempts of [joinRequests, relay.group.runningJoins])
        if (attempts.get(socket) === attempt) attempts.delete(socket);
      // Comes after the deletions, so a waiting successor starts only when this attempt has left
      // both maps.
      settle();
    });
}

async function runJoin(
  { relay, connection, room }: ClientRequest,
  { localDeviceId }: GroupSyncBridge,
  { invitation, pairingCode }: MessageOf<"group:join">,
  attempt: GroupJoinAttempt,
  previous: GroupJoinAttempt | undefined,
  isCurrent: () => boolean,
): Promise<void> {
  const { group, options } = relay;
  // The cancelled predecessor has to end first, or two mesh joins of one window would overlap.
  await previous?.settled;
  if (!isCurrent()) return;
  if (sandboxRelayPairingRequired(options.environment ?? "production", invitation))
    throw new Error(SANDBOX_RELAY_PAIRING_MESSAGE);
  const bridge = await group.applicationQueue.run(() => ensureOwnGroup(relay, room, localDeviceId));
  // A cancellation that came during the wait in the queue found nothing in `runningJoins` to stop,
  // so it takes effect here.
  if (!bridge || !isCurrent()) return;
  // Registered before the join starts and with no await since the check, so a later cancellation
  // reaches the mesh.
  group.runningJoins.set(connection.socket, attempt);
  await bridge.mesh.join({ invitation, pairingCode });
}

export function cancelGroupJoin(
  request: ClientRequest,
  { requestId }: MessageOf<"group:manual:cancel">,
): void {
  const { relay, connection } = request;
  const attempt = relay.group.joinRequests.get(connection.socket);
  if (!isLocalMainWindow(request) || !attempt) return;
  // Without an id the current attempt is meant; with another id, a late cancel of "a" leaves a
  // newer "b" running.
  if (requestId === undefined || requestId === attempt.requestId) giveUpGroupJoin(relay, connection);
}

/** Ends the join that a window has under way, if any: nobody there waits for it any more. */
export function giveUpGroupJoin({ group }: RelayState, { socket, room }: ApplicationConnection): void {
  const attempt = group.joinRequests.get(socket);
  if (!attempt) return;
  attempt.cancelled = true;
  // An attempt still waiting needs just the mark; calling the mesh for it could hit a
  // predecessor's join.
  if (group.runningJoins.get(socket) === attempt) room?.sharing?.bridge.mesh.cancelJoin();
}

/** The user's answer to a device that asks to pair with a six-digit code. Gateway and mesh share the request. */
export function decideManualPairing(
  request: ClientRequest,
  { attemptId, approve }: MessageOf<"group:manual:decision">,
): void {
  if (!isLocalMainWindow(request)) return;
  request.room.sharing?.bridge.mesh.decideManualPairing(attemptId, approve);
  request.relay.secureGateway?.decideManualPairing(attemptId, approve);
}
