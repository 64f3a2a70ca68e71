import type { MeshState } from "../../mesh.js";
import type { GroupMeshCloudPeer } from "../linksState.js";

/** Ends the calls for a route and the link that they have brought. False when there were none. */
export function dropCloudPeer(mesh: MeshState, sessionId: string, code?: number, reason?: string): boolean {
  const peer = forgetCloudPeer(mesh, sessionId);
  if (peer) hangUpCloudPeer(peer, code, reason);
  return peer !== undefined;
}

/** Ends the calls for a route, but not the link that they have brought. */
export function forgetCloudPeer({ links }: MeshState, sessionId: string): GroupMeshCloudPeer | undefined {
  const peer = links.peers.get(sessionId);
  clearTimeout(peer?.retry);
  links.peers.delete(sessionId);
  return peer;
}

export function hangUpCloudPeer({ stop, socket }: GroupMeshCloudPeer, code?: number, reason?: string): void {
  stop?.();
  socket.close(code, reason);
}
