import { activeGroupControlMembers, MAX_ADMISSION_AHEAD_MS } from "@vantorel/protocol/group";
import { retireGroupMeshJournal } from "@vantorel/protocol/mesh";
import { sandboxRelayPairingRequired } from "@vantorel/protocol/v2";
import type { BridgeState, StoredGroup } from "./bridgeState.js";
import { mirrorGroup } from "./mirrorGroup.js";
import { createOwnGroup } from "./newGroup.js";
import { closeRuntime, openRuntime, startMesh } from "./runtime.js";

/** The disk may have space again without anybody freeing it here. */
const RETRY_MS = 30_000;

/**
 * Whether all others have left the group, or this desktop has made it while its clock was ahead: nobody would take it in until
 * then.
 */
function needsStandalone({ local, now, runtime }: BridgeState): boolean {
  const { control } = runtime.node.shared;
  const [only, ...others] = activeGroupControlMembers(control);
  const isAlone =
    others.length === 0 &&
    only?.deviceId === local.deviceId &&
    only.fingerprintBase64 === local.fingerprintBase64;
  return isAlone && (control.members.length > 1 || only.pairedAt > now() + MAX_ADMISSION_AHEAD_MS);
}

const mustSettle = (bridge: BridgeState): boolean =>
  !bridge.isQuarantined &&
  !bridge.isClosing &&
  bridge.busy === 0 &&
  bridge.now() >= bridge.settlesFrom &&
  (!bridge.runtime.isMeshStarted || needsStandalone(bridge));

/**
 * Gives a desktop that was left alone a group of its own, with all its notes. Never fails: where the disk doesn't take that,
 * people go on in the former one, and it is tried again. Resolves at once when there is nothing to do; whoever asks while it runs
 * waits for the same end.
 */
export async function settleStandalone(bridge: BridgeState): Promise<void> {
  if (bridge.exchange || mustSettle(bridge)) await runOnce(bridge, () => settle(bridge));
}

/** Runs what gives this desktop another group. Whoever wants one while it runs waits for the same end. */
export function runOnce(bridge: BridgeState, exchange: () => Promise<void>): Promise<void> {
  bridge.exchange ??= exchange().finally(() => {
    bridge.exchange = undefined;
  });
  return bridge.exchange;
}

async function settle(bridge: BridgeState): Promise<void> {
  const { callbacks, now, runtime } = bridge;
  try {
    await startMesh(runtime);
    await runtime.node.drain();
    if (mustSettle(bridge)) await exchangeGroup(bridge, (former) => storeOwnGroup(bridge, former));
  } catch (error) {
    bridge.settlesFrom = now() + RETRY_MS;
    callbacks.onError(error);
  }
}

async function storeOwnGroup(bridge: BridgeState, former: StoredGroup): Promise<StoredGroup> {
  // Somebody may have joined in the last moment.
  if (!needsStandalone(bridge)) return former;
  const checkpoint = createOwnGroup(former.checkpoint, bridge);
  const journal = retireGroupMeshJournal(former.journal, former.checkpoint.state);
  // After a kill in between the next start does it again.
  await bridge.options.saveJournal(journal);
  await bridge.files.write(checkpoint);
  return { checkpoint, journal };
}

/**
 * Closes the group that runs and opens what `makeNext` has stored in its place; the same one again where that fails. Until then
 * nothing may be changed.
 */
export async function exchangeGroup(
  bridge: BridgeState,
  makeNext: (former: StoredGroup) => Promise<StoredGroup>,
): Promise<void> {
  const { checkpoint, mesh, node } = bridge.runtime;
  bridge.callbacks.onInvitationInvalidated();
  bridge.isRetiring = true;
  await closeRuntime(bridge.runtime);
  let next: StoredGroup = { checkpoint: { ...checkpoint, state: node.shared }, journal: mesh.privateState };
  try {
    next = await makeNext(next);
  } finally {
    if (!bridge.isClosing) {
      openGroup(bridge, next);
      // Before anybody may write again: the notes have other ids now.
      mirrorGroup(bridge);
      if (!bridge.isQuarantined) await startMesh(bridge.runtime);
    }
  }
}

/** Opens a stored group; from then on the room follows it. */
export function openGroup(bridge: BridgeState, stored: StoredGroup): void {
  const { environment, relayUrl } = bridge.options;
  bridge.isQuarantined = sandboxRelayPairingRequired(environment, relayUrl, stored.journal);
  bridge.runtime = openRuntime(bridge, stored, () => followGroup(bridge));
  bridge.shown = bridge.runtime.read();
  bridge.isRetiring = false;
}

function followGroup(bridge: BridgeState): void {
  const { callbacks, runtime } = bridge;
  try {
    if (runtime.isMeshStarted) runtime.mesh.reconcileNodeChange();
    if (bridge.busy === 0) mirrorGroup(bridge);
  } catch (error) {
    // The state is stored, and the others must get it whatever becomes of this room.
    callbacks.onError(error);
  }
  void settleStandalone(bridge);
}
