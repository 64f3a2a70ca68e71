import { activeMembers, isGroupControlMemberRef, sameRef } from "../../group/control/replica.js";
import type { GroupControlReplica } from "../../group/records.js";
import { isRecord } from "../../values/primitives.js";
import { validDelivery } from "../journal/isGroupMeshJournal.js";
import { isRemoteOf, routeIsCurrent } from "../journal/routes.js";
import { openGroupMailbox, sealGroupMailbox } from "../mailbox/mailboxRecord.js";
import type {
  GroupEndpointMailbox,
  GroupIntroduction,
  GroupMailboxRecord,
  GroupMeshRoute,
  PendingMerge,
} from "../records.js";

/** Keeps introductions apart from whatever else is sealed with the same key. All members must have the same text. */
const INTRODUCTION = "vantorel.group.introduction.v1";
/** As many as a group's state has. */
const MAX_MERGES = 64;

const contextOf = (sessionId: string, senderId: string, recipientId: string): string =>
  [INTRODUCTION, sessionId, senderId, recipientId].join("\0");

// A route's mailbox key has come to its ends by way of other members. Whoever of them is removed could bring in whom he
// likes by it, so it counts only until somebody is. Computers that were linked once seal with the keys that they alone
// have; what phones would have told comes over the next link then.

/** The news of a merge for the other end of a route, or null when that was no member before it. */
export function createIntroduction(
  { proposal, deliveries }: Pick<PendingMerge, "proposal" | "deliveries">,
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
  endpoint: GroupEndpointMailbox | undefined,
  randomBytes: (count: number) => Uint8Array,
): GroupMailboxRecord {
  const context = contextOf(profile.sessionId, profile.localDeviceId, profile.remoteDeviceId);
  const ownKey = introduction.recipient.deviceKind === "desktop" ? endpoint?.sendKey : undefined;
  return sealGroupMailbox(introduction, ownKey ?? mailboxKey, context, randomBytes);
}

/** What this end of a route has sealed for the other one, or null when it is something else. */
export const openSentIntroduction = (
  record: GroupMailboxRecord,
  { profile, mailboxKey }: GroupMeshRoute,
  endpoint: GroupEndpointMailbox | undefined,
): GroupIntroduction | null =>
  open(
    record,
    [endpoint?.sendKey, mailboxKey],
    contextOf(profile.sessionId, profile.localDeviceId, profile.remoteDeviceId),
  );

/**
 * What the other end of a route has sealed for this one, or null when it is something else, for another enrollment, or
 * may be from somebody else. `control` is the group as it is known here.
 */
export function openReceivedIntroduction(
  record: GroupMailboxRecord,
  { profile, localEnrollmentId, remoteEnrollmentId, mailboxKey }: GroupMeshRoute,
  endpoint: GroupEndpointMailbox | undefined,
  control: GroupControlReplica,
): GroupIntroduction | null {
  const { sessionId, localDeviceId, remoteDeviceId, remoteFingerprintBase64 } = profile;
  const isRouteKeySafe = control.removals.length === 0;
  const introduction = open(
    record,
    [endpoint?.receiveKey, isRouteKeySafe ? mailboxKey : undefined],
    contextOf(sessionId, remoteDeviceId, localDeviceId),
  );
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
  keys: readonly (string | undefined)[],
  context: string,
): GroupIntroduction | null {
  for (const key of keys) {
    if (key === undefined) continue;
    try {
      const value = openGroupMailbox(record, key, context);
      return isIntroduction(value) ? value : null;
    } catch {
      // Another key, or none of them.
    }
  }
  return null;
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
