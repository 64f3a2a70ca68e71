/*
 * Checks which routes a group of three gets and which of them a merge adds, with keys made from
 * real random bytes.
 */
import { randomBytes } from "node:crypto";
import { expect, test } from "vitest";
import {
  createGroupMeshDeliveries,
  createMergeDeliveries,
} from "../../../src/mesh/deliveries/createDeliveries.js";
import { validDelivery } from "../../../src/mesh/journal/isGroupMeshJournal.js";
import type { Computer } from "../../group/support/computers.js";
import { createComputer } from "./member.js";

const source = { roomCode: "123456", relayUrl: "wss://relay.example/v2/connect", randomBytes };

test("whoever joins a group gets a route to each member, and the members keep theirs", () => {
  const [first, second, third] = [0, 1, 2].map(createComputer) as [Computer, Computer, Computer];
  first.pair(second, 2000);
  // Taken before the second pairing, so these are the two groups as they were: pc0 with pc1, and
  // pc2 alone.
  const [ours, theirs] = [first.state, third.state];
  first.pair(third, 3000);

  const all = createGroupMeshDeliveries(first.state, source);
  // Three members make three pairs, and each pair needs a route for either end: six in all. The
  // merge below adds only the four that touch pc2.
  expect(all).toHaveLength(6);
  expect(all.every(validDelivery)).toBe(true);
  const added = createMergeDeliveries(ours, theirs, first.state, source);
  expect(added.map(({ recipient, route }) => recipient + route.profile.remoteDeviceId).sort()).toEqual([
    "pc0pc2",
    "pc1pc2",
    "pc2pc0",
    "pc2pc1",
  ]);
  // Both ends of a pair share the place and the key of their mailbox, which nobody else has.
  const places = added.map(({ route }) => `${route.profile.sessionId} ${route.mailboxKey}`);
  // Four routes belong to two pairs, so two distinct places with two distinct keys must remain.
  expect(new Set(places).size).toBe(2);
  expect(new Set(added.map(({ route }) => route.mailboxKey)).size).toBe(2);
});
