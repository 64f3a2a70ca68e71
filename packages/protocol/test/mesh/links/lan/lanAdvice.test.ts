/*
 * Shows what an advice of local addresses changes: the stored addresses of a member, and the call
 * under way in the local network. Handshakes here never finish, so a peer stays at its first step
 * and can be compared by identity. Advice is fed in by advise; incoming calls go to
 * acceptLanSocket with a fake socket. The last test covers when a local link lets the cloud one
 * go.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { GroupControlMember, GroupSyncState } from "../../../../src/group/index.js";
import { admit } from "../../../../src/mesh/links/connections/admit.js";
import {
  acceptLanSocket,
  mayDialLan,
  receiveLanMessage,
  retireCloudForLan,
} from "../../../../src/mesh/links/lan/index.js";
import { MESH } from "../../../../src/mesh/protocol.js";
import type { VantorelNativeCrypto } from "../../../../src/v2/crypto/nativeCryptoTypes.js";
import { fingerprint } from "../../../group/support/computers.js";
import { FakeSocket } from "../../../v2/support/fakeSocket.js";
import { MemoryLink } from "../../support/memoryLink.js";
import { mergeOf, profileOf } from "../../support/records.js";
import { createPair, type LanComputer } from "./lanComputer.js";

const [HOME, OFFICE] = ["ws://192.168.0.2:8787/sync/v2", "ws://10.0.0.2:8787/sync/v2"];

/** Devices whose handshakes never get anywhere. */
const devices = [1, 2].map((index) => ({
  native: { status: () => new Promise(() => {}) } as unknown as VantorelNativeCrypto,
  fingerprintBase64: fingerprint(index),
}));

/** The second one is the one that calls. */
let pair: [LanComputer, LanComputer];

beforeEach(async () => {
  pair = await createPair(devices);
});
afterEach(() => {
  for (const computer of pair) computer.close();
});

/** The group with other members. */
const withMembers = (
  state: GroupSyncState,
  change: (member: GroupControlMember) => GroupControlMember[],
): GroupSyncState => ({
  ...state,
  control: { ...state.control, members: state.control.members.flatMap(change) },
});

/**
 * A link is admitted just to carry the message and stopped again afterwards. fields come last, so
 * a test can replace the session or the enrollment. Waiting for the writes matters, since the
 * journal is compared right after this returns.
 */
async function advise(computer: LanComputer, urls: string[], fields: object = {}): Promise<void> {
  const { mesh, route, sessionId } = computer;
  const link = new MemoryLink(route.profile);
  const stop = admit(mesh, link);
  const enrollmentId = route.remoteEnrollmentId;
  receiveLanMessage(mesh, link, {
    protocol: MESH,
    kind: "lan-endpoints",
    sessionId,
    enrollmentId,
    urls,
    ...fields,
  });
  stop();
  await mesh.writes.settled();
}

const storedUrls = ({ mesh }: LanComputer) => mesh.journal.profiles[0]!.profile.lanUrls;

test("each new advice starts the call anew, and the same one leaves it alone", async () => {
  const caller = pair[1];
  // HOME is given twice and kept once: three addresses come in, two are used and stored, in the
  // order of their first mention.
  await advise(caller, [HOME, OFFICE, HOME]);
  const first = caller.lanPeer!;
  expect([first.route.profile.lanUrls, storedUrls(caller)]).toEqual([
    [HOME, OFFICE],
    [HOME, OFFICE],
  ]);
  await advise(caller, [HOME, OFFICE]);
  expect(caller.lanPeer).toBe(first);
  // The same two addresses in another order count as new advice. The old socket is then closed,
  // which is what readyState 3 means.
  await advise(caller, [OFFICE, HOME]);
  expect(caller.lanPeer!.route.profile.lanUrls).toEqual([OFFICE, HOME]);
  expect(first.socket.readyState).toBe(3);
  await advise(caller, []);
  expect([caller.lanPeer, storedUrls(caller)]).toEqual([undefined, []]);
});

test.each([
  ["another session", { sessionId: "s".repeat(43) }],
  ["a former enrollment", { enrollmentId: "pc1/0" }],
])("an advice for %s is not followed", async (_, fields) => {
  await advise(pair[1], [HOME], fields);
  expect([pair[1].lanPeer, storedUrls(pair[1])]).toEqual([undefined, []]);
});

test("the first advice doesn't cut off the member that is calling; a change of address does", async () => {
  const called = pair[0];
  expect(acceptLanSocket(called.mesh, called.sessionId, new FakeSocket())).toBe(true);
  const call = called.lanPeer;
  // This first advice leaves the accepted call alone. The second one replaces HOME by OFFICE, and
  // the peer goes.
  await advise(called, [HOME]);
  expect(called.lanPeer).toBe(call);
  await advise(called, [OFFICE]);
  expect(called.lanPeer).toBeUndefined();
});

// Each case spoils one condition for a call like the one that the test above shows being accepted.
test.each<[string, (called: LanComputer) => void]>([
  [
    "for a session that nobody knows",
    ({ mesh }) => Object.assign(mesh, { journal: { ...mesh.journal, profiles: [] } }),
  ],
  [
    "of a removed member",
    (called) => {
      // An empty array makes flatMap leave the member out, so pc2 is gone and the other stays.
      called.state = withMembers(called.state, (member) => (member.deviceId === "pc2" ? [] : [member]));
    },
  ],
  [
    "while another one is being proven",
    ({ mesh, sessionId }) => acceptLanSocket(mesh, sessionId, new FakeSocket()),
  ],
  ["when the mesh is closed", ({ mesh }) => Object.assign(mesh, { isClosed: true })],
  [
    "when no calls are taken",
    ({ mesh }) => Object.assign(mesh, { options: { ...mesh.options, lanUrls: [] } }),
  ],
])("a call %s is refused", (_, prepare) => {
  const [called] = pair;
  prepare(called);
  // Read after prepare, because one case leaves a peer behind: that earlier call must survive the
  // refusal of the second.
  const before = called.lanPeer;
  expect(acceptLanSocket(called.mesh, called.sessionId, new FakeSocket())).toBe(false);
  expect(called.lanPeer).toBe(before);
});

test("phones are never called, whatever they advise", () => {
  const { mesh, route, state } = pair[1];
  const advised = { ...route, profile: { ...route.profile, lanUrls: [HOME] } };
  // The same route is allowed here, so it is the device kind alone that makes the difference
  // below.
  expect(mayDialLan(mesh, advised)).toBe(true);
  const { members } = withMembers(state, (member) => [{ ...member, deviceKind: "mobile" }]).control;
  expect(mayDialLan(mesh, advised, members)).toBe(false);
});

test("the connection on which two groups become one outlives the cloud until they are", async () => {
  const [{ mesh, route, state, sessionId }] = pair;
  const [local, remote] = state.control.members as [GroupControlMember, GroupControlMember];
  const pairing = new MemoryLink(profileOf(local, remote));
  const removePeer = vi.fn();
  admit(mesh, pairing, "cloud", true);
  mesh.pairing.listener = { removePeer } as unknown as typeof mesh.pairing.listener;
  // readyState 1 means open, and the peer is marked as opened and ready at the far end, so the
  // local link looks complete. Only the pending merge is left to hold the cloud link.
  const socket = { readyState: 1, close() {} };
  const peer = { route, socket, admissionId: "", opened: true, remoteReady: true };
  mesh.links.lanPeers.set(sessionId, peer as never);

  const { journal } = mesh;
  mesh.journal = { ...journal, pendingMerges: [{ ...mergeOf(2), remote }] };
  retireCloudForLan(mesh, route);
  expect([pairing.isOpen, removePeer.mock.calls]).toEqual([true, []]);
  // With the former journal back, no merge is pending. The same call now closes the pairing's link
  // and takes its session from the listener, once.
  mesh.journal = journal;
  retireCloudForLan(mesh, route);
  expect([pairing.isOpen, removePeer.mock.calls]).toEqual([false, [[pairing.profile.sessionId]]]);
});
