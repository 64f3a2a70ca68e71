import { SOCKET_OPEN } from "../model/applicationSocket.js";
import type { RelayPairingInvite, RelayRoom } from "../model/room.js";
import type { RelayState } from "../relayState.js";
import { send } from "./broadcast.js";

/** Lifetime of the six-digit code that a desktop shows. */
export const PAIRING_INVITE_TTL_MS = 10 * 60_000;

type Invites = Map<string, RelayPairingInvite>;

/**
 * The room that a code leads a phone to: its own code, or a live invite. An invite that has expired or lost its
 * room or owner is dropped on the way.
 */
export function resolvePairingRoom(
  rooms: ReadonlyMap<string, RelayRoom>,
  invites: Invites,
  code: string,
  now: number,
): RelayRoom | undefined {
  const own = rooms.get(code);
  const invite = invites.get(code);
  if (own || !invite) return own;
  const room = rooms.get(invite.roomCode);
  const owner = room?.clients.get(invite.ownerClientId);
  const isUsable =
    invite.expiresAt > now && owner?.clientRole === "primary" && owner.socket.readyState === SOCKET_OPEN;
  if (isUsable) return room;
  invites.delete(code);
  return undefined;
}

/** Nobody comes in by that code any more, and the window that shows it draws another. */
export function endPairingInvite({ rooms, pairingInvites }: RelayState, inviteCode: string): void {
  const invite = pairingInvites.get(inviteCode);
  pairingInvites.delete(inviteCode);
  const owner = invite && rooms.get(invite.roomCode)?.clients.get(invite.ownerClientId);
  if (owner) send(owner.socket, { type: "pairing:invite:ready", inviteCode, accepted: false });
}

function removeInvites(invites: Invites, matches: (invite: RelayPairingInvite) => boolean): void {
  for (const [code, invite] of invites) if (matches(invite)) invites.delete(code);
}

export const removePairingInvitesForOwner = (invites: Invites, ownerClientId: string): void =>
  removeInvites(invites, (invite) => invite.ownerClientId === ownerClientId);

export const removePairingInvitesForRoom = (invites: Invites, roomCode: string): void =>
  removeInvites(invites, (invite) => invite.roomCode === roomCode);
