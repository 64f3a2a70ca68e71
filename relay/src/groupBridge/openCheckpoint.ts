import { randomBytes } from "node:crypto";
import {
  createGroupMeshDeliveries,
  emptyGroupMeshJournal,
  type GroupMeshJournal,
} from "@vantorel/protocol/mesh";
import type { GroupRoom, GroupSyncBridgeCallbacks } from "../model/group.js";
import { type GroupSyncCheckpoint, isGroupSyncCheckpoint } from "./checkpoint.js";
import type { CheckpointFiles } from "./checkpointFiles.js";
import { createRoomCheckpoint, leaveLostGroup } from "./migrateRoom.js";
import type { GroupBridgeOptions } from "./options.js";
import { findInterruptedRollover, isRetiredSource, retireGroup } from "./rollover.js";
import { readRoomContent } from "./roomContent.js";
import type { SandboxPolicy } from "./sandbox/sandboxPolicy.js";

export interface OpenedCheckpoint {
  readonly checkpoint: GroupSyncCheckpoint;
  readonly journal: GroupMeshJournal;
}

/** The room as it was before it had a group. Written once, so it tells that there has been one. */
const LEGACY_SOURCE_ENDING = ".legacy-source.json";

interface Opening {
  readonly files: CheckpointFiles;
  readonly options: GroupBridgeOptions;
  readonly room: GroupRoom;
  readonly localDeviceId: string;
  readonly sandbox: SandboxPolicy;
  readonly onBase: GroupSyncBridgeCallbacks["onBase"];
  readonly now: () => number;
}

/**
 * The stored group of a room, or a new one for a room that has none yet. Fails with a text for the user; what is
 * stored is then still there, and the next attempt begins anew.
 */
export async function openCheckpoint(opening: Opening): Promise<OpenedCheckpoint> {
  const { files, options, room, localDeviceId, sandbox } = opening;
  const { localFingerprintBase64: fingerprint, loadJournal } = options;
  await files.removeLeftovers();
  let stored = await sandbox.recover(await files.read());
  if (isGroupSyncCheckpoint(stored)) await sandbox.verify(stored);

  let source: GroupSyncCheckpoint | null = null;
  if (isRetiredSource(stored, room, localDeviceId, fingerprint)) {
    source = stored;
    await retireGroup(files, options, room, source);
    stored = null;
  } else if (stored === null) source = await findInterruptedRollover(files, room, localDeviceId, fingerprint);

  if (stored === null) return migrate(opening, source);
  if (
    !isGroupSyncCheckpoint(stored) ||
    stored.localDeviceId !== localDeviceId ||
    stored.roomCode !== room.code
  )
    throw new Error("The saved group belongs to a different desktop session. Existing data was kept.");
  const journal = (await loadJournal()) ?? emptyGroupMeshJournal();
  return { checkpoint: stored, journal };
}

async function migrate(
  { files, options, room: present, localDeviceId, onBase, now }: Opening,
  leftGroup: GroupSyncCheckpoint | null,
): Promise<OpenedCheckpoint> {
  const { localFingerprintBase64, relayUrl, loadJournal, loadPeerFingerprints, saveJournal } = options;
  const peers = await loadPeerFingerprints();
  const fingerprints = new Map(
    peers.map(({ deviceId, fingerprintBase64 }) => [deviceId, fingerprintBase64]),
  ).set(localDeviceId, localFingerprintBase64);
  const isLost = leftGroup === null && (await files.has(LEGACY_SOURCE_ENDING));
  const migration = { room: present, localDeviceId, fingerprints, source: leftGroup };
  const { room, source } = isLost ? leaveLostGroup(migration, now()) : migration;
  const checkpoint = createRoomCheckpoint({ ...migration, room, source });
  // People go on writing. And beside the notes of a former group, the room may have some of its own.
  onBase(source ? null : readRoomContent(room));

  const { code, group, document, autoDeletedNotes, deletedPinIds } = room;
  await files.writeOnce(
    { code, group, document, autoDeletedNotes, deletedPinIds: [...deletedPinIds] },
    LEGACY_SOURCE_ENDING,
  );
  const former = (await loadJournal()) ?? emptyGroupMeshJournal();
  if ([former.profiles, former.pendingMerges, former.enrollments].some((list) => list.length > 0))
    throw new Error("The secure group journal has no matching public checkpoint. Existing data was kept.");
  const deliveries = createGroupMeshDeliveries(checkpoint.state, { roomCode: code, relayUrl, randomBytes });
  const journal = { ...former, ...emptyGroupMeshJournal(), deliveries };
  // The checkpoint comes last: until it is there, all this is done anew.
  await saveJournal(journal);
  await files.write(checkpoint);
  return { checkpoint, journal };
}
