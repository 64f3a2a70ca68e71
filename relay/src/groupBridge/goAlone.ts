import {
  activeGroupControlMembers,
  type GroupControlReplica,
  type GroupSyncState,
  isGroupSyncStateStandalone,
  MAX_ADMISSION_AHEAD_MS,
  resetGroupSyncStateForStandalone,
} from "@vantorel/protocol/group";
import { type GroupMeshJournal, retireGroupMeshJournal } from "@vantorel/protocol/mesh";
import type { BridgeState } from "./bridgeState.js";
import { addDocumentImport, type GroupSyncCheckpoint } from "./checkpoint.js";
import { createFreshId, localGroupId, stableEnrollment } from "./identifiers.js";
import { mirrorGroup } from "./mirrorGroup.js";
import { openRuntime, startMesh } from "./runtime.js";
import { toError } from "./toError.js";

/** Asked at every message; members change rarely. */
const answers = new WeakMap<GroupControlReplica, boolean>();

/**
 * Whether all others have left the group, and this desktop doesn't have one of its own yet; or it made that while its clock
 * was ahead.
 */
function needsStandalone({ localDeviceId, options, parts, runtime }: BridgeState): boolean {
  const { shared } = runtime.node;
  const { localFingerprintBase64 } = options;
  let answer = answers.get(shared.control);
  if (answer === undefined) {
    const [only, ...others] = activeGroupControlMembers(shared.control);
    answer =
      others.length === 0 &&
      only?.deviceId === localDeviceId &&
      only.fingerprintBase64 === localFingerprintBase64 &&
      !isGroupSyncStateStandalone(shared, localDeviceId, localFingerprintBase64);
    answers.set(shared.control, answer);
  }
  const [only, ...others] = shared.control.members;
  // Nobody would take it in until then.
  const wasClockAhead = only!.pairedAt > (parts.now ?? Date.now)() + MAX_ADMISSION_AHEAD_MS;
  return answer || (others.length === 0 && wasClockAhead);
}

const mustSettle = (bridge: BridgeState): boolean =>
  bridge.isStarted &&
  !bridge.isQuarantined &&
  !bridge.isClosing &&
  bridge.busy === 0 &&
  // An attempt that failed half-way is made again, and so is the start of a mesh.
  (bridge.isRetiring || !bridge.runtime.isMeshStarted || needsStandalone(bridge));

/**
 * Gives a desktop that was left alone a group of its own, with all its notes. Resolves at once when there is nothing to
 * do; whoever asks while it runs waits for the same end.
 */
export async function settleStandalone(bridge: BridgeState): Promise<void> {
  if (bridge.standaloneTask || mustSettle(bridge)) await exchangeGroup(bridge, () => settle(bridge));
}

/** Runs what gives this desktop another group. Whoever wants one while it runs waits for the same end. */
export function exchangeGroup(bridge: BridgeState, exchange: () => Promise<void>): Promise<void> {
  bridge.standaloneTask ??= exchange().finally(() => {
    bridge.standaloneTask = undefined;
  });
  return bridge.standaloneTask;
}

async function settle(bridge: BridgeState): Promise<void> {
  const { callbacks, files, options } = bridge;
  await bridge.runtime.node.drain();
  if (!mustSettle(bridge)) return;
  if (!bridge.isRetiring && !needsStandalone(bridge)) return startMesh(bridge.runtime);

  callbacks.onInvitationInvalidated();
  let { checkpoint, journal } = await closeGroup(bridge);
  // Somebody may have joined in the last moment.
  if (needsStandalone(bridge)) {
    const { version, localDeviceId, roomCode, writer, state: source } = checkpoint;
    const state = createStandaloneState(bridge, source);
    const documentImports = addDocumentImport(checkpoint, state.document.groupId);
    journal = retireGroupMeshJournal(journal, source);
    checkpoint = { version, localDeviceId, roomCode, state, writer, documentImports };
    // After a kill in between the next start does it again.
    await options.saveJournal(journal);
    await files.write(checkpoint);
  }
  if (bridge.isClosing) return;
  openGroup(bridge, checkpoint, journal);
  // Before anybody may write again: the notes have other ids now.
  mirrorGroup(bridge);
  await startMesh(bridge.runtime);
}

function createStandaloneState(
  { localDeviceId, options, parts }: BridgeState,
  source: GroupSyncState,
): GroupSyncState {
  const groupId = localGroupId(localDeviceId);
  const { aliases } = source.control;
  const [member] = activeGroupControlMembers(source.control);
  const { nameStamp: _nameStamp, groupJoinedAt: _groupJoinedAt, ...identity } = member!;
  return resetGroupSyncStateForStandalone(source, {
    groupId,
    // A desktop that comes back to its own group is recognised by it.
    incarnationId:
      aliases.find((alias) => alias.groupId === groupId)?.incarnationId ??
      stableEnrollment(groupId, localDeviceId, options.localFingerprintBase64, 0),
    member: { ...identity, enrollmentId: createFreshId(), pairedAt: (parts.now ?? Date.now)() },
  });
}

/** Closes the group that runs, and tells all that is stored of it. Until one is open again, nothing may be changed. */
export async function closeGroup(
  bridge: BridgeState,
): Promise<{ checkpoint: GroupSyncCheckpoint; journal: GroupMeshJournal }> {
  const { checkpoint, mesh, node, presence } = bridge.runtime;
  bridge.isRetiring = true;
  await node.drain();
  await mesh.close();
  await node.drain();
  node.close();
  presence.close();
  return { checkpoint: { ...checkpoint, state: node.shared }, journal: mesh.privateState };
}

/** Opens a stored group; from then on the room follows it. */
export function openGroup(
  bridge: BridgeState,
  checkpoint: GroupSyncCheckpoint,
  journal: GroupMeshJournal,
): void {
  bridge.peers.clear();
  bridge.runtime = openRuntime(bridge, checkpoint, journal, () => followGroup(bridge));
  bridge.shown = bridge.runtime.read();
  bridge.isRetiring = false;
}

function followGroup(bridge: BridgeState): void {
  const { callbacks, runtime } = bridge;
  const report = (error: unknown) => callbacks.onError(toError(error));
  try {
    if (!bridge.isQuarantined) runtime.mesh.reconcileNodeChange();
    if (bridge.busy > 0) bridge.needsMirror = true;
    else mirrorGroup(bridge);
  } catch (error) {
    // The state is stored, and the others must get it whatever becomes of this room.
    report(error);
  }
  settleStandalone(bridge).catch(report);
}
