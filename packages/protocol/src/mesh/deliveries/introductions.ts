import { activeMembers, isGroupControlMemberRef, sameRef } from "../../group/control/replica.js";
import { isRecord } from "../../values/primitives.js";
import { validDelivery } from "../journal/isGroupMeshJournal.js";
import { isRemoteOf, routeIsCurrent } from "../journal/routes.js";
import { openGroupMailbox, sealGroupMailbox } from "../mailbox/mailboxRecord.js";
import type { GroupIntroduction, GroupMailboxRecord, GroupMeshRoute, PendingMerge } from "../records.js";

/** Keeps introductions apart from whatever else is sealed with the same key. All members must have the same text. */
const INTRODUCTION = "vantorel.group.introduction.v1";
/** As many as a group's state has. */
const MAX_MERGES = 64;

const contextOf = (sessionId: string, senderId: string, recipientId: string): string =>
  [INTRODUCTION, sessionId, senderId, recipientId].join("\0");

/** The news of a merge for the other end of a route, or null when that was no member before it. */
export function createIntroduction(
  { proposal, deliveries }: PendingMerge,
  route: GroupMeshRoute,
): GroupIntroduction | null {
  const [shared] = proposal.merges
    .flatMap(({ sources }) => sources)
    .filter((source) => routeIsCurrent(route, activeMembers(source)))
    // The group as it was last, which has come together from the most others.
    .sort((one, other) => other.aliases.length - one.aliases.length || other.clock - one.clock);
  if (!shared) return null;
  const { profile } = route;
  const members = activeMembers(shared);
  const sender = members.find(({ deviceId }) => deviceId === profile.localDeviceId)!;
  const recipient = members.find((member) => isRemoteOf(profile, member))!;
  return {
    version: 1,
    sender,
    recipient,
    merges: proposal.merges,
    deliveries: deliveries.filter((delivery) => delivery.recipient === recipient.deviceId),
  };
}

/** Throws when the introduction is too large for a mailbox. */
export function sealIntroduction(
  introduction: GroupIntroduction,
  { profile, mailboxKey = "" }: GroupMeshRoute,
  randomBytes: (count: number) => Uint8Array,
): GroupMailboxRecord {
  const context = contextOf(profile.sessionId, profile.localDeviceId, profile.remoteDeviceId);
  return sealGroupMailbox(introduction, mailboxKey, context, randomBytes);
}

/** What this end of a route has sealed for the other one, or null when it is something else. */
export const openSentIntroduction = (
  record: GroupMailboxRecord,
  route: GroupMeshRoute,
): GroupIntroduction | null =>
  open(
    record,
    route,
    contextOf(route.profile.sessionId, route.profile.localDeviceId, route.profile.remoteDeviceId),
  );

/** What the other end of a route has sealed for this one, or null when it is something else, or for another enrollment. */
export function openReceivedIntroduction(
  record: GroupMailboxRecord,
  route: GroupMeshRoute,
): GroupIntroduction | null {
  const { profile, localEnrollmentId, remoteEnrollmentId } = route;
  const { sessionId, localDeviceId, remoteDeviceId, remoteFingerprintBase64 } = profile;
  const introduction = open(record, route, contextOf(sessionId, remoteDeviceId, localDeviceId));
  if (!introduction) return null;
  const { sender, recipient } = introduction;
  const isForThisRoute =
    sameRef(sender, {
      deviceId: remoteDeviceId,
      enrollmentId: remoteEnrollmentId,
      fingerprintBase64: remoteFingerprintBase64,
    }) &&
    recipient.deviceId === localDeviceId &&
    recipient.enrollmentId === localEnrollmentId;
  return isForThisRoute ? introduction : null;
}

function open(
  record: GroupMailboxRecord,
  { mailboxKey }: GroupMeshRoute,
  context: string,
): GroupIntroduction | null {
  if (mailboxKey === undefined) return null;
  try {
    const value = openGroupMailbox(record, mailboxKey, context);
    return isIntroduction(value) ? value : null;
  } catch {
    return null;
  }
}

/** What the merges say is tested when they are applied. */
const isIntroduction = (value: unknown): value is GroupIntroduction =>
  isRecord(value) &&
  value.version === 1 &&
  value.kind !== "control" &&
  isGroupControlMemberRef(value.sender) &&
  isGroupControlMemberRef(value.recipient) &&
  Array.isArray(value.merges) &&
  value.merges.length <= MAX_MERGES &&
  value.merges.every(isRecord) &&
  Array.isArray(value.deliveries) &&
  value.deliveries.every(validDelivery);
