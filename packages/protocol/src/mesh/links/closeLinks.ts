import type { MeshState } from "../mesh.js";
import { dropCloudPeer } from "./cloud/dropCloudPeer.js";
import { dropLanPeer } from "./lan/lanPeer.js";

/** Nobody waits longer for a program that is being closed. */
const FLUSH_MS = 1500;

/** Resolves when everything that was written has left this computer, or soon enough anyway. Never fails. */
export async function flushLinks({ links, options }: MeshState): Promise<void> {
  const outbound = new AbortController();
  const flushes = [...links.connections.keys()].map((connection) => connection.flush());
  let timer: ReturnType<typeof setTimeout> | undefined;
  await Promise.race([
    Promise.allSettled([...flushes, options.node.waitForOutbound(outbound.signal)]),
    new Promise((resolve) => {
      timer = setTimeout(resolve, FLUSH_MS);
    }),
  ]);
  clearTimeout(timer);
  outbound.abort();
}

/** Ends every call and every link. The mesh must be marked as closed, or they begin anew. */
export function closeLinks(mesh: MeshState): void {
  const { links } = mesh;
  for (const sessionId of [...links.peers.keys()]) dropCloudPeer(mesh, sessionId);
  const lanPeers = [...links.lanPeers.values(), ...links.lanReplacements.values()];
  links.lanPeers.clear();
  links.lanReplacements.clear();
  for (const peer of lanPeers) dropLanPeer(peer);
  for (const { timer, end } of links.departures.values()) {
    clearTimeout(timer);
    end();
  }
  for (const [connection, { stop }] of [...links.connections]) {
    stop();
    connection.close();
  }
  for (const map of [links.departures, links.lanHints, links.lanRetryAt, links.cloudPeerHintAt]) map.clear();
}
