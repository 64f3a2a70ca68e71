import { isGroupSyncStateStandalone } from "@vantorel/protocol/group";
import { sandboxRelayPairingRequired } from "@vantorel/protocol/v2";
import type { SandboxState } from "../../model/group.js";
import type { BridgeContext } from "../bridgeState.js";
import { isGroupSyncCheckpoint } from "../checkpoint.js";
import { findLocalMember } from "../newGroup.js";
import { verifyImport } from "./importBinding.js";
import {
  findCommitProgress,
  PAIRING_COMMIT_ENDING,
  type SandboxPairingCommit,
  validateSandboxPairingCommit,
} from "./pairingCommit.js";

type Context = Pick<BridgeContext, "files" | "local" | "options">;

/** The commit that was cut off; null when there is none. */
async function readCommit({ files, local }: Context): Promise<SandboxPairingCommit | null> {
  const commit = await files.read(PAIRING_COMMIT_ENDING);
  if (commit === null) return null;
  validateSandboxPairingCommit(commit, local);
  await verifyImport({ files, local }, commit.target);
  return commit;
}

/** Completes what was interrupted; gives the checkpoint to go on with. Fails when the files contradict each other. */
export async function recoverSandboxPairing(context: Context, stored: unknown): Promise<unknown> {
  const { files, options } = context;
  const commit = await readCommit(context);
  if (commit && options.environment !== "sandbox")
    throw new Error("The saved sandbox pairing belongs to another environment.");
  const isHalfway = commit && findCommitProgress(commit, stored, await options.loadJournal()) === "halfway";
  if (isHalfway) await files.write(commit.target);
  if (commit) await files.remove(PAIRING_COMMIT_ENDING);
  const checkpoint = isHalfway ? commit.target : stored;
  // Also outside a sandbox: whoever has used one goes on with its notes, and can pair again.
  if (isGroupSyncCheckpoint(checkpoint)) await verifyImport(context, checkpoint);
  return checkpoint;
}

/** What the files say of a desktop in a room, without changing them. */
export async function inspectSandboxState(context: Context, roomCode: string): Promise<SandboxState> {
  const { files, local, options } = context;
  const { deviceId, fingerprintBase64 } = local;
  const checkpoint = await files.read();
  const isOwn =
    isGroupSyncCheckpoint(checkpoint) &&
    checkpoint.localDeviceId === deviceId &&
    checkpoint.roomCode === roomCode &&
    findLocalMember(checkpoint.state, local) !== undefined;
  if (!isOwn) return "none";

  const commit = await readCommit(context);
  if (commit && commit.source.roomCode !== roomCode)
    throw new Error("The saved sandbox pairing belongs to another connection.");
  const journal = await options.loadJournal();
  const progress = commit && findCommitProgress(commit, checkpoint, journal);
  if (progress === "halfway" || sandboxRelayPairingRequired("sandbox", journal)) return "pairingRequired";
  if (!isGroupSyncStateStandalone(checkpoint.state, deviceId, fingerprintBase64)) return "none";
  // Whoever asked for it didn't hear that it is done.
  return progress === "done" ? "pairingRequired" : "standalone";
}
