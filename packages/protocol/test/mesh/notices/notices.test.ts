/*
 * Runs groups of three computers against a real relay and checks whom a notice reaches, when, and
 * what stays in the outbox. Most tests follow one path: a change at home puts notices into its
 * journal, flushControls or prepareForDataReset sends them, and the others read their mailboxes.
 * Failures come from swapping the fetch of a member, and crashes from stopping and starting it on
 * the same disk. The relay is shared by all tests, while members are made anew in each and stopped
 * after it.
 */
import { type CloudRelay, createCloudRelay } from "@vantorel/cloud-relay";
import { startTestDevice } from "@vantorel/testing/nativeCrypto";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { socketConnection } from "../../../src/group/channel/socketConnection.js";
import { prepareGroupSyncMerge } from "../../../src/group/index.js";
import { retireGroupMeshJournal } from "../../../src/mesh/journal/controlOutbox.js";
import { closeNotices } from "../../../src/mesh/notices/deliverControlDirectly.js";
import { flushControls, prepareForDataReset } from "../../../src/mesh/notices/flushControls.js";
import { receiveControlNotice } from "../../../src/mesh/notices/receiveControlNotice.js";
import { isMeshLinkMessage, MESH } from "../../../src/mesh/protocol.js";
import type { ControlOutboxEntry, GroupControlNotice } from "../../../src/mesh/records.js";
import { SecureClientSocket } from "../../../src/v2/transport/clientSocket.js";
import { standaloneState } from "../../group/support/computers.js";
import { createMessageId } from "../../v2/support/device.js";
import { memberOf } from "../support/records.js";
import { createGroup, type GroupOptions, type Member } from "./member.js";

let cloud: CloudRelay;
// With port 0 the system picks a free one; the members learn it through the relay's url.
beforeAll(async () => {
  cloud = await createCloudRelay({ port: 0 });
});
afterAll(() => cloud.close());

const running: Member[] = [];
afterEach(() => {
  // Taking them out of the list while stopping them keeps the next test from stopping them again.
  for (const member of running.splice(0)) member.stop();
});

function startGroup(options?: GroupOptions) {
  // They are computers 1, 2 and 3, which most tests call home, away and office.
  const members = createGroup(3, cloud.url, options) as [Member, Member, Member];
  running.push(...members);
  return members;
}

const offline = () => Promise.reject(new Error("offline"));

test.each([
  ["still knows the old one", false],
  ["has heard of it", true],
])(
  "a computer removed while away learns it when its group is another by then and it %s",
  async (_name, knowsMerge) => {
    const [home, away, office] = startGroup();
    // Keeps the removal in the outbox while the group changes around it.
    home.fetch = offline;
    await home.node.remove(away.id);
    await flushControls(home.mesh);
    await home.node.rename(office.id, "Attic");
    // Of two groups the one with the smaller id gives its own.
    const newcomer = standaloneState(0);
    // The office has heard neither of the removal nor of the new name, so the state it merges
    // still counts the removed computer as a member.
    const { control } = office.disk.state;
    const localMember = control.members.find(({ deviceId }) => deviceId === office.id)!;
    const pairing = { localMember, remoteMember: memberOf(newcomer) };
    const merged = prepareGroupSyncMerge(office.disk.state, newcomer, pairing);
    // In the second case the removed computer has moved to the new group too before the notice
    // gets to it.
    for (const { node } of knowsMerge ? [home, away] : [home])
      await node.commitPairing(merged, memberOf(newcomer));
    expect(home.disk.state.control.groupId).toBe(newcomer.control.groupId);

    // After a restart the notice can only come from the stored journal.
    home.stop();
    home.start();
    home.fetch = fetch;
    await flushControls(home.mesh);
    expect(home.waiting).toEqual([]);
    // Home has made three changes by now, but just one record waits here for the removed computer.
    expect(await away.readNoticesOf(home)).toBe(1);
    expect(away.names).not.toContain("Computer 2");
  },
);

test("a removal that was never stored is told to nobody, and can be repeated", async () => {
  const [home, away, office] = startGroup();
  // This change is stored, so there is something to tell even though the removal after it fails.
  await home.node.rename(office.id, "Attic");
  home.beforeStateIsStored = () => Promise.reject(new Error("killed"));
  await expect(home.node.remove(away.id)).rejects.toThrow("killed");
  home.stop();
  home.beforeStateIsStored = async () => {};
  // Starts from the disk, which has the new name but not the removal.
  home.start();
  await flushControls(home.mesh);
  await away.readNoticesOf(home);
  // The new name has arrived and Computer 2 is still a member, so nothing of the failed removal
  // got out.
  expect(away.names).toEqual(["Computer 1", "Computer 2", "Attic"]);

  await home.node.remove(away.id);
  await flushControls(home.mesh);
  await away.readNoticesOf(home);
  await office.readNoticesOf(home);
  expect([away, office].map(({ names }) => names)).toEqual(Array(2).fill(["Computer 1", "Attic"]));
  expect(home.waiting).toEqual([]);
});

test("two flushes at once send each notice once; a mailbox that says later is left alone until then", async () => {
  const [home, , office] = startGroup();
  let requests = 0;
  let isBusy = true;
  home.fetch = (url, request) => {
    requests++;
    // Whatever header is asked for reads "100", so the mailbox wants to be left alone for 100
    // seconds.
    const later = { status: 429, headers: { get: () => "100" }, body: null };
    return isBusy ? Promise.resolve(later) : fetch(url, request);
  };
  await home.node.rename(office.id, "Attic");
  await Promise.all([flushControls(home.mesh), flushControls(home.mesh)]);
  // One for each of the two other computers; if the flushes didn't know of each other it would be
  // four.
  expect(requests).toBe(2);
  isBusy = false;
  // One second short of the wait, so this flush must send nothing.
  home.now += 99_000;
  await flushControls(home.mesh);
  expect(requests).toBe(2);
  // Now 129 seconds have gone by, and both notices are sent again: two requests more, four in all.
  home.now += 30_000;
  await Promise.all([flushControls(home.mesh), flushControls(home.mesh)]);
  expect(requests).toBe(4);
  expect(home.waiting).toEqual([]);
});

test("what is written in the notes stores no notice", async () => {
  const [home] = startGroup();
  const { document, history, deletedPinIds } = home.node.view;
  // The version goes up by one, and the active note has to be the changed live one as well.
  const written = { ...document, live: { ...document.live, text: "a" }, version: document.version + 1 };
  await home.node.updateDocument(document, { ...written, active: written.live }, history, deletedPinIds);
  // Shows that the text was really stored; without this, zero journal writes would prove nothing.
  expect(JSON.stringify(home.disk.state.document)).toContain('"text":"a"');
  expect(home.journalWrites).toBe(0);
});

test("a journal full of notices for former members keeps nobody from being removed", async () => {
  const [home, away, office] = startGroup();
  home.fetch = offline;
  await home.node.remove(away.id);
  const [removal] = home.waiting;
  // Copies of one real entry, each with a session of its own so that they count as notices for
  // different computers.
  const former = Array.from({ length: 128 }, (_, index) => {
    const { profile, ...route } = removal!.route;
    return {
      ...removal!,
      route: { ...route, profile: { ...profile, sessionId: `former-session-${index}` } },
    };
  });
  home.stop();
  // Only start reads the journal from the disk, so it is swapped while home is stopped.
  home.disk.journal = { ...home.disk.journal, controlOutbox: former };
  home.start();
  await home.node.remove(office.id);
  expect(home.names).toEqual(["Computer 1"]);
  // The notice for the office came on top of 128, so one of the former ones has made room for it.
  expect(home.waiting).toHaveLength(128);
  expect(home.waiting.at(-1)!.route.profile.remoteDeviceId).toBe(office.id);
});

test("of many who were removed and never come back each is called in its turn, and told only what it may lack", async () => {
  const device = await startTestDevice();
  // Without keys to the mailboxes, home has to reach the others over connections, for which it
  // needs a native device.
  const [home, away, office] = startGroup({ devices: [device], hasKeys: false });
  await home.node.remove(away.id);
  // The group was made by joining 1 with 2 and then 3. Computer 2 may have missed that second
  // merge and gets it along; computer 3 came with it and gets none.
  const told = home.waiting.map(({ notice }) => [notice!.recipient.deviceId, notice!.state.merges.length]);
  // It had joined before the other one did.
  expect(told).toEqual([
    [away.id, 1],
    [office.id, 0],
  ]);

  const [{ route, ...removal }] = home.waiting as [ControlOutboxEntry];
  const former = Array.from({ length: 20 }, (_, index) => {
    const profile = { ...route.profile, sessionId: `former-session-${index}` };
    return { ...removal, route: { ...route, profile } };
  });
  home.stop();
  home.disk.journal = { ...home.disk.journal, controlOutbox: former };
  home.start();
  const called = new Set<string>();
  // Eight new ones are called in each of the first two rounds, and the third gets to the remaining
  // four. The set adds up the rounds, because closeNotices ends the connections of each.
  for (const expected of [8, 16, 20]) {
    await flushControls(home.mesh);
    for (const sessionId of home.mesh.notices.connections.keys()) called.add(sessionId);
    expect(called.size).toBe(expected);
    closeNotices(home.mesh);
    home.now += 31_000;
  }

  // Calls former members once more, so that the office's notice comes while those are under way.
  await flushControls(home.mesh);
  await home.node.remove(home.id);
  await flushControls(home.mesh);
  const { sessionId } = home.routeTo(office).profile;
  expect(home.mesh.notices.connections.has(sessionId), "A member waits for none of them").toBe(true);
  device.close();
});

test("a reset waits for the members to hear of it, and not for those who were removed", async () => {
  const [home, away, office] = startGroup();
  home.fetch = offline;
  await home.node.remove(away.id);
  // The removal also has to reach the office, which is still a member, and nobody can be reached.
  await expect(prepareForDataReset(home.mesh, 0)).rejects.toThrow("Your local data has not been erased.");
  home.fetch = (url, request) => {
    // Requests for the office carry its peer name at the relay, which its own route to home holds.
    // The removed computer stays out of reach.
    const isForOffice = Object.values(request.headers).includes(
      office.routeTo(home).profile.relayAdmission.peer,
    );
    return isForOffice ? fetch(url, request) : offline();
  };
  await home.node.remove(home.id);
  await prepareForDataReset(home.mesh);
  // The reset went through although this notice is still undelivered.
  expect(home.waiting.map(({ route }) => route.profile.remoteDeviceId)).toEqual([away.id]);
  await office.readNoticesOf(home);
  expect(office.names).toEqual(["Computer 3"]);
});

test("a reset doesn't wait for a member who may never come back, when another one knows", async () => {
  const [home, away, office] = startGroup();
  const { peer } = office.routeTo(home).profile.relayAdmission;
  // Both others are members here, but only the office can be reached.
  home.fetch = (url, request) =>
    Object.values(request.headers).includes(peer) ? fetch(url, request) : offline();
  await home.node.remove(home.id);
  await prepareForDataReset(home.mesh);
  expect(home.waiting.map(({ route }) => route.profile.remoteDeviceId)).toEqual([away.id]);
});

test("a reset lets the notices arrive that are on their way when the first member knows", async () => {
  const [home, , office] = startGroup();
  const { peer } = office.routeTo(home).profile.relayAdmission;
  // Delivery to the office takes 300 ms longer, so the other computer knows first.
  home.fetch = async (url, request) => {
    if (Object.values(request.headers).includes(peer))
      await new Promise((resolve) => setTimeout(resolve, 300));
    return fetch(url, request);
  };
  await home.node.remove(home.id);
  await prepareForDataReset(home.mesh);
  // Had the reset ended with the first delivery, the notice for the office would still be here.
  expect(home.waiting).toEqual([]);
});

test("a reset tried again goes through as soon as one member knows, also when this computer goes on alone by then", async () => {
  const [home, away, office] = startGroup();
  const { peer } = office.routeTo(home).profile.relayAdmission;
  home.fetch = offline;
  await home.node.remove(home.id);
  await expect(prepareForDataReset(home.mesh, 0)).rejects.toThrow("Your local data has not been erased.");
  home.stop();
  // Goes by the state of the group being left, so it has to run before that state is replaced.
  home.disk.journal = retireGroupMeshJournal(home.disk.journal, home.disk.state);
  home.disk.state = standaloneState(1);
  home.start();
  home.fetch = (url, request) =>
    Object.values(request.headers).includes(peer) ? fetch(url, request) : offline();
  await prepareForDataReset(home.mesh);
  expect(home.waiting.map(({ route }) => route.profile.remoteDeviceId)).toEqual([away.id]);
});

test("a notice for one whose key never came waits for him at the relay, on a connection of its own", async () => {
  const devices = await Promise.all([1, 2, 3].map(() => startTestDevice()));
  const [home, away] = startGroup({ devices, hasKeys: false });
  await home.node.remove(away.id);
  await flushControls(home.mesh);
  // One for each of the two others, since neither has given a key.
  expect(home.mesh.notices.connections.size).toBe(2);

  const route = away.routeTo(home);
  // A Member doesn't link up by itself, so the test plays the receiving end: it connects to home
  // through the relay and answers by hand.
  const socket = new SecureClientSocket({
    native: away.device!.native,
    target: { mode: "peer", profile: route.profile },
    createRawSocket: away.mesh.options.createRawSocket,
    createMessageId,
  });
  const closed = new Promise<void>((resolve) => {
    socket.onclose = () => resolve();
  });
  socket.onopen = () => {
    const connection = socketConnection(socket, route.profile);
    connection.onMessage((message) => {
      if (!isMeshLinkMessage(message) || message.kind !== "control-notice") return;
      const { id, notice } = message;
      // The answer goes out only once the notice has been taken in. On failure the connection is
      // closed without one, which also lets the wait below end.
      receiveControlNotice(away.mesh, notice, route).then(
        () => connection.send({ protocol: MESH, kind: "control-notice-ack", id }),
        () => connection.close(),
      );
    });
  };
  await closed;
  expect(away.names).toEqual(["Computer 1", "Computer 3"]);
  // The acknowledged notice has left the outbox; the office never connected, so its own stays.
  expect(home.waiting.map(({ route: { profile } }) => profile.remoteDeviceId)).toEqual(["pc3"]);
  for (const device of devices) device.close();
});

type Change = (notice: GroupControlNotice) => unknown;
// Each case spoils one thing in a valid notice. The last column is the word the error must
// contain, which tells apart the two kinds of refusal.
test.each<[string, Change, string]>([
  [
    "from an earlier admission",
    (notice) => ({ ...notice, sender: { ...notice.sender, enrollmentId: "old" } }),
    "notice",
  ],
  ["from somebody else", (notice) => ({ ...notice, sender: notice.recipient }), "notice"],
  ["for somebody else", (notice) => ({ ...notice, recipient: notice.sender }), "notice"],
  [
    "for another key",
    ({ recipient, ...notice }) => {
      // A well-formed fingerprint, but of the sender's key instead of the recipient's.
      const { fingerprintBase64 } = notice.sender;
      return { ...notice, recipient: { ...recipient, fingerprintBase64 } };
    },
    "state",
  ],
  ["without a state", ({ state: _, ...notice }) => notice, "state"],
  ["of no group", (notice) => ({ ...notice, state: { ...notice.state, control: "group" } }), "state"],
  ["nothing at all", () => null, "notice"],
])("a notice %s is refused", async (_name, change, refused) => {
  const [home, away] = startGroup({ hasKeys: false });
  home.fetch = offline;
  await home.node.remove(away.id);
  const { notice } = home.waiting.find(({ route }) => route.profile.remoteDeviceId === away.id)!;
  const receive = (value: unknown) => receiveControlNotice(away.mesh, value, away.routeTo(home));
  await expect(receive(change(notice!))).rejects.toThrow(`Invalid secure control ${refused}.`);
  expect(away.names).toHaveLength(3);
  // The same notice unspoiled is accepted, so the refusal was due to the change alone, and it did
  // not block a later try.
  await receive(notice);
  expect(away.names).toHaveLength(2);
});
