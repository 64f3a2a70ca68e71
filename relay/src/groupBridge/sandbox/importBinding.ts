import { deepEqual } from "@vantorel/protocol";
import { importMapping } from "@vantorel/protocol/group";
import type { BridgeContext } from "../bridgeState.js";
import { type GroupSyncCheckpoint, isGroupSyncCheckpoint } from "../checkpoint.js";
import { localGroupId, valueHash } from "../identifiers.js";
import { findLocalMember } from "../newGroup.js";

const ARCHIVE_SUFFIX = /^[0-9a-f]{24}$/;

export const isArchiveSuffix = (value: unknown): value is string =>
  typeof value === "string" && ARCHIVE_SUFFIX.test(value);

/** Where the group lies that a sandbox has left. It is never removed. */
export const retiredSourceEnding = (suffix: string): string => `.sandbox-retired-${suffix}.json`;

/** The three members that tell how the notes' ids changed when a sandbox left a group. */
export const bindImport = (source: GroupSyncCheckpoint, targetGroupId: string, archiveSuffix: string) => ({
  sandboxDocumentImport: importMapping(source.state.document.groupId, targetGroupId),
  sandboxDocumentImportArchive: archiveSuffix,
  sandboxDocumentImportSourceHash: valueHash(source),
});

export function check(isRight: boolean, message: string): asserts isRight {
  if (!isRight) throw new Error(message);
}

/**
 * Fails unless the checkpoint's import, if it has one, is what became of the group that was put aside for it, and the present
 * group is the one of that time or has taken it in.
 */
export async function verifyImport(
  { files, local }: Pick<BridgeContext, "files" | "local">,
  checkpoint: GroupSyncCheckpoint,
): Promise<void> {
  const {
    sandboxDocumentImport,
    sandboxDocumentImportArchive: suffix,
    sandboxDocumentImportSourceHash,
  } = checkpoint;
  const told = {
    sandboxDocumentImport,
    sandboxDocumentImportArchive: suffix,
    sandboxDocumentImportSourceHash,
  };
  if (Object.values(told).every((member) => member === undefined)) return;
  const { control, documentMappings } = checkpoint.state;
  check(
    isArchiveSuffix(suffix) && findLocalMember(checkpoint.state, local) !== undefined,
    "The saved sandbox document mapping could not be verified.",
  );
  const groupId = localGroupId(local.deviceId);
  check(
    control.aliases.some((alias) => alias.groupId === groupId) ||
      documentMappings.some(({ sourceGroupId }) => sourceGroupId === groupId),
    "The saved sandbox document mapping belongs to another group.",
  );
  const source = await files.read(retiredSourceEnding(suffix)).catch(() => null);
  check(source !== null, "The saved sandbox document source could not be read. Existing data was kept.");
  check(
    isGroupSyncCheckpoint(source) && deepEqual(told, bindImport(source, groupId, suffix)),
    "The saved sandbox document source could not be verified.",
  );
}
