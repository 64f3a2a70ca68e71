/*
 * Checks the guard that decides whether a value can be taken as a journal. One complete journal
 * must pass, then each list is tried at its bound and one beyond it, and finally single faults are
 * put into an otherwise empty journal. The valid parts made at the top are shared, so a refusal
 * comes from the one thing that a row changes.
 */
import { expect, test } from "vitest";
import { isGroupMeshJournal } from "../../../src/mesh/journal/isGroupMeshJournal.js";
import { emptyGroupMeshJournal } from "../../../src/mesh/journal/lists.js";
import type { GroupMeshJournal } from "../../../src/mesh/records.js";
import { standaloneState } from "../../group/support/computers.js";
import {
  deliveryOf,
  journalWith,
  memberOf,
  mergeOf,
  profileOf,
  routeOf,
  secret,
} from "../support/records.js";

const [local, remote] = [1, 2].map((index) => memberOf(standaloneState(index))) as [
  ReturnType<typeof memberOf>,
  ReturnType<typeof memberOf>,
];
const route = routeOf(local, remote);
const delivery = deliveryOf(local, remote);
const [profile, merge] = [profileOf(local, remote), mergeOf(3)];
const record = { id: "a".repeat(64), data: "AAAA" };
const notice = { route, generation: 1, commitDigest: "0".repeat(64), record };
const mailbox = { sessionId: "session", local, remote, receiveKey: "A".repeat(43) };

// Covers the optional parts in both forms: a mailbox with and without `sendKey`, and an outbox
// entry that holds either a record or a notice.
test("an empty journal is one, and so is one with everything in it", () => {
  expect(isGroupMeshJournal(emptyGroupMeshJournal())).toBe(true);
  expect(
    isGroupMeshJournal(
      journalWith({
        profiles: [route],
        enrollments: [{ version: 1, profile, createdAt: 0 }],
        pendingMerges: [{ ...merge, deliveries: [delivery] }],
        deliveries: [delivery],
        receivedDeliveryIds: [delivery.id],
        outboundAdmissions: [profile],
        introductions: [],
        controlGeneration: 3,
        endpointMailboxes: [mailbox, { ...mailbox, sendKey: mailbox.receiveKey }],
        controlOutbox: [
          notice,
          { ...notice, record: undefined, notice: { kind: "control", state: {} } as never },
        ],
      }),
    ),
  ).toBe(true);
});

// Each row gives a bound and a function that fills a list to a given length. The entries are all
// the same object, so this also shows that the guard doesn't refuse duplicates.
test.each<[number, (count: number) => Partial<GroupMeshJournal>]>([
  [16, (count) => ({ profiles: Array(count).fill(route) })],
  [16, (count) => ({ enrollments: Array(count).fill({ version: 1, profile, createdAt: 0 }) })],
  [16, (count) => ({ outboundAdmissions: Array(count).fill(profile) })],
  [4, (count) => ({ pendingMerges: Array(count).fill(merge) })],
  [20, (count) => ({ pendingMerges: [{ ...merge, deliveries: Array(count).fill(delivery) }] })],
  [128, (count) => ({ deliveries: Array(count).fill(delivery) })],
  [4096, (count) => ({ receivedDeliveryIds: Array(count).fill("id") })],
  [128, (count) => ({ endpointMailboxes: Array(count).fill(mailbox) })],
  [128, (count) => ({ controlOutbox: Array(count).fill(notice) })],
])("no list is longer than its bound (%i)", (bound, fields) => {
  expect(isGroupMeshJournal(journalWith(fields(bound)))).toBe(true);
  // With routes, for example, 16 pass and 17 don't. Testing both sides catches a bound that is off
  // by one in either direction.
  expect(isGroupMeshJournal(journalWith(fields(bound + 1)))).toBe(false);
});

// The two rows about keys rest on base64: 32 bytes are 256 bits, and 42 characters hold only 252.
// With 43 there are 258, so the last two bits must be zero, and a final "B" sets one of them.
test.each<[string, object]>([
  ["a list that is null", { introductions: null }],
  ["another version", { version: 2 }],
  [
    "a route with the secret of a listener",
    {
      profiles: [{ ...route, profile: { ...route.profile, listenerRemovalSecret: secret() } }],
    },
  ],
  ["a mailbox key of 42 characters", { profiles: [{ ...route, mailboxKey: "A".repeat(42) }] }],
  [
    "a delivery to somebody else than the route is for",
    { deliveries: [{ ...delivery, recipient: "other" }] },
  ],
  ["a delivery without a way", { deliveries: [{ ...delivery, route: {} }] }],
  ["a digest in capitals", { controlOutbox: [{ ...notice, commitDigest: "A".repeat(64) }] }],
  ["a notice of no change", { controlOutbox: [{ ...notice, generation: 0 }] }],
  ["a notice that says nothing", { controlOutbox: [{ ...notice, record: undefined }] }],
  ["a key with spare bits", { endpointMailboxes: [{ ...mailbox, receiveKey: `${"A".repeat(42)}B` }] }],
])("refused: %s", (_, fields) => {
  // The fields are spread over the empty journal as a plain `object`, since the types wouldn't
  // allow values such as null or version 2.
  expect(isGroupMeshJournal({ ...emptyGroupMeshJournal(), ...fields })).toBe(false);
});
