/*
 * Tests how presence, meaning who is writing in which note, travels between computers that may
 * share several links. Each hub is made by createHub with a session of its own, and what it
 * reports is gathered in heard in the order of arrival. The packets carry a session and a sequence
 * number, by which repeated and outdated ones are told apart.
 */
import { expect, test } from "vitest";
import {
  createGroupPresence,
  type GroupPresenceState,
  isGroupPresencePacket,
} from "../../../src/group/channel/index.js";
import { createLink, settle } from "./support/links.js";

const [ANN, BOB] = ["ann", "bob"].map((deviceId) => ({ deviceId, fingerprintBase64: "AAAA" })) as [
  { deviceId: string; fingerprintBase64: string },
  { deviceId: string; fingerprintBase64: string },
];

function createHub(session: string, isAdmitted = () => true) {
  const heard: [string, GroupPresenceState][] = [];
  const onPresence = (deviceId: string, presence: GroupPresenceState) => heard.push([deviceId, presence]);
  return { heard, hub: createGroupPresence({ session, admitted: isAdmitted, onPresence }) };
}

test("a computer hears once who writes where, over whatever links, until the last one ends", async () => {
  const [ann, bob] = [createHub("a"), createHub("b")];
  const links = [createLink(ANN, BOB), createLink(ANN, BOB)];
  const writing = { isEditing: true, activeNoteId: "note", selection: { start: 1, end: 2 } };
  // Published before any link exists, so attaching has to send the present state by itself.
  ann.hub.publish(writing);
  for (const [left, right] of links) {
    bob.hub.attach(right);
    ann.hub.attach(left);
  }
  await settle();
  ann.hub.publish({ ...writing, selection: { start: 1, end: 3 } });
  // An exact repeat, which must not be reported again.
  ann.hub.publish({ ...writing, selection: { start: 1, end: 3 } });
  await settle();
  // The end of the first link changes nothing, as the second still holds; the end of the second
  // yields isEditing false.
  for (const [, right] of links) bob.hub.detach(right);
  expect(bob.heard).toEqual([
    ["ann", writing],
    ["ann", { ...writing, selection: { start: 1, end: 3 } }],
    ["ann", { isEditing: false }],
  ]);
});

test("late packets of an earlier run count no more, nor those of somebody who isn't admitted", async () => {
  let isAdmitted = true;
  const bob = createHub("b", () => isAdmitted);
  const [left, right] = createLink(ANN, BOB);
  bob.hub.attach(right);
  const send = (session: string, sequence: number) =>
    left.send({
      type: "group:presence",
      session,
      sequence,
      isEditing: true,
      activeNoteId: `${session}${sequence}`,
    });
  // "x4" is older than "x5" and is dropped. "y1" starts a new session and counts despite its low
  // number, after which "x6" is too late, however high its number.
  await send("x", 5);
  await send("x", 4);
  await send("y", 1);
  await send("x", 6);
  await settle();
  isAdmitted = false;
  await send("y", 2);
  await settle();
  expect(bob.heard.map(([, { activeNoteId }]) => activeNoteId)).toEqual(["x5", "y1"]);
});

// Each case overrides fields of a valid packet. A selection may be left out but not null, and may
// end at 10_000_000 at most; sequences start at 1.
test.each([
  [{}, true],
  [{ selection: { start: 0, end: 10_000_000 } }, true],
  [{ selection: { start: 0, end: 10_000_001 } }, false],
  [{ selection: { start: 2, end: 1 } }, false],
  [{ selection: null }, false],
  [{ activeNoteId: "" }, false],
  [{ session: "x".repeat(129) }, false],
  [{ sequence: 0 }, false],
])("a packet with %j is one: %s", (fields, isValid) => {
  const packet = { type: "group:presence", session: "s", sequence: 1, isEditing: false, ...fields };
  expect(isGroupPresencePacket(packet)).toBe(isValid);
});
