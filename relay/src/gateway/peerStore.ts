import type { SecurePeerRecord } from "@vantorel/protocol/v2";
import { retirePeerTransport } from "./connections.js";
import { type GatewayState, requireOpenGateway } from "./state.js";

/** For the relay's own good-bye to a removed device. */
const PEER_REMOVAL_CLOSE_GRACE_MS = 1000;

/** Runs a change of the paired devices when all earlier ones have ended; fails once the gateway is closed. */
export const mutatePeers = <Result>(
  state: GatewayState,
  change: () => Result | Promise<Result>,
): Promise<Result> =>
  state.peerMutations.run(() => {
    requireOpenGateway(state);
    return change();
  });

/** Forgets the devices that match. When that can't be stored, nothing has happened. */
export const removePeers = (
  state: GatewayState,
  matches: (peer: SecurePeerRecord) => boolean,
): Promise<void> =>
  mutatePeers(state, async () => {
    const removed = [...state.peers.values()].filter(matches);
    if (removed.length === 0) return;
    await replacePeers(state, removed, []);
    for (const { session } of removed)
      retirePeerTransport(state, session, "Device removed", PEER_REMOVAL_CLOSE_GRACE_MS);
  });

/** Stores the paired devices without some and with others. Until that is done, nothing has changed. */
export async function replacePeers(
  { peers, options }: GatewayState,
  removed: readonly SecurePeerRecord[],
  added: readonly SecurePeerRecord[],
): Promise<void> {
  const next = [...[...peers.values()].filter((peer) => !removed.includes(peer)), ...added];
  await options.savePeers(next);
  peers.clear();
  for (const peer of next) peers.set(peer.session, peer);
}
