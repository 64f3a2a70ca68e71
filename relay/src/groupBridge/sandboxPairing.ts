import { randomBytes } from "node:crypto";
import { importMapping, isGroupSyncStateStandalone } from "@vantorel/protocol/group";
import { emptyGroupMeshJournal } from "@vantorel/protocol/mesh";
import { assertSandboxRelayEndpointAllowed, sandboxRelayPairingRequired } from "@vantorel/protocol/v2";
import type { SandboxState } from "../model/group.js";
import type { BridgeContext, StoredGroup } from "./bridgeState.js";
import { type GroupSyncCheckpoint, isGroupSyncCheckpoint } from "./checkpoint.js";
import { createFreshId, valueHash } from "./identifiers.js";
import { createOwnGroup, findLocalMember } from "./newGroup.js";

/**
 * Gives a sandbox a group of its own, with all notes. The real one stays beside it for good, with the secrets of its links. Throws
 * when this sandbox isn't allowed to reach others.
 */
export async function leaveRealGroup(
  context: BridgeContext,
  source: GroupSyncCheckpoint,
): Promise<StoredGroup> {
  const { local, options } = context;
  assertSandboxRelayEndpointAllowed(options.environment, options.relayUrl);
  // An earlier attempt may have ended before the journal. Its group tells the windows how the ids have changed.
  const hasOwnGroup =
    source.sandboxDocumentImport !== undefined &&
    isGroupSyncStateStandalone(source.state, local.deviceId, local.fingerprintBase64);
  const checkpoint = hasOwnGroup ? source : await putAside(context, source);
  // Until this is stored, the quarantine goes on.
  const journal = emptyGroupMeshJournal();
  await options.saveJournal(journal);
  return { checkpoint, journal };
}

/** Stores the desktop's own group in place of the real one. */
async function putAside(context: BridgeContext, source: GroupSyncCheckpoint): Promise<GroupSyncCheckpoint> {
  const { files, options } = context;
  const own = createOwnGroup(source, context, { incarnationId: createFreshId() });
  const suffix = randomBytes(12).toString("hex");
  await options.archiveJournal(suffix, { requireVerified: true });
  await files.writeOnce(source, `.sandbox-retired-${suffix}.json`);
  const checkpoint: GroupSyncCheckpoint = {
    ...own,
    sandboxDocumentImport: importMapping(source.state.document.groupId, own.state.document.groupId),
    sandboxDocumentImportArchive: suffix,
    sandboxDocumentImportSourceHash: valueHash(source),
  };
  await files.write(checkpoint);
  return checkpoint;
}

/** What the files say of a desktop in a room, without changing them. */
export async function inspectSandboxState(
  { files, local, options }: Pick<BridgeContext, "files" | "local" | "options">,
  roomCode: string,
): Promise<SandboxState> {
  const { deviceId, fingerprintBase64 } = local;
  const checkpoint = await files.read();
  const isOwn =
    isGroupSyncCheckpoint(checkpoint) &&
    checkpoint.localDeviceId === deviceId &&
    checkpoint.roomCode === roomCode &&
    findLocalMember(checkpoint.state, local) !== undefined;
  if (!isOwn) return "none";
  if (sandboxRelayPairingRequired("sandbox", await options.loadJournal())) return "pairingRequired";
  return isGroupSyncStateStandalone(checkpoint.state, deviceId, fingerprintBase64) ? "standalone" : "none";
}
