import { SOCKET_OPEN } from "../model/applicationSocket.js";
import { describeFailure } from "../model/describeFailure.js";
import type { Sharing } from "../model/room.js";
import type { RelayState } from "../relayState.js";
import { send } from "../rooms/broadcast.js";
import { PAIRING_INVITE_TTL_MS, removePairingInvitesForOwner } from "../rooms/pairingInvites.js";
import {
  type ClientRequest,
  findSender,
  isLocalMainWindow,
  isPrimarySender,
  type MessageOf,
  ONLY_MAIN_WINDOW_CONNECTS,
} from "./clientRequest.js";

/**
 * Makes the code that a desktop shows usable. That takes a while: the work runs in the background, and its
 * answer is sent only while the request still stands.
 */
export function invite(request: ClientRequest, { inviteCode }: MessageOf<"pairing:invite">): void {
  const { sharing } = request.room;
  if (!sharing) inviteThroughGateway(request, inviteCode);
  else if (isLocalMainWindow(request)) inviteThroughMesh(request, sharing, inviteCode);
  // Whom the gateway lets in, the group doesn't know: the room would refuse him.
  else answer(request, inviteCode, undefined, ONLY_MAIN_WINDOW_CONNECTS);
}

const answer = (
  { connection }: ClientRequest,
  inviteCode: string,
  pairingUrl?: string,
  reason?: string,
): void =>
  send(connection.socket, {
    type: "pairing:invite:ready",
    inviteCode,
    accepted: pairingUrl !== undefined,
    pairingUrl,
    reason,
  });

/** Any device may join the group of the local desktop through its mesh. */
function inviteThroughMesh(request: ClientRequest, sharing: Sharing, inviteCode: string) {
  const { room, connection } = request;
  const { bridge } = sharing;
  if (bridge.sandboxPairingRequired) return answer(request, inviteCode);
  sharing.inviteCode = inviteCode;
  const isCurrent = () =>
    room.sharing === sharing && sharing.inviteCode === inviteCode && findSender(request) !== undefined;

  const host = async () => {
    const { pairingCode, pairingUrl } = await bridge.mesh.host(inviteCode);
    if (!isCurrent()) return;
    if (pairingCode !== inviteCode) {
      sharing.inviteCode = pairingCode;
      send(connection.socket, { type: "group:manual:code", pairingCode });
    }
    answer(request, pairingCode, pairingUrl);
  };
  host().catch((error: unknown) => {
    if (!isCurrent()) return;
    sharing.inviteCode = undefined;
    answer(request, inviteCode, undefined, describeFailure(error, "Secure pairing is unavailable."));
  });
}

/** A phone finds the room by the code, once the gateway holds an invitation for it. */
function inviteThroughGateway(request: ClientRequest, inviteCode: string) {
  const { relay, room, clientId, connection } = request;
  const { pairingInvites, rooms, secureGateway, options } = relay;
  const known = pairingInvites.get(inviteCode);
  const isFree =
    known === undefined ||
    known.expiresAt <= options.now() ||
    (known.roomCode === room.code && known.ownerClientId === clientId);
  if (known && known.expiresAt <= options.now()) pairingInvites.delete(inviteCode);
  if (!isPrimarySender(request) || !isFree || rooms.has(inviteCode) || !secureGateway)
    return answer(request, inviteCode);

  secureGateway.createInvitation(room.code, inviteCode).then(
    ({ pairingUrl, invitation }) => {
      if (connection.socket.readyState !== SOCKET_OPEN || !findSender(request)) return;
      const now = options.now();
      // The gateway may have answered with an invitation that a phone is using already: its code stays valid.
      const waiting = pairingInvites.get(invitation.roomCode);
      removePairingInvitesForOwner(pairingInvites, clientId);
      const isStillOwn =
        waiting?.roomCode === room.code && waiting.ownerClientId === clientId && waiting.expiresAt > now;
      if (isStillOwn) pairingInvites.set(invitation.roomCode, waiting);
      pairingInvites.set(inviteCode, {
        roomCode: room.code,
        ownerClientId: clientId,
        expiresAt: now + PAIRING_INVITE_TTL_MS,
      });
      answer(request, inviteCode, pairingUrl);
    },
    () => answer(request, inviteCode),
  );
}

/** The gateway shows another code from now on; a phone may still come with the previous one. */
export function followManualPairingCode(
  { rooms, pairingInvites }: RelayState,
  roomCode: string,
  previousCode: string,
  pairingCode: string,
): void {
  const room = rooms.get(roomCode);
  const known = pairingInvites.get(previousCode);
  if (!room || known?.roomCode !== roomCode) return;
  pairingInvites.set(pairingCode, { ...known });
  const owner = room.clients.get(known.ownerClientId);
  if (owner?.clientRole === "primary") send(owner.socket, { type: "group:manual:code", pairingCode });
}
