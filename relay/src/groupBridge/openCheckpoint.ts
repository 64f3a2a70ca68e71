import { randomBytes } from "node:crypto";
import { groupControlMemberRef } from "@vantorel/protocol/group";
import {
  createGroupMeshDeliveries,
  emptyGroupMeshJournal,
  type GroupMeshJournal,
  retireGroupMeshJournal,
} from "@vantorel/protocol/mesh";
import { sandboxRelayPairingRequired } from "@vantorel/protocol/v2";
import type { BridgeContext, StoredGroup } from "./bridgeState.js";
import { type GroupSyncCheckpoint, isGroupSyncCheckpoint } from "./checkpoint.js";
import { valueHash } from "./identifiers.js";
import {
  createGroupAfterLoss,
  createOwnGroup,
  createRoomGroup,
  findLocalMember,
  isLeftAlone,
} from "./newGroup.js";
import { readRoomContent } from "./roomContent.js";
import { leaveRealGroup } from "./sandboxPairing.js";

/** The room as it was before it had a group. Written once, so it tells that there has been one. */
const LEGACY_SOURCE_ENDING = ".legacy-source.json";

/**
 * The stored group of a room, or a new one for a room that has none yet. Fails with a text for the user; what is
 * stored is then still there, and the next attempt begins anew.
 */
export async function openCheckpoint(context: BridgeContext): Promise<StoredGroup> {
  const { files, local, options, room } = context;
  await files.removeLeftovers();
  const stored = (await files.read()) ?? (await readMovedAway(context));
  const journal = (await options.loadJournal()) ?? emptyGroupMeshJournal();
  if (stored === null) return createGroup(context, journal, null);
  if (isLeftGroup(stored, context))
    return createGroup(context, await retire(context, stored, journal), stored);
  if (
    !isGroupSyncCheckpoint(stored) ||
    stored.localDeviceId !== local.deviceId ||
    stored.roomCode !== room.code
  )
    throw new Error("The saved group belongs to a different desktop session. Existing data was kept.");
  const group = { checkpoint: stored, journal };
  if (sandboxRelayPairingRequired(options.environment, options.relayUrl, journal))
    return options.leavesRealGroup ? leaveRealGroup(context, stored) : group;
  return isLeftAlone(stored.state, context) ? goAlone(context, group) : group;
}

/** Gives a desktop that was left alone a group of its own, with all its notes. After a kill in between the next opening does it again. */
async function goAlone(context: BridgeContext, former: StoredGroup): Promise<StoredGroup> {
  const checkpoint = createOwnGroup(former.checkpoint, context);
  const journal = retireGroupMeshJournal(former.journal, former.checkpoint.state);
  await context.options.saveJournal(journal);
  await context.files.write(checkpoint);
  return { checkpoint, journal };
}

/** Whether that group has removed this desktop, which stands alone in another room now. */
const isLeftGroup = (
  checkpoint: unknown,
  { local, room }: Pick<BridgeContext, "local" | "room">,
): checkpoint is GroupSyncCheckpoint =>
  isGroupSyncCheckpoint(checkpoint) &&
  checkpoint.localDeviceId === local.deviceId &&
  checkpoint.roomCode !== room.code &&
  findLocalMember(checkpoint.state, local) !== undefined &&
  groupControlMemberRef(checkpoint.state.control, local.deviceId) === null &&
  room.group.members.length === 1 &&
  room.group.members[0]!.deviceId === local.deviceId;

/** Keeps a copy of that group. Of its journal only that goes on which the others still have to be told. */
async function retire(
  { files, options }: BridgeContext,
  left: GroupSyncCheckpoint,
  journal: GroupMeshJournal,
): Promise<GroupMeshJournal> {
  const suffix = valueHash(left).slice(0, 24);
  await options.archiveJournal(suffix);
  await files.writeOnce(left, `.removed-${suffix}.json`);
  return retireGroupMeshJournal(journal, left.state);
}

/** Earlier versions moved the checkpoint of such a group away first. One that was killed then has left it here. */
async function readMovedAway(context: BridgeContext): Promise<unknown> {
  const { source, targetGroupId } = Object(await context.files.read(".rollover-source.json"));
  return targetGroupId === context.room.group.groupId && isLeftGroup(source, context) ? source : null;
}

/** Makes a new group of the room, or of the one that this desktop has left. */
async function createGroup(
  context: BridgeContext,
  former: GroupMeshJournal,
  left: GroupSyncCheckpoint | null,
): Promise<StoredGroup> {
  const { callbacks, files, local, options, room } = context;
  const { relayUrl, loadPeerFingerprints, saveJournal } = options;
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
  if ([former.profiles, former.pendingMerges, former.enrollments].some((list) => list.length > 0))
    throw new Error("The secure group journal has no matching public checkpoint. Existing data was kept.");
  const deliveries = createGroupMeshDeliveries(checkpoint.state, { roomCode: code, relayUrl, randomBytes });
  const journal = { ...former, ...emptyGroupMeshJournal(), deliveries };
  // The checkpoint comes last: until it is there, all this is done anew.
  await saveJournal(journal);
  await files.write(checkpoint);
  return { checkpoint, journal };
}
