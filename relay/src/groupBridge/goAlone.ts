import {
  activeGroupControlMembers,
  type GroupControlReplica,
  type GroupSyncState,
  isGroupSyncStateStandalone,
  MAX_ADMISSION_AHEAD_MS,
  resetGroupSyncStateForStandalone,
} from "@vantorel/protocol/group";
import { retireGroupMeshJournal } from "@vantorel/protocol/mesh";
import type { BridgeState, GroupRuntime } from "./bridgeState.js";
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
export function settleStandalone(bridge: BridgeState): Promise<void> {
  if (bridge.standaloneTask !== undefined) return bridge.standaloneTask;
  if (!mustSettle(bridge)) return Promise.resolve();
  const task = settle(bridge).finally(() => {
    bridge.standaloneTask = undefined;
  });
  bridge.standaloneTask = task;
  return task;
}

async function settle(bridge: BridgeState): Promise<void> {
  const { callbacks, files, localDeviceId, options, peers, roomCode } = bridge;
  const { node, mesh } = bridge.runtime;
  await node.drain();
  if (!mustSettle(bridge)) return;
  if (!bridge.isRetiring && !needsStandalone(bridge)) return startMesh(bridge.runtime);

  bridge.isRetiring = true;
  callbacks.onInvitationInvalidated();
  await mesh.close();
  await node.drain();
  node.close();
  const { shared: source } = node;
  let checkpoint: GroupSyncCheckpoint = {
    version: 1,
    localDeviceId,
    roomCode,
    state: source,
    writer: bridge.runtime.checkpoint.writer,
    documentImports: bridge.runtime.checkpoint.documentImports,
  };
  let journal = mesh.privateState;
  // Somebody may have joined in the last moment.
  if (needsStandalone(bridge)) {
    const state = createStandaloneState(bridge, source);
    journal = retireGroupMeshJournal(journal, source);
    checkpoint = {
      ...checkpoint,
      state,
      documentImports: addDocumentImport(checkpoint, state.document.groupId),
    };
    // After a kill in between the next start does it again.
    await options.saveJournal(journal);
    await files.write(checkpoint);
  }
  if (bridge.isClosing) return;
  peers.clear();
  replaceRuntime(bridge, checkpoint, journal);
  bridge.isRetiring = false;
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

/** Closes who was there, and opens the stored group in place of the former one, whose node and mesh are closed. */
function replaceRuntime(
  bridge: BridgeState,
  checkpoint: GroupSyncCheckpoint,
  journal: GroupRuntime["mesh"]["privateState"],
): void {
  bridge.runtime.presence.close();
  openGroup(bridge, checkpoint, journal);
}

/** Opens a stored group; from then on the room follows it. */
export function openGroup(
  bridge: BridgeState,
  checkpoint: GroupSyncCheckpoint,
  journal: GroupRuntime["mesh"]["privateState"],
): void {
  bridge.runtime = openRuntime(bridge, checkpoint, journal, { onState: () => followGroup(bridge) });
  bridge.shown = bridge.runtime.read();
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
