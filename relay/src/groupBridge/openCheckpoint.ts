import { randomBytes } from "node:crypto";
import { createGroupMeshDeliveries, emptyGroupMeshJournal } from "@vantorel/protocol/mesh";
import type { BridgeContext, StoredGroup } from "./bridgeState.js";
import { type GroupSyncCheckpoint, isGroupSyncCheckpoint } from "./checkpoint.js";
import { createGroupAfterLoss, createOwnGroup, createRoomGroup } from "./newGroup.js";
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

/** Makes a new group of the room, or of the one that this desktop has left. */
async function migrate(context: BridgeContext, left: GroupSyncCheckpoint | null): Promise<StoredGroup> {
  const { callbacks, files, local, options, room } = context;
  const { relayUrl, loadJournal, loadPeerFingerprints, saveJournal } = options;
  const { code, group, document, autoDeletedNotes, deletedPinIds } = room;
  const hadGroup = left !== null || (await files.read(LEGACY_SOURCE_ENDING)) !== null;
  const peers = await loadPeerFingerprints();
  const createFromRoom = () =>
    hadGroup ? createGroupAfterLoss(context, peers) : createRoomGroup(room, local, peers);
  const checkpoint = left
    ? { ...createOwnGroup(left, context, { groupId: group.groupId }), roomCode: code }
    : createFromRoom();
  // People go on writing. And beside the notes of a former group, the room may have some of its own.
  callbacks.onBase(hadGroup ? null : readRoomContent(room));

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
