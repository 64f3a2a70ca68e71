import { randomBytes } from "node:crypto";
import { deepEqual, isRecord } from "@vantorel/protocol";
import { isGroupSyncStateStandalone } from "@vantorel/protocol/group";
import { emptyGroupMeshJournal, type GroupMeshJournal } from "@vantorel/protocol/mesh";
import type { BridgeContext, StoredGroup } from "../bridgeState.js";
import { type GroupSyncCheckpoint, isGroupSyncCheckpoint } from "../checkpoint.js";
import { createFreshId, valueHash } from "../identifiers.js";
import { createOwnGroup, forkDocument } from "../newGroup.js";
import type { GroupSyncIdentity } from "../peers.js";
import { bindImport, check, isArchiveSuffix } from "./importBinding.js";

/** While a sandbox leaves its old group, this lies beside the checkpoint. */
export const PAIRING_COMMIT_ENDING = ".sandbox-pairing.json";

/** The group that a sandbox leaves, and the one of its own in which it goes on. */
export interface SandboxPairingCommit {
  readonly version: 1;
  readonly source: GroupSyncCheckpoint;
  readonly target: GroupSyncCheckpoint;
  /** Names what was put aside for good: the source, and the journal with its secrets. */
  readonly archiveSuffix: string;
  readonly sourceJournalHash: string;
  readonly targetJournalHash: string;
}

/** Throws with a text for the user when this desktop can't go on with the group's notes. */
export function createSandboxPairingCommit(
  { checkpoint: source, journal }: StoredGroup,
  context: BridgeContext,
): SandboxPairingCommit {
  // Not worked out from the source: stored anew, the same journal has other bytes, which an archive must not lack.
  const archiveSuffix = randomBytes(12).toString("hex");
  const target = createOwnGroup(source, context, { incarnationId: createFreshId() });
  const commit: SandboxPairingCommit = {
    version: 1,
    source,
    target: { ...target, ...bindImport(source, target.state.control.groupId, archiveSuffix) },
    archiveSuffix,
    sourceJournalHash: valueHash(journal),
    targetJournalHash: valueHash(emptyGroupMeshJournal()),
  };
  // What couldn't be read after a kill must not be written.
  validateSandboxPairingCommit(commit, context.local);
  return commit;
}

/** Throws unless the target is what this desktop alone makes of the source. */
export function validateSandboxPairingCommit(
  value: unknown,
  { deviceId, fingerprintBase64 }: GroupSyncIdentity,
): asserts value is SandboxPairingCommit {
  const commit = isRecord(value) ? (value as Partial<SandboxPairingCommit>) : {};
  const { source, target, archiveSuffix } = commit;
  check(
    commit.version === 1 &&
      isArchiveSuffix(archiveSuffix) &&
      isGroupSyncCheckpoint(source) &&
      isGroupSyncCheckpoint(target) &&
      [source, target].every(({ localDeviceId }) => localDeviceId === deviceId) &&
      source.roomCode === target.roomCode &&
      isGroupSyncStateStandalone(target.state, deviceId, fingerprintBase64),
    "The sandbox pairing checkpoint could not be verified. Existing data was kept.",
  );
  const { groupId } = target.state.control;
  check(
    deepEqual(target.state.document, forkDocument(source.state, groupId)) &&
      deepEqual({ ...target, ...bindImport(source, groupId, archiveSuffix) }, target) &&
      commit.targetJournalHash === valueHash(emptyGroupMeshJournal()),
    "The sandbox pairing content could not be verified. Existing data was kept.",
  );
}

/** How far a commit came that was cut off: nothing has changed, the journal is empty already, or all is done. */
export type CommitProgress = "untouched" | "halfway" | "done";

/**
 * Judges by the files. The record may be older than they are, since its own removal can be lost; so a group that has
 * changed before or after the commit is no contradiction.
 */
export function findCommitProgress(
  { archiveSuffix, source, targetJournalHash }: SandboxPairingCommit,
  checkpoint: unknown,
  journal: GroupMeshJournal | null,
): CommitProgress {
  if (isRecord(checkpoint) && checkpoint.sandboxDocumentImportArchive === archiveSuffix) return "done";
  if (journal && valueHash(journal) !== targetJournalHash) return "untouched";
  check(
    // The name under which it writes changes with each end that wasn't in order.
    journal !== null && isRecord(checkpoint) && deepEqual({ ...checkpoint, writer: source.writer }, source),
    "Sandbox pairing storage changed during recovery. Existing data was kept.",
  );
  return "halfway";
}
