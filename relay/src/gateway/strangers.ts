import { type SecurePeerRecord, startDetachedTimer } from "@vantorel/protocol/v2";
import type { WebSocket } from "ws";
import { retirePeerTransport } from "./connections.js";
import { invitationTtlOf, withdrawInvitations } from "./invitations.js";
import { mutatePeers, removePeers } from "./peerStore.js";
import type { GatewayState } from "./state.js";

// A stranger has paired, but no room has let it in: it may not have said hello yet, or never got its profile. Nobody sees
// it in a list of devices, so nobody could ever remove it.

/** Whose line breaks before its hello has as long to come back as an invitation lasts. */
export function forgetStrangerLater(state: GatewayState, session: string, socket: WebSocket): void {
  socket.once("close", () => forgetIfStranger(state, session));
}

/** The same when it was this desktop that went away: the time begins anew. */
export function forgetFormerStrangers(state: GatewayState): void {
  for (const session of state.peers.keys()) forgetIfStranger(state, session);
}

function forgetIfStranger(state: GatewayState, session: string): void {
  const { peers, options, activePeerSockets } = state;
  const isForgotten = (peer: SecurePeerRecord) =>
    peer.session === session && options.isStranger(peer) && !activePeerSockets.has(session);
  const peer = peers.get(session);
  if (peer && options.isStranger(peer))
    startDetachedTimer(() => removePeers(state, isForgotten).catch(() => {}), invitationTtlOf(state));
}

/** See `SecureGateway.revokePeer`. */
export async function revokePeer(state: GatewayState, deviceId: string, roomCode: string): Promise<void> {
  withdrawInvitations(state, (invitation) => invitation.roomCode === roomCode, 1000, "Invitation withdrawn");
  const isItsGuest = (peer: SecurePeerRecord) => peer.deviceId !== deviceId && state.options.isStranger(peer);
  const hangUp = () => {
    for (const peer of [...state.peers.values()].filter(isItsGuest))
      retirePeerTransport(state, peer.session, "Device removed");
  };
  // Before the disk has it: a hello takes no longer than that. And once more for who is just coming back.
  hangUp();
  await Promise.all([
    mutatePeers(state, hangUp),
    removePeers(state, (peer) => peer.deviceId === deviceId || isItsGuest(peer)),
  ]);
}
