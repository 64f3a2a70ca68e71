/*
 * Keeps the relay credentials by which each two members of a group meet. `reconcileGroupPeerPairs`
 * checks its whole input, removes repeated records, then goes through the sorted members and takes
 * an existing record or makes a new one for each pair. It stores nothing itself: the caller passes
 * in the existing records and gets the current ones back. The type guards define what a
 * well-formed record is, and the same rules hold for what comes in and what is made here.
 */
import { sameRef } from "../../group/control/replica.js";
import { isFingerprint } from "../../v2/crypto/fingerprints.js";
import { isSecretToken } from "../../v2/identifiers.js";
import { createRelaySecret } from "../../v2/transport/relayAdmission.js";
import { compareStableIdentifiers } from "../../values/identifiers.js";
import { isRecord, isSixDigits, isWholeNumber } from "../../values/primitives.js";

/** One member as its relay credentials know it. Further fields are left alone. */
export interface GroupPeerEnrollment {
  readonly deviceId: string;
  readonly enrollmentId: string;
  readonly fingerprintBase64: string;
}

/** Where two members meet at the cloud relay. The left one has the lower device id. */
export interface GroupPeerPairRecord {
  readonly version: 1;
  readonly groupId: string;
  /**
   * Six digits. An existing record keeps its own, even when the input names another for new
   * records.
   */
  readonly roomCode: string;
  readonly left: GroupPeerEnrollment;
  readonly right: GroupPeerEnrollment;
  readonly sessionId: string;
  readonly access: string;
  /** Milliseconds since the epoch. */
  readonly createdAt: number;
}

export interface GroupPeerPairsInput {
  readonly groupId: string;
  /** Of new records. */
  readonly roomCode: string;
  readonly members: readonly GroupPeerEnrollment[];
  /** What the group was called before it merged with others. */
  readonly groupAliases?: readonly string[];
  /**
   * May include pairs with former members. They aren't returned, but their secrets can't be drawn
   * again while they are passed in.
   */
  readonly existingPairs: readonly GroupPeerPairRecord[];
  readonly now?: number;
  readonly randomBytes: (count: number) => Uint8Array;
}

/**
 * Serves for device and enrollment ids as well: 1 to 128 ASCII letters, digits, "_", ":" or "-".
 */
const isGroupId = (value: unknown): value is string =>
  typeof value === "string" && /^[A-Za-z0-9_:-]{1,128}$/.test(value);

/**
 * A device id is narrower than the other ids: "a:b" passes as an enrollment id but not as a device
 * id.
 */
export const isGroupPeerEnrollment = (value: unknown): value is GroupPeerEnrollment =>
  isRecord(value) &&
  isGroupId(value.deviceId) &&
  !value.deviceId.includes(":") &&
  isGroupId(value.enrollmentId) &&
  isFingerprint(value.fingerprintBase64);

/**
 * The strict "<" fixes one order for each pair and rules out a device paired with itself. It
 * compares plain strings, so the sorting in `reconcileGroupPeerPairs` has to agree with it, or new
 * records would fail here when they come back as existing ones.
 */
export const isGroupPeerPairRecord = (value: unknown): value is GroupPeerPairRecord =>
  isRecord(value) &&
  value.version === 1 &&
  isGroupId(value.groupId) &&
  isSixDigits(value.roomCode) &&
  isGroupPeerEnrollment(value.left) &&
  isGroupPeerEnrollment(value.right) &&
  value.left.deviceId < value.right.deviceId &&
  value.left.fingerprintBase64 !== value.right.fingerprintBase64 &&
  isSecretToken(value.sessionId) &&
  isSecretToken(value.access) &&
  isWholeNumber(value.createdAt);

export const samePeerEnrollment: (left: GroupPeerEnrollment, right: GroupPeerEnrollment) => boolean = sameRef;

/**
 * Leaves out `version`, which is 1 in every record that has passed `isGroupPeerPairRecord`.
 */
const isSameRecord = (one: GroupPeerPairRecord, other: GroupPeerPairRecord): boolean =>
  (["sessionId", "access", "groupId", "roomCode", "createdAt"] as const).every(
    (field) => one[field] === other[field],
  ) &&
  samePeerEnrollment(one.left, other.left) &&
  samePeerEnrollment(one.right, other.right);

const isDistinct = (values: readonly string[]): boolean => new Set(values).size === values.length;

/**
 * One record for each pair of members: the existing one while both ends are enrolled as they were, else a new one.
 * Throws for malformed records, and for secrets that come twice.
 */
export function reconcileGroupPeerPairs(input: GroupPeerPairsInput): GroupPeerPairRecord[] {
  const { groupId, roomCode, members, groupAliases = [], existingPairs, now = Date.now() } = input;
  // Two members with one device id or one fingerprint make the whole input invalid. Everything is
  // checked before any secret is drawn.
  const isValid =
    isSixDigits(roomCode) &&
    [groupId, ...groupAliases].every(isGroupId) &&
    members.every(isGroupPeerEnrollment) &&
    isDistinct(members.map(({ deviceId }) => deviceId)) &&
    isDistinct(members.map(({ fingerprintBase64 }) => fingerprintBase64)) &&
    existingPairs.every(isGroupPeerPairRecord);
  if (!isValid) throw new Error("invalid_group_peer_introduction");
  if (!isWholeNumber(now)) throw new Error("invalid_group_peer_time");

  const records = withoutRepeats(existingPairs);
  // Those of former members stay taken.
  const secrets = new Set(records.flatMap(({ sessionId, access }) => [sessionId, access]));
  const groupIds = [groupId, ...groupAliases];
  // After groups merge, a pair may have several records under different group names. The lowest
  // session id wins, so the choice doesn't depend on the order of the input. A record found under
  // an alias keeps its old `groupId`.
  const findRecord = (left: GroupPeerEnrollment, right: GroupPeerEnrollment) =>
    records
      .filter(
        (record) =>
          groupIds.includes(record.groupId) &&
          samePeerEnrollment(record.left, left) &&
          samePeerEnrollment(record.right, right),
      )
      .sort((one, other) => compareStableIdentifiers(one.sessionId, other.sessionId))[0];
  const drawSecret = () => {
    const secret = createRelaySecret(input.randomBytes);
    // A repeat throws instead of drawing again. As each secret is added at once, the `sessionId`
    // and `access` of a new record can't be equal either.
    if (secrets.has(secret)) throw new Error("group_peer_random_collision");
    secrets.add(secret);
    return secret;
  };

  // Puts the lower device id on the left, as the records require. `toSorted` leaves the caller's
  // array as it was.
  const sorted = members.toSorted((one, other) => compareStableIdentifiers(one.deviceId, other.deviceId));
  // Pairs each member with those after it: A, B and C give A-B, A-C and B-C, and four members give
  // six records. With one member or none the result is empty.
  return sorted.flatMap((left, index) =>
    sorted.slice(index + 1).map(
      (right): GroupPeerPairRecord =>
        findRecord(left, right) ?? {
          version: 1,
          groupId,
          roomCode,
          left,
          right,
          sessionId: drawSecret(),
          access: drawSecret(),
          createdAt: now,
        },
    ),
  );
}

/**
 * Drops exact repeats and refuses records that share a secret otherwise. With s1/a1 known, another
 * identical s1/a1 is skipped, while s1/a2 or s2/a1 throws.
 */
function withoutRepeats(records: readonly GroupPeerPairRecord[]): GroupPeerPairRecord[] {
  const bySession = new Map<string, GroupPeerPairRecord>();
  const secrets = new Set<string>();
  for (const record of records) {
    const { sessionId, access } = record;
    const first = bySession.get(sessionId);
    // Has to come before the check below, which would take an exact repeat for a conflict because
    // its secrets are known already.
    if (first && isSameRecord(first, record)) continue;
    if (secrets.has(sessionId) || secrets.has(access)) throw new Error("ambiguous_group_peer_credentials");
    secrets.add(sessionId).add(access);
    bySession.set(sessionId, record);
  }
  // In the order of first appearance, as a `Map` keeps it.
  return [...bySession.values()];
}
