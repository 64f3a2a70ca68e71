/*
 * Decides at run time whether an unknown value may be used as a journal, by combining small checks
 * for one entry each with an upper bound for each list. The save function runs the whole check on
 * the next journal before storing it, so one entry too many makes that change fail and leaves the
 * journal as it was. withDeliveries and joinNotices use the same bounds to shorten their lists
 * beforehand.
 */
import { isGroupSyncState } from "../../group/syncState.js";
import { isSecretToken } from "../../v2/identifiers.js";
import {
  assertSecureReconnectProfile,
  type SecureReconnectProfile,
} from "../../v2/transport/reconnectProfile.js";
import { isAbsentOr, isRecord, isSha256Hex, isWholeNumber } from "../../values/primitives.js";
import { isGroupEndpointMailbox } from "../mailbox/groupEndpointMailbox.js";
import type {
  ControlOutboxEntry,
  GroupMeshDelivery,
  GroupMeshJournal,
  GroupMeshRoute,
  PendingMerge,
} from "../records.js";

export const MAX_PROFILES = 16;
/**
 * Bounds the outbound admissions as well as the enrollments.
 */
export const MAX_ENROLLMENTS = 16;
export const MAX_PENDING_MERGES = 4;
/** Five devices have ten pairs, and each pair two ends. */
export const MAX_MERGE_DELIVERIES = 20;
/**
 * withDeliveries keeps up to 128 as they are; at 129 it drops those whose route isn't current and
 * then keeps the last 128 of the rest.
 */
export const MAX_DELIVERIES = 128;
export const MAX_RECEIPT_IDS = 4096;
export const MAX_INTRODUCTIONS = 64;
export const MAX_MAILBOX_OUTBOX = 16;
export const MAX_ENDPOINT_MAILBOXES = 128;
/**
 * New notices count first: when joinNotices adds three, at most 125 older ones stay.
 */
export const MAX_CONTROL_OUTBOX = 128;
const MAX_DELIVERY_ID_LENGTH = 128;

const isText = (value: unknown): value is string => typeof value === "string" && value !== "";

/**
 * The maximum itself is still allowed. The length is checked first, so the rule never runs over a
 * list that is too long. Without a rule only the length counts.
 */
export const isListOf = (
  value: unknown,
  maximum: number,
  rule: (item: unknown) => boolean = () => true,
): boolean => Array.isArray(value) && value.length <= maximum && value.every(rule);

/**
 * A minimum of 0 lets the empty string pass, as for received ids; a delivery's own id needs 1.
 */
const isIdOfAtLeast = (minimum: number) => (value: unknown) =>
  typeof value === "string" && value.length >= minimum && value.length <= MAX_DELIVERY_ID_LENGTH;

/**
 * Turns the assertion into a yes or no: whatever it throws means no.
 */
function isProfile(value: unknown): value is SecureReconnectProfile {
  try {
    assertSecureReconnectProfile(value);
    return true;
  } catch {
    return false;
  }
}

/**
 * The profile must be checked before its fields are read. Enrollments use isProfile alone, so the
 * ban on a removal secret holds for routes only.
 */
export const validRoute = (value: unknown): value is GroupMeshRoute =>
  isRecord(value) &&
  isProfile(value.profile) &&
  value.profile.listenerRemovalSecret === undefined &&
  isText(value.localEnrollmentId) &&
  isText(value.remoteEnrollmentId) &&
  isAbsentOr(value.mailboxKey, isSecretToken);

/**
 * The route is seen from the recipient's end: its local device is the recipient.
 */
export const validDelivery = (value: unknown): value is GroupMeshDelivery =>
  isRecord(value) &&
  isIdOfAtLeast(1)(value.id) &&
  validRoute(value.route) &&
  value.recipient === value.route.profile.localDeviceId;

const isEnrollment = (value: unknown): boolean =>
  isRecord(value) && value.version === 1 && isProfile(value.profile);

const isPendingMerge = (value: unknown): value is PendingMerge =>
  isRecord(value) &&
  isGroupSyncState(value.proposal) &&
  (value.role === "host" || value.role === "joiner") &&
  (value.phase === "prepared" || value.phase === "committed") &&
  isListOf(value.deliveries, MAX_MERGE_DELIVERIES) &&
  isAbsentOr(value.remoteClock, isRecord);

/**
 * Generations start at 1, since dueNotices takes 0 for a session without any. The notice is looked
 * at only when there is no record.
 */
const isControlOutboxEntry = (value: unknown): value is ControlOutboxEntry =>
  isRecord(value) &&
  validRoute(value.route) &&
  isWholeNumber(value.generation) &&
  value.generation > 0 &&
  isSha256Hex(value.commitDigest) &&
  (value.record === undefined
    ? isRecord(value.notice) && value.notice.kind === "control" && Boolean(value.notice.state)
    : isRecord(value.record) && isSha256Hex(value.record.id) && typeof value.record.data === "string");

/** Whether a value is a whole journal within its bounds. Unknown fields are left alone. */
export const isGroupMeshJournal = (value: unknown): value is GroupMeshJournal =>
  isRecord(value) &&
  value.version === 1 &&
  isListOf(value.profiles, MAX_PROFILES, validRoute) &&
  isListOf(value.enrollments, MAX_ENROLLMENTS, isEnrollment) &&
  isListOf(value.pendingMerges, MAX_PENDING_MERGES, isPendingMerge) &&
  isListOf(value.deliveries, MAX_DELIVERIES, validDelivery) &&
  isListOf(value.receivedDeliveryIds, MAX_RECEIPT_IDS, isIdOfAtLeast(0)) &&
  isAbsentOr(value.outboundAdmissions, (list) => isListOf(list, MAX_ENROLLMENTS, isProfile)) &&
  isAbsentOr(value.introductions, (list) => isListOf(list, MAX_INTRODUCTIONS)) &&
  isAbsentOr(value.mailboxOutbox, (list) => isListOf(list, MAX_MAILBOX_OUTBOX)) &&
  isAbsentOr(value.publishedIntroductions, (list) => isListOf(list, MAX_RECEIPT_IDS)) &&
  isAbsentOr(value.receivedIntroductions, (list) => isListOf(list, MAX_RECEIPT_IDS)) &&
  isAbsentOr(value.controlGeneration, (count) => isWholeNumber(count)) &&
  isAbsentOr(value.endpointMailboxes, (list) =>
    isListOf(list, MAX_ENDPOINT_MAILBOXES, isGroupEndpointMailbox),
  ) &&
  isAbsentOr(value.controlOutbox, (list) => isListOf(list, MAX_CONTROL_OUTBOX, isControlOutboxEntry));
