import { randomBytes } from "node:crypto";
import { deepEqual, isRecord, isSha256Hex } from "@vantorel/protocol";
import { createGroupControlReplica, isGroupSyncStateStandalone } from "@vantorel/protocol/group";
import { emptyGroupMeshJournal, type GroupMeshJournal } from "@vantorel/protocol/mesh";
import { addDocumentImport, type GroupSyncCheckpoint, isGroupSyncCheckpoint } from "../checkpoint.js";
import { forkDocument } from "../forkDocument.js";
import { createFreshId, localGroupId, valueHash } from "../identifiers.js";
import type { GroupSyncIdentity } from "../peers.js";
import { findLocalMember, isArchiveSuffix } from "./importBinding.js";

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

function check(isRight: boolean, message: string): asserts isRight {
  if (!isRight) throw new Error(message);
}

/** Throws with a text for the user when this desktop can't go on with the group's notes. */
export function createSandboxPairingCommit(
  source: GroupSyncCheckpoint,
  journal: GroupMeshJournal,
  local: GroupSyncIdentity,
  now: number,
): SandboxPairingCommit {
  const member = findLocalMember(source.state, local);
  check(
    member !== undefined,
    "This desktop encryption identity could not be verified. Existing data was kept.",
  );
  const { nameStamp: _nameStamp, groupJoinedAt: _groupJoinedAt, ...identity } = member;
  const groupId = localGroupId(local.deviceId);
  const { state: document, mapping } = forkDocument(source.state, groupId);
  const control = createGroupControlReplica({
    groupId,
    incarnationId: createFreshId(),
    members: [{ ...identity, enrollmentId: createFreshId(), pairedAt: now }],
  });
  // Not worked out from the source: stored anew, the same journal has other bytes, which an archive must not lack.
  const archiveSuffix = randomBytes(12).toString("hex");
  const { version, localDeviceId, roomCode } = source;
  const commit: SandboxPairingCommit = {
    version: 1,
    source,
    target: {
      version,
      localDeviceId,
      roomCode,
      state: { version: 1, control, document, merges: [], documentMappings: [] },
      sandboxDocumentImport: mapping,
      sandboxDocumentImportArchive: archiveSuffix,
      sandboxDocumentImportSourceHash: valueHash(source),
      documentImports: addDocumentImport(source, groupId),
    },
    archiveSuffix,
    sourceJournalHash: valueHash(journal),
    targetJournalHash: valueHash(emptyGroupMeshJournal()),
  };
  // What couldn't be read after a kill must not be written.
  validateSandboxPairingCommit(commit, local);
  return commit;
}

/** Throws unless the target is what this desktop alone makes of the source. */
export function validateSandboxPairingCommit(
  value: unknown,
  local: GroupSyncIdentity,
): asserts value is SandboxPairingCommit {
  const { deviceId, fingerprintBase64 } = local;
  const commit = isRecord(value) ? (value as Partial<SandboxPairingCommit>) : {};
  const { source, target, archiveSuffix } = commit;
  check(
    commit.version === 1 &&
      isArchiveSuffix(archiveSuffix) &&
      isSha256Hex(commit.sourceJournalHash) &&
      isSha256Hex(commit.targetJournalHash) &&
      isGroupSyncCheckpoint(source) &&
      isGroupSyncCheckpoint(target) &&
      [source, target].every(({ localDeviceId }) => localDeviceId === deviceId) &&
      source.roomCode === target.roomCode &&
      isGroupSyncStateStandalone(target.state, deviceId, fingerprintBase64),
    "The sandbox pairing checkpoint could not be verified. Existing data was kept.",
  );
  const { state, mapping } = forkDocument(source.state, target.state.control.groupId);
  const isBound =
    target.sandboxDocumentImport === undefined ||
    (deepEqual(target.sandboxDocumentImport, mapping) &&
      target.sandboxDocumentImportArchive === archiveSuffix &&
      target.sandboxDocumentImportSourceHash === valueHash(source));
  check(
    deepEqual(target.state.document, state) &&
      isBound &&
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
