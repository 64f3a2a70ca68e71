/*
 * Drives the handling of links between two computers of one group, from taking a link into use to
 * closing it. createPair builds the computers and routes but admits nothing, so each test chooses
 * which ends listen. Messages are either exchanged by two admitted ends or put in by say, and are
 * read back from the link's sent list. Time is moved by hand through the computer's now, or by
 * fake timers where a timeout matters.
 */
import { afterEach, describe, expect, test, vi } from "vitest";
import { save } from "../../../src/mesh/journal/saveJournal.js";
import { checkLinks } from "../../../src/mesh/links/checkLinks.js";
import { flushLinks } from "../../../src/mesh/links/closeLinks.js";
import { exchangeEndpointKey } from "../../../src/mesh/links/connections/endpointKeys.js";
import { MESH } from "../../../src/mesh/protocol.js";
import type { GroupMeshJournal } from "../../../src/mesh/records.js";
import { documentOf, emptyNote } from "../../group/support/computers.js";
import { createLink, type MemoryLink } from "../support/memoryLink.js";
import { mergeOf, profileOf, routesBetween } from "../support/records.js";
import { GroupComputer, groupOf, membersOf } from "./groupComputer.js";

const computers: GroupComputer[] = [];

afterEach(() => {
  for (const computer of computers.splice(0)) computer.close();
});

/** Two members, and the route between them. Neither calls the other one. */
function createPair(journal: Partial<GroupMeshJournal> = {}) {
  const members = membersOf(2);
  const state = groupOf(members);
  const routes = routesBetween(members[0]!, members[1]!);
  // Both start from the same group state, each with its own side of the route. Only the first gets
  // the extra journal fields, since spreading false adds nothing; they come after profiles and can
  // replace them.
  const pair = [0, 1].map(
    (index) =>
      new GroupComputer(members[index]!, state, {
        journal: { profiles: [routes[index]!], ...(index === 0 && journal) },
      }),
  ) as [GroupComputer, GroupComputer];
  computers.push(...pair);
  return { pair, routes, members, link: () => createLink(routes) };
}

const settle = async () => {
  // Each round lets the promise steps that are ready run, and twenty rounds leave room for
  // exchanges that go back and forth. Faking setImmediate would stall it.
  for (let turn = 0; turn < 20; turn++) await new Promise((resolve) => setImmediate(resolve));
};

const kinds = ({ sent }: MemoryLink) => sent.map((message) => (message as { kind: string }).kind);
/**
 * The message is handed to this end as if the other one had sent it, so it works without the far
 * end being admitted.
 */
const say = (link: MemoryLink, kind: string, fields: object = {}) =>
  link.receive({ protocol: MESH, kind, ...fields });

describe("taking a link into use", () => {
  test("happens once, and ends once", () => {
    const { pair, link } = createPair();
    const [local] = pair;
    const [connection] = link();
    const stop = local.admit(connection);
    expect(local.admit(connection)).toBe(stop);
    connection.close();
    // The link is already closed here. Calling stop as well must not report its end a second time.
    stop();
    expect(local.online).toEqual([true, false]);
    expect(local.mesh.links.connections.size).toBe(0);
  });

  test("is refused to strangers and after the end", () => {
    const { pair, members, link } = createPair();
    const [local] = pair;
    // The first two of the three are the pair's own members, so the third is one their group
    // doesn't know.
    const stranger = membersOf(3)[2]!;
    const [foreign] = createLink(routesBetween(members[0]!, stranger));
    expect(() => local.admit(foreign)).toThrow("This device is no longer a member of the group.");
    // The groups are one all the same, so that nobody is told of a failure who waits for that.
    local.admitPairing(foreign);
    local.close();
    const [late] = link();
    local.admit(late);
    expect([foreign.isOpen, late.isOpen, local.online]).toEqual([false, false, []]);
  });

  test("the mailboxes are read when a member's last link ends", () => {
    const { pair, link } = createPair();
    const [local] = pair;
    const links = [link()[0], link()[0]];
    for (const connection of links) local.admit(connection);
    links[0]!.close();
    expect(local.polls).toBe(0);
    links[1]!.close();
    expect(local.polls).toBe(1);
  });
});

describe("what comes on a link", () => {
  test("questions are answered, as long as they come from a member", async () => {
    const { pair, link, members } = createPair();
    const [local] = pair;
    const [connection] = link();
    local.admit(connection);
    await settle();
    const ask = (kind: string, fields?: object) => {
      // Emptying the list in place leaves just the answers to this question in it. It is returned
      // at once, so an answer has to be sent while the message is being received.
      connection.sent.length = 0;
      say(connection, kind, fields);
      return connection.sent;
    };
    const result = (requestId: string, ready: boolean) => [
      { protocol: MESH, kind: "ready-result", requestId, ready },
    ];
    expect(ask("ping")).toEqual([{ protocol: MESH, kind: "pong" }]);
    expect(ask("ready-probe", { requestId: "" })).toEqual(result("", true));
    expect(ask("ready-probe", { requestId: "x".repeat(257) })).toEqual([]);
    expect(ask("introduction-state-request")).toMatchObject([{ kind: "state", state: local.node.shared }]);
    local.isActive = false;
    expect(ask("ready-probe", { requestId: "id" })).toEqual(result("id", false));

    // A removed member gets no answer, yet his message still counts as a sign of life:
    // lastReceived moves to the new time.
    await local.node.remove(members[1]!.deviceId);
    local.now += 5000;
    expect(ask("ping")).toEqual([]);
    expect(local.mesh.links.connections.get(connection)?.lastReceived).toBe(local.now);
  });

  test("a link is asked every tick, and given up after 45 seconds of silence", async () => {
    const { pair, link } = createPair();
    const [local] = pair;
    const [connection] = link();
    local.admit(connection);
    // Silence of exactly 45,000 ms is still allowed; the one more millisecond below closes the
    // link.
    local.now += 45_000;
    checkLinks(local.mesh);
    expect(kinds(connection)).toContain("ping");
    local.now += 1;
    checkLinks(local.mesh);
    expect(connection.isOpen).toBe(false);
  });
});

test("who doesn't answer for five seconds counts as silent until he does, and his link stays", () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const { pair, link } = createPair();
  const [local] = pair;
  const [connection] = link();
  connection.other = undefined; // the test plays it
  local.admit(connection);
  checkLinks(local.mesh);
  // The answer arrives one millisecond before the timeout, so the 5000 ms that follow must pass
  // without a report.
  vi.advanceTimersByTime(4999);
  say(connection, "pong");
  vi.advanceTimersByTime(5000);
  expect(local.silent).toEqual([]);
  // Two ticks go unanswered, but silence is told once, not once for each tick.
  for (let tick = 0; tick < 2; tick++) {
    checkLinks(local.mesh);
    vi.advanceTimersByTime(5000);
  }
  expect(local.silent).toEqual([true]);
  say(connection, "pong");
  expect([local.silent, local.online]).toEqual([[true, false], [true]]);
  // Here the link ends while an answer is awaited. The count stays at two, so the timeout says
  // nothing about a link that is gone.
  checkLinks(local.mesh);
  connection.close();
  vi.advanceTimersByTime(5000);
  expect(local.silent).toHaveLength(2);
  vi.useRealTimers();
});

describe("the keys for notices", () => {
  test("reach the other end on every link until it has them, and never change", async () => {
    const { pair, link } = createPair();
    const [local, remote] = pair;
    const mailboxOf = ({ mesh }: GroupComputer) => mesh.journal.endpointMailboxes?.[0];
    const [near, far] = link();
    local.admit(near);
    await settle();
    // The other end wasn't listening yet.
    expect(kinds(near)).toEqual(expect.arrayContaining(["endpoint-mailbox-key"]));
    remote.admit(far);
    const exchange = () => exchangeEndpointKey(local.mesh, near);
    await exchange();
    await settle();
    // What one end sends with is what the other receives with, in both directions.
    expect(mailboxOf(local)?.sendKey).toBe(mailboxOf(remote)?.receiveKey);
    expect(mailboxOf(remote)?.sendKey).toBe(mailboxOf(local)?.receiveKey);

    const count = () => kinds(near).filter((kind) => kind === "endpoint-mailbox-key").length;
    const before = count();
    await exchange();
    expect(count()).toBe(before);

    const { sessionId, receiveKey } = mailboxOf(remote)!;
    // Changing the first character guarantees another key of the same length: one that starts with
    // A gets a B, and any other gets an A.
    const forged = `${receiveKey.startsWith("A") ? "B" : "A"}${receiveKey.slice(1)}`;
    near.sent.length = 0;
    say(near, "endpoint-mailbox-key", { sessionId, key: forged });
    await settle();
    expect(mailboxOf(local)?.sendKey).toBe(receiveKey);
    expect(near.sent).toEqual([]);

    const [second] = link();
    local.admit(second);
    await settle();
    // This acknowledgement doesn't carry the id of the key that was sent, so it settles nothing
    // and the key goes out again on this link.
    say(second, "endpoint-mailbox-key-ack", { sessionId, id: "0".repeat(64) });
    second.sent.length = 0;
    await exchangeEndpointKey(local.mesh, second);
    expect(kinds(second)).toEqual(["endpoint-mailbox-key"]);
  });
});

describe("after a pairing", () => {
  test("its link serves until the ordinary one has answered", async () => {
    const { pair, link, members } = createPair();
    const [local, remote] = pair;
    const [admission] = createLink([
      { ...routesBetween(members[0]!, members[1]!)[0], profile: profileOf(members[0]!, members[1]!) },
      routesBetween(members[0]!, members[1]!)[1],
    ]);
    local.admitPairing(admission);
    // An answer on the pairing's own link isn't enough to end it; it has to come on the ordinary
    // one.
    say(admission, "pong");
    expect(admission.isOpen).toBe(true);
    const [near, far] = link();
    local.admit(near);
    expect(admission.isOpen).toBe(true);
    remote.admit(far);
    say(near, "pong");
    expect([admission.isOpen, near.isOpen]).toEqual([false, true]);
  });

  test("a merge is done when the other end's state shows it, whoever didn't hear of it", async () => {
    const members = membersOf(2);
    const pending = mergeOf(2, { phase: "committed", remote: members[1]! });
    const merges = [{ receiptId: "receipt" }] as never;
    // The receipt id ties the merge to the other end's state: the merge is finished once
    // committedMergeIds there contains it.
    const merge = { ...pending, proposal: { ...pending.proposal, merges } };
    const { pair, link } = createPair();
    const [local] = pair;
    local.mesh.journal = { ...local.mesh.journal, pendingMerges: [merge] };
    const [first, second] = [link()[0], link()[0]];
    local.admit(first);
    local.admit(second);
    local.mesh.calls.reconcile();
    const requests = (connection: MemoryLink) =>
      kinds(connection).filter((kind) => kind === "introduction-state-request").length;
    expect([requests(first), requests(second)]).toEqual([1, 1]);
    // Still without a state after ten seconds, the link is asked again.
    local.now += 10_000;
    local.mesh.calls.reconcile();
    expect(requests(first)).toBe(2);

    const state = groupOf(members);
    const answer = (committedMergeIds: string[]) =>
      first.receive({
        protocol: "vantorel.group.v1",
        kind: "state",
        id: "answer",
        state: { ...state, control: { ...state.control, committedMergeIds } },
      });
    answer([]);
    expect(local.finished).toEqual([]);
    answer(["receipt"]);
    expect(local.finished).toEqual([merge.id]);
  });
});

test("a hundred typed letters store nothing in the journal and leave the links alone; whatever else is new doesn't", async () => {
  const { pair, link } = createPair();
  const [local, remote] = pair;
  const [near, far] = link();
  local.admit(near);
  remote.admit(far);
  await settle();
  local.mesh.calls.reconcile();
  // The spy takes the place of the property in calls, so it sees just what is called through
  // mesh.calls.
  const begin = vi.spyOn(local.mesh.calls, "ensureCompleteMesh");
  // The writes are counted after settling, so what the links stored on admission isn't blamed on
  // the typing.
  const writes = local.writes + remote.writes;
  let document = documentOf(emptyNote("live"));
  for (let letters = 1; letters <= 100; letters++) {
    const next = documentOf(emptyNote("live", { text: "x".repeat(letters), updatedAt: letters }));
    await local.node.updateDocument(document, next, [], []);
    document = next;
  }
  await settle();
  // Without this the counts below would also hold if no letter had ever left the first computer.
  expect(JSON.stringify(remote.node.view)).toContain("x".repeat(100));
  expect([begin.mock.calls.length, local.writes + remote.writes]).toEqual([0, writes]);
  await local.node.rename(local.member.deviceId, "Study");
  expect(begin).toHaveBeenCalledTimes(1);
  await save(local.mesh, (journal) => ({ ...journal, receivedDeliveryIds: ["new"] }));
  await local.node.updateDocument(document, documentOf(emptyNote("live")), [], []);
  expect(begin).toHaveBeenCalledTimes(2);
});

test("closing waits for what is under way, but not for a link that is stuck", async () => {
  const { pair, link } = createPair();
  const [local] = pair;
  const [connection] = link();
  local.admit(connection);
  vi.useFakeTimers();
  // The mesh counts as closed but its link is still open, so the probe below is answered, with
  // ready false.
  local.mesh.isClosed = true;
  try {
    const flushed = flushLinks(local.mesh);
    await vi.advanceTimersByTimeAsync(1499);
    // flushed stands first, so it would win the race had it already resolved; "waiting" shows that
    // it hasn't at 1499 ms. One more millisecond ends the wait.
    await expect(Promise.race([flushed, "waiting"])).resolves.toBe("waiting");
    say(connection, "ready-probe", { requestId: "id" });
    expect(connection.sent.at(-1)).toMatchObject({ kind: "ready-result", ready: false });
    await vi.advanceTimersByTimeAsync(1);
    await flushed;
  } finally {
    vi.useRealTimers();
  }
});
