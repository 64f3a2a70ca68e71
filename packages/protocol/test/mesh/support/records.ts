/*
 * Builds the profiles, routes, deliveries, merges and journals that mesh tests start from.
 * Profiles are the base: routes wrap one, and deliveries and merges carry one. Secrets are drawn
 * anew on each call, so routes from two separate calls don't belong together; routesBetween gives
 * two ends that do.
 */
import { randomBytes } from "node:crypto";
import type { GroupControlMember, GroupSyncState } from "../../../src/group/index.js";
import { emptyGroupMeshJournal } from "../../../src/mesh/journal/lists.js";
import type {
  GroupMeshDelivery,
  GroupMeshJournal,
  GroupMeshRoute,
  PendingMerge,
} from "../../../src/mesh/records.js";
import { createRelaySecret, type SecureReconnectProfile } from "../../../src/v2/index.js";
import { secureRelayPeerFromFingerprint } from "../../../src/v2/transport/relayAdmission.js";
import { standaloneState } from "../../group/support/computers.js";

export const secret = () => createRelaySecret(randomBytes);

export const memberOf = (state: GroupSyncState): GroupControlMember => state.control.members[0]!;

/** The way from one computer to another one. */
export const profileOf = (
  local: GroupControlMember,
  remote: GroupControlMember,
  fields: Partial<SecureReconnectProfile> = {},
): SecureReconnectProfile => {
  // One id serves as sessionId and as the session of relayAdmission. The given fields are spread
  // last and not merged in depth, so a caller who replaces one of the two has to replace the other
  // as well, as routesBetween does.
  const sessionId = secret();
  return {
    version: 2,
    roomCode: "123456",
    localDeviceId: local.deviceId,
    remoteDeviceId: remote.deviceId,
    remoteFingerprintBase64: remote.fingerprintBase64,
    sessionId,
    groupEpoch: 0,
    relayUrl: "wss://relay.example/v2/connect",
    relayAdmission: { session: sessionId, access: secret(), peer: "p".repeat(22) },
    lanUrls: [],
    ...fields,
  };
};

export const routeOf = (local: GroupControlMember, remote: GroupControlMember): GroupMeshRoute => ({
  profile: profileOf(local, remote),
  localEnrollmentId: local.enrollmentId,
  remoteEnrollmentId: remote.enrollmentId,
  mailboxKey: secret(),
});

/** The route between two members, as each of them has it. */
export function routesBetween(
  left: GroupControlMember,
  right: GroupControlMember,
  relayUrl = "wss://relay.example/v2/connect",
): [GroupMeshRoute, GroupMeshRoute] {
  // Drawn once, outside routeFrom, so that both directions hold the same session, access and
  // mailbox key. The ends differ in their swapped ids and in the peer, which comes from the
  // fingerprint of whoever is local.
  const [sessionId, access, mailboxKey] = [secret(), secret(), secret()];
  const routeFrom = (local: GroupControlMember, remote: GroupControlMember): GroupMeshRoute => ({
    profile: profileOf(local, remote, {
      sessionId,
      relayUrl,
      relayAdmission: {
        session: sessionId,
        access,
        peer: secureRelayPeerFromFingerprint(local.fingerprintBase64),
      },
    }),
    localEnrollmentId: local.enrollmentId,
    remoteEnrollmentId: remote.enrollmentId,
    mailboxKey,
  });
  return [routeFrom(left, right), routeFrom(right, left)];
}

/**
 * The recipient is the local member, whose side of the route this is. Its device id ends the
 * delivery's id, so two recipients in one session would still get different ids.
 */
export function deliveryOf(local: GroupControlMember, remote: GroupControlMember): GroupMeshDelivery {
  const route = routeOf(local, remote);
  return { id: `${route.profile.sessionId}:${local.deviceId}`, recipient: local.deviceId, route };
}

/**
 * State 0 is the local computer and the index picks the proposing one: mergeOf(2) has the id
 * "merge-2" and takes its remote member from state 2. With index 0 both sides would be built from
 * the same state.
 */
export function mergeOf(index: number, fields: Partial<PendingMerge> = {}): PendingMerge {
  const [local, proposal] = [standaloneState(0), standaloneState(index)];
  const remote = memberOf(proposal);
  return {
    id: `merge-${index}`,
    role: "host",
    phase: "prepared",
    remote,
    profile: profileOf(memberOf(local), remote),
    proposal,
    deliveries: [],
    ...fields,
  };
}

export const journalWith = (fields: Partial<GroupMeshJournal>): GroupMeshJournal => ({
  ...emptyGroupMeshJournal(),
  ...fields,
});
