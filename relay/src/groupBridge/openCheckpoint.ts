import { randomBytes } from "node:crypto";
import { createGroupMeshDeliveries, emptyGroupMeshJournal } from "@vantorel/protocol/mesh";
import type { BridgeContext, StoredGroup } from "./bridgeState.js";
import { type GroupSyncCheckpoint, isGroupSyncCheckpoint } from "./checkpoint.js";
import { createGroupAfterLoss, createRoomGroup } from "./newGroup.js";
import { findInterruptedRollover, isRetiredSource, retireGroup } from "./rollover.js";
import { readRoomContent } from "./roomContent.js";
import { recoverSandboxPairing } from "./sandbox/recoverSandboxPairing.js";

/** The room as it was before it had a group. Written once, so it tells that there has been one. */
const LEGACY_SOURCE_ENDING = ".legacy-source.json";

/**
 * The stored group of a room, or a new one for a room that has none yet. Fails with a text for the user; what is
 * stored is then still there, and the next attempt begins anew.
 */
export async function openCheckpoint(context: BridgeContext): Promise<StoredGroup> {
  const { files, local, options, room } = context;
  await files.removeLeftovers();
  const stored = await recoverSandboxPairing(context, await files.read());
  if (stored === null) return migrate(context, await findInterruptedRollover(context));
  if (isRetiredSource(stored, context)) {
    await retireGroup(context, stored);
    return migrate(context, stored);
  }
  if (
    !isGroupSyncCheckpoint(stored) ||
    stored.localDeviceId !== local.deviceId ||
    stored.roomCode !== room.code
  )
    throw new Error("The saved group belongs to a different desktop session. Existing data was kept.");
  return { checkpoint: stored, journal: (await options.loadJournal()) ?? emptyGroupMeshJournal() };
}

async function migrate(
  { callbacks, files, local, now, options, room }: BridgeContext,
  source: GroupSyncCheckpoint | null,
): Promise<StoredGroup> {
  const { relayUrl, loadJournal, loadPeerFingerprints, saveJournal } = options;
  const known = [...(await loadPeerFingerprints()), local];
  const fingerprints = new Map(known.map(({ deviceId, fingerprintBase64 }) => [deviceId, fingerprintBase64]));
  const isLost = source === null && (await files.read(LEGACY_SOURCE_ENDING)) !== null;
  const migration = { room, localDeviceId: local.deviceId, fingerprints, source };
  const checkpoint = isLost ? createGroupAfterLoss(migration, now()) : createRoomGroup(migration);
  // People go on writing. And beside the notes of a former group, the room may have some of its own.
  callbacks.onBase(source || isLost ? null : readRoomContent(room));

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
