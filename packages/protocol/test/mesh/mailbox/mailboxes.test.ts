/*
 * Tests the sealed records that members leave for each other in mailboxes on a relay: who can open
 * them, how keys are exchanged and how a newer notice replaces an older one. It also tests how the
 * client deals with a relay that sends without end or asks for patience. createRoute supplies both
 * ends of a route with matching keys. One real relay serves the file, while the tests of a
 * misbehaving relay give the client a scripted answer instead.
 */
import { randomBytes } from "node:crypto";
import { type CloudRelay, createCloudRelay } from "@vantorel/cloud-relay";
import { afterAll, beforeAll, expect, test } from "vitest";
import {
  endpointControlReceiveProfile,
  endpointControlSendProfile,
  openEndpointControl,
  sealEndpointControl,
} from "../../../src/mesh/mailbox/endpointControl.js";
import {
  acceptGroupEndpointMailboxKey,
  ensureGroupEndpointMailbox,
} from "../../../src/mesh/mailbox/groupEndpointMailbox.js";
import {
  MAX_GROUP_MAILBOX_BYTES,
  openGroupMailbox,
  sealGroupMailbox,
} from "../../../src/mesh/mailbox/mailboxRecord.js";
import {
  createMailboxClient,
  publishGroupMailbox,
  readGroupMailbox,
} from "../../../src/mesh/mailbox/mailboxRequests.js";
import { secureRelayPeerFromFingerprint } from "../../../src/v2/transport/relayAdmission.js";
import { standaloneState } from "../../group/support/computers.js";
import { memberOf, profileOf, secret } from "../support/records.js";

let cloud: CloudRelay;
// createRoute reads the relay's address, so it may be called only inside tests, after this has
// run.
beforeAll(async () => {
  cloud = await createCloudRelay({ port: 0 });
});
afterAll(() => cloud.close());

const here = memberOf(standaloneState(0));
const there = memberOf(standaloneState(1));

/** Both ends of one route, each with its own key and the other one's. */
function createRoute() {
  const forward = profileOf(here, there, { relayUrl: cloud.url });
  // The admission is shared except for the peer, which is the end that holds the profile; notices
  // are addressed to that peer.
  const admissionOf = ({ fingerprintBase64 }: typeof here) => ({
    ...forward.relayAdmission,
    peer: secureRelayPeerFromFingerprint(fingerprintBase64),
  });
  const { sessionId, relayUrl } = forward;
  const scope = { sessionId, local: here, remote: there };
  // With undefined there is no earlier mailbox, so each end makes new keys. The two scopes have
  // the same session with local and remote swapped.
  const ours = ensureGroupEndpointMailbox(undefined, scope, randomBytes);
  const theirs = ensureGroupEndpointMailbox(
    undefined,
    { sessionId, local: there, remote: here },
    randomBytes,
  );
  // Each end takes the other's receive key as its own send key, so what one seals the other can
  // open.
  return {
    scope,
    sender: {
      profile: { ...forward, relayAdmission: admissionOf(here) },
      mailbox: acceptGroupEndpointMailboxKey(ours, theirs.receiveKey, there),
    },
    recipient: {
      profile: profileOf(there, here, { sessionId, relayUrl, relayAdmission: admissionOf(there) }),
      mailbox: acceptGroupEndpointMailboxKey(theirs, ours.receiveKey, here),
    },
  };
}

test("a sealed record opens with its key and context only, and only whole", () => {
  const key = secret();
  const value = { text: "Grüße 🎈" };
  const record = sealGroupMailbox(value, key, "context", randomBytes);
  expect(openGroupMailbox(record, key, "context")).toEqual(value);
  expect(() => openGroupMailbox(record, secret(), "context")).toThrow();
  expect(() => openGroupMailbox(record, key, "another")).toThrow();
  // The id belongs to the sealed record: with the right key and context, a changed id alone makes
  // it fail.
  expect(() => openGroupMailbox({ ...record, id: "0".repeat(64) }, key, "context")).toThrow(
    "Invalid encrypted group introduction.",
  );
  // The quotes of the text, the nonce and the tag.
  const longest = "x".repeat(MAX_GROUP_MAILBOX_BYTES - 42);
  // Each x takes one byte, so this text fills the limit exactly and a single further x goes over
  // it.
  expect(openGroupMailbox(sealGroupMailbox(longest, key, "", randomBytes), key, "")).toBe(longest);
  expect(() => sealGroupMailbox(`${longest}x`, key, "", randomBytes)).toThrow("exceeds its storage limit");
});

test("a notice reaches the other end of its route over the cloud, and a newer one takes its place", async () => {
  const { sender, recipient } = createRoute();
  const client = createMailboxClient(fetch);
  const address = endpointControlReceiveProfile(recipient.profile, recipient.mailbox);
  // A mailbox that was never written to reads as an empty list, not as an error.
  expect(await readGroupMailbox(address, client)).toEqual([]);
  // Both notices go to the slot "control", so the second replaces the first and only generation 2
  // is read back.
  for (const generation of [1, 2])
    await publishGroupMailbox(
      endpointControlSendProfile(sender.profile, sender.mailbox),
      recipient.profile.relayAdmission.peer,
      sealEndpointControl({ generation }, sender.mailbox, randomBytes),
      client,
      { slot: "control", generation },
    );
  const records = await readGroupMailbox(address, client);
  expect(records.map((record) => openEndpointControl(record, recipient.mailbox))).toEqual([
    { generation: 2 },
  ]);
  // What it has sent is not for itself.
  expect(() => openEndpointControl(records[0]!, sender.mailbox)).toThrow();
});

test("a relay that never stops answering is cut off", async () => {
  let isCutOff = false;
  // The finally block runs only when the reader ends the iteration, so the flag shows that the
  // client let go of the stream and did not merely report an error.
  async function* endless() {
    try {
      for (;;) yield new Uint8Array(2 ** 20).fill(32);
    } finally {
      isCutOff = true;
    }
  }
  // The headers give no length, so the client can find out that the answer is too long only by
  // counting what arrives.
  const client = createMailboxClient(async () => ({
    status: 200,
    headers: { get: () => null },
    body: endless(),
  }));
  await expect(readGroupMailbox(createRoute().sender.profile, client)).rejects.toThrow(
    "Invalid group introduction response.",
  );
  expect(isCutOff).toBe(true);
});

test("the key of an end never changes, and only that end can tell it", () => {
  const { scope, sender } = createRoute();
  const { mailbox } = sender;
  // An existing mailbox comes back unchanged, with no new keys made for the same scope.
  expect(ensureGroupEndpointMailbox(mailbox, scope, randomBytes)).toEqual(mailbox);
  // Hearing the known key again changes nothing, so a repeated message does no harm.
  expect(acceptGroupEndpointMailboxKey(mailbox, mailbox.sendKey!, there)).toEqual(mailbox);
  expect(() => acceptGroupEndpointMailboxKey(mailbox, secret(), there)).toThrow("key changed");
  // The key is right, but it is told in the name of the local end, and only the remote one may
  // tell it.
  expect(() => acceptGroupEndpointMailboxKey(mailbox, mailbox.sendKey!, here)).toThrow("not authenticated");
  // The device is the same but its enrollment is another, so the old mailbox no longer fits the
  // route.
  const enrolledAgain = { ...scope, remote: { ...there, enrollmentId: "again" } };
  expect(() => ensureGroupEndpointMailbox(mailbox, enrolledAgain, randomBytes)).toThrow("does not match");
});

// The wait is kept between 1 and 300 seconds. A date counts from the clock below: 40 seconds after
// the epoch, less the 10 already passed, leaves 30. A header that can't be read and one that is
// absent both give 60.
test.each([
  ["0", 1],
  ["20", 20],
  ["3600", 300],
  ["Thu, 01 Jan 1970 00:00:40 GMT", 30],
  ["soon", 60],
  [null, 60],
])(
  "a relay that answers later (%s) is left alone for %i seconds, and not asked by all at once",
  async (header, seconds) => {
    // The random part stretches the wait by up to a quarter: 20 seconds stay 20 at 0 and become
    // 22.5 at 0.5.
    for (const random of [0, 0.5]) {
      let now = 10_000;
      let requests = 0;
      const answer = { status: 429, headers: { get: () => header }, body: null };
      const client = createMailboxClient(
        async () => {
          requests++;
          return answer;
        },
        () => now,
        () => random,
      );
      // All reads go through the same client, as it is the client that remembers the wait.
      const read = () => readGroupMailbox(createRoute().sender.profile, client);
      await expect(read()).rejects.toThrow("Sync is temporarily unavailable.");
      // One millisecond before the end the client refuses by itself, so no second request reaches
      // the relay; at the full time it asks again.
      now += seconds * 1000 * (1 + random / 4) - 1;
      await expect(read()).rejects.toThrow("Sync is delayed. Retrying automatically.");
      expect(requests).toBe(1);
      now += 1;
      await expect(read()).rejects.toThrow("Sync is temporarily unavailable.");
      expect(requests).toBe(2);
    }
  },
);
