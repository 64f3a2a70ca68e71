import { deepEqual, isSha256Hex } from "@vantorel/protocol";
import { type GroupSyncState, isGroupDocumentImportMapping } from "@vantorel/protocol/group";
import { type GroupSyncCheckpoint, isGroupSyncCheckpoint } from "../checkpoint.js";
import type { CheckpointFiles } from "../checkpointFiles.js";
import { forkDocument } from "../forkDocument.js";
import { localGroupId, valueHash } from "../identifiers.js";
import type { GroupSyncIdentity } from "../peers.js";

const ARCHIVE_SUFFIX = /^[0-9a-f]{24}$/;

export const isArchiveSuffix = (value: unknown): value is string =>
  typeof value === "string" && ARCHIVE_SUFFIX.test(value);

/** Where the group lies that a sandbox has left. It is never removed. */
export const retiredSourceEnding = (suffix: string): string => `.sandbox-retired-${suffix}.json`;

export const findLocalMember = ({ control }: GroupSyncState, local: GroupSyncIdentity) =>
  control.members.find(
    ({ deviceId, fingerprintBase64 }) =>
      deviceId === local.deviceId && fingerprintBase64 === local.fingerprintBase64,
  );

function check(isRight: boolean, message: string): asserts isRight {
  if (!isRight) throw new Error(message);
}

/** Throws when a checkpoint tells of an import that isn't this desktop's, or not that of its present group. */
export function assertSandboxDocumentImportBinding(
  checkpoint: GroupSyncCheckpoint,
  local: GroupSyncIdentity,
): void {
  const {
    sandboxDocumentImport: mapping,
    sandboxDocumentImportArchive: suffix,
    sandboxDocumentImportSourceHash: sourceHash,
    localDeviceId,
    state,
  } = checkpoint;
  if ([mapping, suffix, sourceHash].every((member) => member === undefined)) return;
  const groupId = localGroupId(local.deviceId);
  check(
    isGroupDocumentImportMapping(mapping) &&
      mapping.targetGroupId === groupId &&
      isArchiveSuffix(suffix) &&
      isSha256Hex(sourceHash) &&
      localDeviceId === local.deviceId &&
      findLocalMember(state, local) !== undefined,
    "The saved sandbox document mapping could not be verified.",
  );
  const { control, document, documentMappings } = state;
  const isJoined =
    control.aliases.some((alias) => alias.groupId === groupId) ||
    documentMappings.some(
      ({ sourceGroupId, targetGroupId }) => sourceGroupId === groupId && targetGroupId === control.groupId,
    );
  check(
    document.groupId === control.groupId && (control.groupId === groupId || isJoined),
    "The saved sandbox document mapping belongs to another group.",
  );
}

/** Fails unless the checkpoint's import, if it has one, is what became of the group that was put aside for it. */
export async function verifySandboxDocumentImportArchive(
  files: CheckpointFiles,
  checkpoint: GroupSyncCheckpoint,
  local: GroupSyncIdentity,
): Promise<void> {
  assertSandboxDocumentImportBinding(checkpoint, local);
  const { sandboxDocumentImport, sandboxDocumentImportArchive, sandboxDocumentImportSourceHash } = checkpoint;
  if (!sandboxDocumentImport) return;
  const source = await files.read(retiredSourceEnding(sandboxDocumentImportArchive!)).catch(() => null);
  check(source !== null, "The saved sandbox document source could not be read. Existing data was kept.");
  check(
    isGroupSyncCheckpoint(source) &&
      source.localDeviceId === local.deviceId &&
      source.roomCode === checkpoint.roomCode &&
      valueHash(source) === sandboxDocumentImportSourceHash &&
      findLocalMember(source.state, local) !== undefined,
    "The saved sandbox document source could not be verified.",
  );
  check(
    deepEqual(forkDocument(source.state, localGroupId(local.deviceId)).mapping, sandboxDocumentImport),
    "The saved sandbox document mapping does not match its original source.",
  );
}
