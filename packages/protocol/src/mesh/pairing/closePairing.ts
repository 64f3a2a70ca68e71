import type { MeshState } from "../mesh.js";
import { cancelJoin } from "./joinPairing.js";

/** Ends the join that runs, and the tries to go on with merges. */
export function stopJoining(mesh: MeshState): void {
  cancelJoin(mesh);
  const { pendingConnections } = mesh.pairing;
  for (const socket of pendingConnections.values()) socket.close();
  pendingConnections.clear();
}

/** Lets nobody in any more. Resolves when all listeners have ended. */
export async function stopHosting({ pairing }: MeshState): Promise<void> {
  const { listener, retiredListeners, listenerNegotiations } = pairing;
  pairing.listener = null;
  await listener?.close();
  await Promise.all([...retiredListeners].map((retired) => retired.close()));
  retiredListeners.clear();
  listenerNegotiations.clear();
}
