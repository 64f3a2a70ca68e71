import { isGroupSyncStateStandalone } from "@vantorel/protocol/group";
import type { GroupMeshJournal } from "@vantorel/protocol/mesh";
import { sandboxRelayPairingRequired } from "@vantorel/protocol/v2";
import type { SandboxState } from "../../model/group.js";
import { type GroupSyncCheckpoint, isGroupSyncCheckpoint } from "../checkpoint.js";
import type { CheckpointFiles } from "../checkpointFiles.js";
import type { GroupBridgeOptions } from "../options.js";
import type { GroupSyncIdentity } from "../peers.js";
import { findLocalMember, verifySandboxDocumentImportArchive } from "./importBinding.js";
import {
  findCommitProgress,
  PAIRING_COMMIT_ENDING,
  type SandboxPairingCommit,
  validateSandboxPairingCommit,
} from "./pairingCommit.js";

/** What keeps the "sandbox" environment away from the groups of the real users, as the bridge asks for it. */
export interface SandboxPolicy {
  /** Completes what was interrupted; gives the checkpoint to go on with. Fails when the files contradict each other. */
  recover(checkpoint: unknown): Promise<unknown>;
  /** Fails when the checkpoint tells of an import that can't be proven. */
  verify(checkpoint: GroupSyncCheckpoint): Promise<void>;
  /** Whether the saved group may not be used here: its mesh never starts. */
  isQuarantined(journal: GroupMeshJournal): boolean;
}

type Options = Pick<
  GroupBridgeOptions,
  "environment" | "localFingerprintBase64" | "relayUrl" | "loadJournal" | "saveJournal"
>;

export function createSandboxPolicy(
  files: CheckpointFiles,
  options: Options,
  localDeviceId: string,
): SandboxPolicy {
  const { environment, localFingerprintBase64: fingerprintBase64, relayUrl } = options;
  const local = { deviceId: localDeviceId, fingerprintBase64 };
  const isSandbox = environment === "sandbox";
  return {
    async recover(checkpoint) {
      if (isSandbox) return recoverCommit(files, options, local, checkpoint);
      if ((await files.read(PAIRING_COMMIT_ENDING)) !== null)
        throw new Error("The saved sandbox pairing belongs to another environment.");
      return checkpoint;
    },
    // Also outside a sandbox: whoever has used one goes on with its notes, and can pair again.
    verify: (checkpoint) => verifySandboxDocumentImportArchive(files, checkpoint, local),
    isQuarantined: (journal) => sandboxRelayPairingRequired(environment, relayUrl, journal),
  };
}

/** The commit that was cut off; null when there is none. */
async function readCommit(
  files: CheckpointFiles,
  local: GroupSyncIdentity,
): Promise<SandboxPairingCommit | null> {
  const commit = await files.read(PAIRING_COMMIT_ENDING);
  if (commit === null) return null;
  validateSandboxPairingCommit(commit, local);
  await verifySandboxDocumentImportArchive(files, commit.target, local);
  return commit;
}

async function recoverCommit(
  files: CheckpointFiles,
  { loadJournal }: Options,
  local: GroupSyncIdentity,
  checkpoint: unknown,
): Promise<unknown> {
  const commit = await readCommit(files, local);
  if (!commit) return checkpoint;
  const isHalfway = findCommitProgress(commit, checkpoint, await loadJournal()) === "halfway";
  if (isHalfway) await files.write(commit.target);
  await files.remove(PAIRING_COMMIT_ENDING);
  return isHalfway ? commit.target : checkpoint;
}

/** What the files say of a desktop in a room, without changing them. */
export async function inspectSandboxState(
  files: CheckpointFiles,
  { localFingerprintBase64: fingerprintBase64, loadJournal }: Options,
  roomCode: string,
  deviceId: string,
): Promise<SandboxState> {
  const local = { deviceId, fingerprintBase64 };
  const checkpoint = await files.read();
  const isOwn =
    isGroupSyncCheckpoint(checkpoint) &&
    checkpoint.localDeviceId === deviceId &&
    checkpoint.roomCode === roomCode &&
    findLocalMember(checkpoint.state, local) !== undefined;
  if (!isOwn) return "none";

  const commit = await readCommit(files, local);
  if (commit && commit.source.roomCode !== roomCode)
    throw new Error("The saved sandbox pairing belongs to another connection.");
  const journal = await loadJournal();
  const progress = commit && findCommitProgress(commit, checkpoint, journal);
  if (progress === "halfway" || sandboxRelayPairingRequired("sandbox", journal)) return "pairingRequired";
  if (!isGroupSyncStateStandalone(checkpoint.state, deviceId, fingerprintBase64)) return "none";
  // Whoever asked for it didn't hear that it is done.
  return progress === "done" ? "pairingRequired" : "standalone";
}
