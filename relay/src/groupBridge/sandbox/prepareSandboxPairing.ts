import { deepCopy, deepEqual } from "@vantorel/protocol";
import type { GroupDocumentImportMapping } from "@vantorel/protocol/group";
import { emptyGroupMeshJournal, type GroupMeshJournal } from "@vantorel/protocol/mesh";
import { assertSandboxRelayEndpointAllowed } from "@vantorel/protocol/v2";
import type { BridgeState } from "../bridgeState.js";
import { shareOwnContent } from "../changeGroup.js";
import { closeGroup, exchangeGroup, openGroup } from "../goAlone.js";
import { valueHash } from "../identifiers.js";
import { mirrorGroup } from "../mirrorGroup.js";
import type { GroupSyncIdentity } from "../peers.js";
import { startMesh } from "../runtime.js";
import { assertSandboxDocumentImportBinding, retiredSourceEnding } from "./importBinding.js";
import {
  createSandboxPairingCommit,
  findCommitProgress,
  PAIRING_COMMIT_ENDING,
  type SandboxPairingCommit,
} from "./pairingCommit.js";

const identify = ({ localDeviceId, options }: BridgeState): GroupSyncIdentity => ({
  deviceId: localDeviceId,
  fingerprintBase64: options.localFingerprintBase64,
});

/** How the notes' ids changed when this desktop left the real users' group; throws when that isn't its group any more. */
export function readSandboxDocumentImport(bridge: BridgeState): GroupDocumentImportMapping | undefined {
  const { checkpoint, node } = bridge.runtime;
  if (!checkpoint.sandboxDocumentImport) return undefined;
  assertSandboxDocumentImportBinding({ ...checkpoint, state: node.shared }, identify(bridge));
  return deepCopy(checkpoint.sandboxDocumentImport);
}

/**
 * Ends the quarantine: the desktop goes on with all its notes in a group of its own, and the old one is put aside.
 * Resolves at once when there is nothing to do; whoever asks while it runs waits for the same end.
 */
export async function prepareSandboxPairing(bridge: BridgeState): Promise<void> {
  if (bridge.standaloneTask !== undefined) return bridge.standaloneTask;
  if (!bridge.isQuarantined) return;
  await exchangeGroup(bridge, () => leaveGroup(bridge));
  await shareOwnContent(bridge);
}

async function leaveGroup(bridge: BridgeState): Promise<void> {
  const { callbacks, options, parts } = bridge;
  if (bridge.isClosing || bridge.busy > 0)
    throw new Error("Vantorel is saving local data. Try Connect again.");
  assertSandboxRelayEndpointAllowed(options.environment, options.relayUrl);

  bridge.busy++;
  try {
    const { checkpoint: source, journal } = await closeGroup(bridge);
    let commit: SandboxPairingCommit | undefined;
    try {
      commit = createSandboxPairingCommit(source, journal, identify(bridge), (parts.now ?? Date.now)());
      await storeCommit(bridge, commit, journal);
    } catch (error) {
      // Where that isn't possible, the next attempt or the next start goes on from what is stored.
      if (!commit || (await restoreSource(bridge, commit, journal))) openGroup(bridge, source, journal);
      throw error;
    }
    bridge.isQuarantined = false;
    openGroup(bridge, commit.target, emptyGroupMeshJournal());
    callbacks.onInvitationInvalidated();
  } finally {
    bridge.busy--;
    if (!bridge.isRetiring) mirrorGroup(bridge);
  }
  if (bridge.isClosing) return;
  // Should the mesh not start now, it is tried again like that of any other bridge.
  bridge.isStarted = true;
  await startMesh(bridge.runtime);
}

/** After a kill between any two of these steps, the next start finds the old group or the new one, never a mixture. */
async function storeCommit(
  bridge: BridgeState,
  commit: SandboxPairingCommit,
  journal: GroupMeshJournal,
): Promise<void> {
  const { files, options } = bridge;
  const { archiveSuffix, source, target } = commit;
  const checkOpen = () => {
    if (bridge.isClosing) throw new Error("Vantorel closed before sandbox pairing could finish.");
  };
  // What is put aside and compared later must be what lies there, also after an attempt that failed half-way.
  await files.write(source);
  await options.saveJournal(journal);
  await options.archiveJournal(archiveSuffix, { requireVerified: true });
  const archive = retiredSourceEnding(archiveSuffix);
  await files.writeOnce(source, archive);
  if (!deepEqual(await files.read(archive), source))
    throw new Error("The original sandbox document source could not be verified.");
  await files.write(commit, PAIRING_COMMIT_ENDING);
  checkOpen();
  await options.saveJournal(emptyGroupMeshJournal());
  checkOpen();
  await files.write(target);
  await files.remove(PAIRING_COMMIT_ENDING).catch(() => {}); // the next start sees that it is done
}

/**
 * Whether the old group is stored again, or still. The checkpoint comes first: beside the empty journal it is a commit
 * that can be completed.
 */
async function restoreSource(
  { files, options }: BridgeState,
  commit: SandboxPairingCommit,
  journal: GroupMeshJournal,
): Promise<boolean> {
  try {
    const { source, targetJournalHash } = commit;
    if (findCommitProgress(commit, await files.read(), journal) === "done") await files.write(source);
    if (valueHash(await options.loadJournal()) === targetJournalHash) await options.saveJournal(journal);
  } catch {
    return false;
  }
  await files.remove(PAIRING_COMMIT_ENDING).catch(() => {}); // the next start sees that nothing was changed
  return true;
}
