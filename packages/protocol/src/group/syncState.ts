import { MAX_SECURE_APPLICATION_MESSAGE_BYTES } from "../v2/records/frame.js";
import { compareStableIdentifiers } from "../values/identifiers.js";
import { sha256HexOfText } from "../values/incrementalSha256.js";
import { isRecord } from "../values/primitives.js";
import { rememberEach } from "../values/rememberEach.js";
import { createPairedGroupControlMerge } from "./control/pairing.js";
import {
  chooseReceipt,
  isClockJump,
  isGroupControlMergeReceipt,
  mergeGroupControlReplicaWithReceipts,
} from "./control/receipts.js";
import {
  activeMembers,
  createGroupControlReplica,
  isGroupControlReplica,
  sameRef,
} from "./control/replica.js";
import { partBytes, sameJson } from "./delta/json.js";
import { repairGroupDocumentReplicaOrigins, repairLegacyOrigins } from "./document/aliases.js";
import { forkGroupDocumentReplica, importValidStates } from "./document/import.js";
import { isWrittenOn } from "./document/isWrittenOn.js";
import { assertJoined } from "./document/join.js";
import { makeRoom } from "./document/makeRoom.js";
import {
  composeGroupDocumentImportMappings,
  isGroupDocumentImportMapping,
  mergeGroupDocumentImportMappings,
} from "./document/mappings.js";
import { entryOf, hasSameKeys, keepKnown } from "./document/registers.js";
import { markRemoval } from "./document/removalMarks.js";
import {
  isGroupDocumentReplicaState,
  MAX_GROUP_DOCUMENT_REPLICA_BYTES,
  stateBytes,
} from "./document/validate.js";
import type {
  GroupControlMember,
  GroupControlMergeReceipt,
  GroupControlPairing,
  GroupControlReplica,
  GroupDocumentImportMapping,
  GroupDocumentReplicaState,
  GroupSyncCarrier,
  GroupSyncState,
} from "./records.js";

const MAX_MERGES = 64;
/** Each has both groups with all members that they ever had, and whoever connects gets them all. */
const MAX_MERGES_BYTES = 4 * 1024 * 1024;
const MAX_MAPPINGS = 64;
/** A message between members carries a state and little else, so that whatever is committed can be sent. */
export const MAX_GROUP_SYNC_STATE_BYTES = MAX_SECURE_APPLICATION_MESSAGE_BYTES - 64 * 1024;

export const isGroupSyncState = (value: unknown): value is GroupSyncState =>
  isRecord(value) &&
  value.version === 1 &&
  isGroupControlReplica(value.control) &&
  isRecord(value.document) &&
  value.document.groupId === value.control.groupId &&
  Array.isArray(value.merges) &&
  value.merges.length <= MAX_MERGES &&
  value.merges.every(isGroupControlMergeReceipt) &&
  Array.isArray(value.documentMappings) &&
  value.documentMappings.length <= MAX_MAPPINGS &&
  value.documentMappings.every(isGroupDocumentImportMapping) &&
  isGroupDocumentReplicaState(value.document);

function requireState(state: GroupSyncState): void {
  if (!isGroupSyncState(state)) throw new Error("Unsupported group version.");
}

/** Whether a state made of valid parts can be stored and sent as a whole. */
function isWithinLimits({ control, document, merges, documentMappings }: GroupSyncState): boolean {
  const room =
    MAX_GROUP_SYNC_STATE_BYTES - partBytes(control) - partBytes(merges) - partBytes(documentMappings);
  return (
    merges.length <= MAX_MERGES &&
    documentMappings.length <= MAX_MAPPINGS &&
    // To measure the document takes long, and it has a bound of its own.
    (room >= MAX_GROUP_DOCUMENT_REPLICA_BYTES || stateBytes(document) <= room)
  );
}

/** Two valid documents as that of one group. Throws when they are too much together, also after `settle`. */
function joinDocuments(
  { control: { groupId, aliases } }: Pick<GroupSyncState, "control">,
  documents: readonly GroupDocumentReplicaState[],
  settle = (state: GroupDocumentReplicaState) => state,
): ReturnType<typeof importValidStates> {
  const scopes = aliases.map((alias) => alias.groupId);
  const repaired = documents.map((document) => repairLegacyOrigins(document, scopes));
  const joined = importValidStates(groupId, repaired);
  const state = settle(joined.state);
  assertJoined(state);
  return { ...joined, state };
}

/** The state with its import mappings as every member writes them; itself when they are. */
export function normalizeGroupSyncStateMappings(state: GroupSyncState): GroupSyncState {
  requireState(state);
  const documentMappings = mergeGroupDocumentImportMappings(state.documentMappings);
  const isNormal = JSON.stringify(documentMappings) === JSON.stringify(state.documentMappings);
  return isNormal ? state : { ...state, documentMappings };
}

/** Whether this device has been alone in its group from the beginning. */
export function isGroupSyncStateStandalone(
  state: GroupSyncState,
  deviceId?: string,
  fingerprintBase64?: string,
): boolean {
  if (!isGroupSyncState(state)) return false;
  const { members, aliases, removals, committedMergeIds } = state.control;
  const [member] = members;
  return (
    members.length === 1 &&
    (!deviceId || member!.deviceId === deviceId) &&
    (!fingerprintBase64 || member!.fingerprintBase64 === fingerprintBase64) &&
    aliases.length === 1 &&
    [removals, committedMergeIds, state.merges, state.documentMappings].every((list) => list.length === 0)
  );
}

/** A new group for who goes on without the others: its document is that of the former one, under the ids that notes have here. */
export function resetGroupSyncStateForStandalone(
  { control, document }: GroupSyncState,
  group: Parameters<typeof createGroupControlReplica>[0],
): GroupSyncState {
  const scopes = control.aliases.map(({ groupId }) => groupId);
  const repaired = repairGroupDocumentReplicaOrigins(document, scopes);
  const forked = forkGroupDocumentReplica(repaired, group.groupId).state;
  const active = activeMembers(control);
  const removed = group.members.find(
    ({ deviceId }) => !active.some((member) => member.deviceId === deviceId),
  );
  return {
    version: 1,
    control: createGroupControlReplica(group),
    document: removed ? markRemoval(forked, removed.enrollmentId) : forked,
    merges: [],
    documentMappings: [],
  };
}

/** The active member that is this device. Throws when it has been removed, or never was one. */
export function groupSyncMember(
  state: GroupSyncState,
  deviceId: string,
  fingerprintBase64?: string,
): GroupControlMember {
  const member = activeMembers(state.control).find(
    (candidate) =>
      candidate.deviceId === deviceId &&
      (!fingerprintBase64 || candidate.fingerprintBase64 === fingerprintBase64),
  );
  if (member) return member;
  throw new Error("This device is no longer a member of the group.");
}

/** As whom a member writes in the document. After another admission it is somebody else. */
export const groupSyncDocumentActor = rememberEach(
  ({ deviceId, enrollmentId }: Readonly<Pick<GroupControlMember, "deviceId" | "enrollmentId">>) =>
    `group-actor:${sha256HexOfText(JSON.stringify([deviceId, enrollmentId]))}`,
);

/** Each receipt once, by id: the same on every member, whatever language it speaks. */
function joinReceipts(
  left: readonly GroupControlMergeReceipt[],
  right: readonly GroupControlMergeReceipt[],
): GroupControlMergeReceipt[] {
  const receipts = new Map(left.map((receipt) => [receipt.receiptId, receipt]));
  for (const receipt of right) {
    const known = receipts.get(receipt.receiptId);
    receipts.set(receipt.receiptId, known ? chooseReceipt(known, receipt) : receipt);
  }
  return [...receipts.values()].sort((a, b) => compareStableIdentifiers(a.receiptId, b.receiptId));
}

/**
 * The receipts that still fit, by the group's clock the newest first: that of a device may be anywhere, and the newest is the
 * one by which it joins. Whoever was away from one of the others has to pair again.
 */
function keepNewestReceipts(receipts: GroupControlMergeReceipt[]): GroupControlMergeReceipt[] {
  let bytes = 0;
  const newest = receipts
    .toSorted((a, b) => b.result.clock - a.result.clock)
    .slice(0, MAX_MERGES)
    .filter((receipt, index) => {
      bytes += partBytes(receipt);
      return index === 0 || bytes <= MAX_MERGES_BYTES;
    });
  return newest.length === receipts.length
    ? receipts
    : receipts.filter((receipt) => newest.includes(receipt));
}

/**
 * The mappings of both sides, each led on to where the import took its group. When there are too many, those go whose
 * groups the control record has given up.
 */
function extendMappings(
  { aliases }: GroupControlReplica,
  imports: readonly GroupDocumentImportMapping[],
  earlier: readonly GroupDocumentImportMapping[],
): GroupDocumentImportMapping[] {
  const extended = earlier.map((mapping) => {
    const next = imports.find(({ sourceGroupId }) => sourceGroupId === mapping.targetGroupId);
    return next ? composeGroupDocumentImportMappings(mapping, next) : mapping;
  });
  const mappings = mergeGroupDocumentImportMappings([...imports, ...extended]);
  if (mappings.length <= MAX_MAPPINGS) return mappings;
  const known = new Set(aliases.map(({ groupId }) => groupId));
  return mappings.filter(({ sourceGroupId }) => known.has(sourceGroupId));
}

/**
 * Whether a state claims more writes than there can have been. Its clocks would become everybody's, and at their end
 * nobody could write any more.
 */
function hasClockJump(from: GroupSyncState, to: GroupSyncState): boolean {
  return (
    isClockJump(from.control.clock, to.control.clock) ||
    isClockJump(from.document.documentVersion, to.document.documentVersion) ||
    Object.entries(to.document.clock).some(([actor, counter]) =>
      isClockJump(entryOf(from.document.clock, actor) ?? 0, counter),
    )
  );
}

/** The one group that two paired devices propose, the same from both sides. Nothing is changed yet. */
export function prepareGroupSyncMerge(
  local: GroupSyncState,
  remote: GroupSyncState,
  pairing: GroupControlPairing,
  now?: number,
): GroupSyncState {
  requireState(local);
  requireState(remote);
  const tooMuch = () => new Error("These groups exceed the sync limit. Both groups were kept.");
  if (hasClockJump(local, remote) || hasClockJump(remote, local)) throw tooMuch();
  const { localMember, remoteMember } = pairing;
  const isMember = (state: GroupSyncState, ref: typeof localMember) =>
    activeMembers(state.control).some((member) => sameRef(member, ref));
  if (
    local.control.groupId === remote.control.groupId &&
    JSON.stringify(local.control.aliases) === JSON.stringify(remote.control.aliases) &&
    isMember(local, remoteMember) &&
    isMember(remote, localMember)
  )
    return mergeGroupSyncStates(local, remote, remoteMember);

  const { replica, receipt } = createPairedGroupControlMerge(local.control, remote.control, pairing, 1, now);
  const { state: document, mappings } = joinDocuments({ control: replica }, [
    local.document,
    remote.document,
  ]);
  const proposal: GroupSyncState = {
    version: 1,
    control: replica,
    document,
    merges: keepNewestReceipts(joinReceipts(joinReceipts(local.merges, remote.merges), [receipt])),
    documentMappings: extendMappings(replica, mappings, [
      ...local.documentMappings,
      ...remote.documentMappings,
    ]),
  };
  if (!isWithinLimits(proposal)) throw tooMuch();
  return proposal;
}

/** All that a group shares beside its document. */
type Membership = Omit<GroupSyncState, "version" | "document">;

const MEMBERSHIP = ["control", "merges", "documentMappings"] as const;

const joinedMemberships = new WeakMap<GroupControlReplica, { of: unknown[]; joined: Membership }>();

/**
 * Who belongs to the group, as both sides know it together. Hardly ever is anything of it new, and to work it out takes
 * longer than to merge a letter: so the same records are joined once, and the local ones go on where they have it all.
 */
function joinMembership(
  local: GroupSyncState,
  remote: GroupSyncState,
  sender: GroupControlMember,
): Membership {
  const of = [local, remote].flatMap((state) => MEMBERSHIP.map((name) => state[name]));
  const known = joinedMemberships.get(local.control);
  if (known?.of.every((value, index) => value === of[index])) return known.joined;
  const receipts = joinReceipts(local.merges, remote.merges);
  const control = mergeGroupControlReplicaWithReceipts(local.control, remote.control, sender, receipts);
  const result: Membership = {
    control,
    merges: keepNewestReceipts(receipts),
    documentMappings: extendMappings(control, [], [...local.documentMappings, ...remote.documentMappings]),
  };
  const keep = <Value>(ours: Value, joined: Value) => (sameJson(ours, joined) ? ours : joined);
  const joined = {
    control: keep(local.control, result.control),
    merges: keep(local.merges, result.merges),
    documentMappings: keep(local.documentMappings, result.documentMappings),
  };
  joinedMemberships.set(local.control, { of, joined });
  return joined;
}

const OVER_LIMIT = "The replicated group exceeds its safe synchronization limit.";

/** The member who offers a state. Throws when he is none, or when it could do harm. */
function acceptOffer(
  local: GroupSyncState,
  remote: GroupSyncState,
  carrier: GroupSyncCarrier,
): GroupControlMember {
  requireState(remote);
  if (carrier.fingerprintBase64 === "") throw new Error("This device is no longer a member of the group.");
  const sender = groupSyncMember(local, carrier.deviceId, carrier.fingerprintBase64);
  if (hasClockJump(local, remote)) throw new Error(OVER_LIMIT);
  return sender;
}

/** Whether another member offers the local state with notes written on, so that there is nothing to merge. */
export function isGroupSyncStateWrittenOn(
  local: GroupSyncState,
  remote: GroupSyncState,
  carrier: GroupSyncCarrier,
): boolean {
  acceptOffer(local, remote, carrier);
  return (
    // Whatever else a state may have would stay in there for good.
    hasSameKeys(local, remote) &&
    MEMBERSHIP.every((name) => local[name] === remote[name]) &&
    isWrittenOn(remote.document, local.document)
  );
}

/** The local state with what another member offers. Whoever is no member is refused. */
export function mergeGroupSyncStates(
  local: GroupSyncState,
  remote: GroupSyncState,
  carrier: GroupSyncCarrier,
): GroupSyncState {
  const sender = acceptOffer(local, remote, carrier);
  const joined = joinMembership(local, remote, sender);
  const { state: document, mappings } = joinDocuments(joined, [local.document, remote.document], makeRoom);
  const { control, merges } = joined;
  const isOneGroup = mappings.length === 1;
  const earlier = [...local.documentMappings, ...remote.documentMappings];
  const merged: GroupSyncState = {
    version: 1,
    control,
    document,
    merges,
    documentMappings: isOneGroup ? joined.documentMappings : extendMappings(control, mappings, earlier),
  };
  if (!isWithinLimits(merged)) throw new Error(OVER_LIMIT);
  return keepKnown(merged, remote);
}
