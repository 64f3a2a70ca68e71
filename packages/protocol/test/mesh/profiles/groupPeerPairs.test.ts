/*
 * Checks the records by which each two members of a group find each other at the relay. From the
 * members and the records already there, reconcileGroupPeerPairs keeps what still fits and makes
 * the rest anew; groupPeerProfilesForDevice then gives one computer its view of them. The helper
 * reconcile fills in valid input, and each test changes only the fields it is about.
 */
import { randomBytes } from "node:crypto";
import { expect, test } from "vitest";
import {
  type GroupPeerPairsInput,
  reconcileGroupPeerPairs,
} from "../../../src/mesh/profiles/groupPeerPairs.js";
import { groupPeerProfilesForDevice } from "../../../src/mesh/profiles/groupPeerProfiles.js";
import { secureRelayPeerFromFingerprint } from "../../../src/v2/transport/relayAdmission.js";
import { fingerprint } from "../../group/support/computers.js";
import { secret } from "../support/records.js";

const member = (index: number, enrollmentId = "first") => ({
  deviceId: `pc${index}`,
  enrollmentId,
  fingerprintBase64: fingerprint(index),
});
/**
 * Out of order on purpose: the pairs have to come out sorted all the same.
 */
const members = [3, 1, 2].map((index) => member(index));

const reconcile = (fields: Partial<GroupPeerPairsInput> = {}) =>
  reconcileGroupPeerPairs({
    groupId: "group",
    roomCode: "123456",
    members,
    existingPairs: [],
    now: 1,
    randomBytes,
    ...fields,
  });

test("each pair of members meets in a place of its own, where each end has its own name", () => {
  const pairs = reconcile();
  expect(pairs.map(({ left, right }) => left.deviceId + right.deviceId)).toEqual([
    "pc1pc2",
    "pc1pc3",
    "pc2pc3",
  ]);
  const relayUrl = "wss://relay.example/v2/connect";
  const firstProfiles = ["pc1", "pc2"].map((id) => groupPeerProfilesForDevice(pairs, id, relayUrl)[0]);
  const { sessionId, access } = pairs[0]!;
  // With 3 - index the remote end of 1 is 2 and that of 2 is 1. Session and access are the same
  // for both, while the peer name comes from each one's own fingerprint.
  expect(firstProfiles).toMatchObject(
    [1, 2].map((index) => ({
      localDeviceId: `pc${index}`,
      remoteDeviceId: `pc${3 - index}`,
      remoteFingerprintBase64: fingerprint(3 - index),
      relayAdmission: {
        session: sessionId,
        access,
        peer: secureRelayPeerFromFingerprint(fingerprint(index)),
      },
    })),
  );
  expect(groupPeerProfilesForDevice(pairs, "pc4", relayUrl)).toEqual([]);
});

test("a record lasts as long as both ends are enrolled as they were", () => {
  const existingPairs = reconcile({ groupId: "former" });
  // The doubled first record must come out once, and the alias makes records of the former group
  // count in this one.
  const known = { existingPairs: [...existingPairs, existingPairs[0]!], groupAliases: ["former"] };
  expect(reconcile(known)).toEqual(existingPairs);
  expect(reconcile({ existingPairs })).not.toContainEqual(existingPairs[0]);
  // Computer 3 has enrolled again, so only the pair of 1 and 2 keeps its record.
  const [kept, ...renewed] = reconcile({ ...known, members: [member(1), member(2), member(3, "again")] });
  expect(kept).toEqual(existingPairs[0]);
  // The renewed pairs start at the second record, hence the + 1.
  for (const [index, { sessionId }] of renewed.entries())
    expect(sessionId).not.toBe(existingPairs[index + 1]!.sessionId);
  // Two records for the same pair: the lower session wins, even though the higher one is listed
  // first.
  const lower = { ...existingPairs[0]!, sessionId: `-${secret().slice(1)}`, access: secret() };
  const higher = { ...existingPairs[0]!, sessionId: `z${secret().slice(1)}`, access: secret() };
  expect(reconcile({ ...known, existingPairs: [higher, lower] })[0]).toEqual(lower);
});

const [pair] = reconcile();
// Among them are two members with one id, two ids with one fingerprint, one session with two
// accesses and one access with two sessions. The last source of randomness repeats itself, so the
// three pairs would get equal values.
test.each<[string, Partial<GroupPeerPairsInput>]>([
  ["invalid_group_peer_introduction", { members: [{ ...member(1), deviceId: "pc:1" }] }],
  ["invalid_group_peer_introduction", { members: [member(1), { ...member(2), deviceId: "pc1" }] }],
  ["invalid_group_peer_introduction", { members: [member(1), { ...member(1), deviceId: "pc2" }] }],
  ["invalid_group_peer_time", { now: -1 }],
  ["ambiguous_group_peer_credentials", { existingPairs: [pair!, { ...pair!, access: secret() }] }],
  ["ambiguous_group_peer_credentials", { existingPairs: [pair!, { ...pair!, sessionId: secret() }] }],
  ["group_peer_random_collision", { randomBytes: (count) => new Uint8Array(count) }],
])("%s for what can't be right", (code, fields) => {
  expect(() => reconcile(fields)).toThrow(code);
});
