/*
 * Tests the channel that keeps one state equal on several computers, here a list of words that
 * merges as a union. Two members are linked to each other, or callByHand lets the test play the
 * peer and send single messages, while sent records what the channel answers. Time moves only by
 * the manual clock, and persist and whenSafe can be held back or made to fail, which shows what
 * the channel sends before, during and after a slow or failed write.
 */
import { ManualClock } from "@vantorel/testing";
import { expect, test } from "vitest";
import { GROUP_PROTOCOL, GroupReplicaChannel } from "../../../src/group/channel/index.js";
import { createLink, type Identity, settle } from "./support/links.js";

interface Words {
  readonly words: readonly string[];
  /** So much that a difference is worth it. */
  readonly title?: string;
}

/** Two such states are more than the largest message. */
const MAX_BYTES = 9 * 1024 * 1024;
const START: Words = { title: "long".repeat(500), words: [] };
/**
 * A sorted union gives the same list in whatever order changes arrive and however often one is
 * repeated, so members can be compared with toEqual.
 */
const add =
  (...words: string[]) =>
  (state: Words): Words => ({ ...state, words: [...new Set([...state.words, ...words])].sort() });

/** A computer that shares a list of words. */
class Member implements Identity {
  readonly fingerprintBase64 = "AAAA";
  readonly clock = new ManualClock();
  readonly errors: string[] = [];
  /**
   * This and whenSafe are looked up anew at every call, so a test can replace them after the
   * channel has been built.
   */
  persist: (state: Words) => void | Promise<void> = () => {};
  whenSafe: (() => Promise<void>) | undefined;
  private count = 0;
  /**
   * Has to come after the clock, since clock.now is read while the channel is being built.
   */
  readonly channel = new GroupReplicaChannel<Words>({
    initialState: START,
    createId: () => `${this.deviceId}-${++this.count}`,
    validate: (state) => Array.isArray((state as Words | undefined)?.words),
    merge: (current, offered) => add(...offered.words)(current),
    persist: (state) => this.persist(state),
    whenSafe: () => this.whenSafe?.(),
    onState: () => {},
    onError: (error) => this.errors.push(error.message),
    now: this.clock.now,
    maxMessageBytes: MAX_BYTES,
  });

  constructor(readonly deviceId: string) {}
}

const kindsOf = (messages: readonly Record<string, unknown>[]) => messages.map(({ kind }) => kind);

/** A link whose other end is the test. */
function callByHand(member: Member) {
  const [end, hand] = createLink(member, { deviceId: "hand", fingerprintBase64: "BBBB" });
  member.channel.attach(end);
  const send = (kind: string, id: string, fields: object = {}) =>
    hand.send({ protocol: GROUP_PROTOCOL, kind, id, ...fields });
  // The list sent is the link's own and goes on growing, so a test can read it again after each
  // step.
  return { sent: end.sent, send };
}

test("a change goes out as a difference, counts as received once it is stored, and isn't sent back", async () => {
  const [one, two] = [new Member("one"), new Member("two")];
  const ends = createLink(one, two);
  one.channel.attach(ends[0]);
  two.channel.attach(ends[1]);
  await settle();
  // Drops the messages of the first greeting, so that the lists below hold just what the change
  // causes. The arrays are emptied in place because the links go on writing to them.
  for (const { sent } of ends) sent.length = 0;

  let store = () => {};
  // Storing now hangs until store is called.
  two.persist = () => new Promise<void>((resolve) => (store = resolve));
  await one.channel.mutate(add("new"));
  let hasArrived = false;
  const arrival = one.channel.waitForOutbound(new AbortController().signal).then(() => (hasArrived = true));
  await settle();
  expect(kindsOf(ends[0].sent)).toEqual(["delta"]);
  // The difference has arrived, but as long as it isn't stored, two neither shows it nor
  // acknowledges it, and one goes on waiting.
  expect([ends[1].sent, two.channel.current, hasArrived]).toEqual([[], START, false]);

  store();
  await arrival;
  await settle();
  expect(two.channel.current).toEqual(one.channel.current);
  // Nothing but the ack: a state that came from a peer must not go back to it as a change of its
  // own.
  expect(kindsOf(ends[1].sent)).toEqual(["ack"]);
});

test("a difference from a state that is gone is answered with a request for all, twice in 15 seconds", async () => {
  const member = new Member("one");
  const { sent, send } = callByHand(member);
  const sendDelta = (id: string) => send("delta", id, { baseId: "gone", patch: [] });
  // Comes before any hello and gets no answer.
  await sendDelta("too early");
  await send("hello", "hello", { state: START, capabilities: ["state-delta.v1"] });
  // The repeated "a" isn't answered a second time, and "c" would be the third request within 15
  // seconds. Once these have passed, "d" is answered again.
  for (const id of ["a", "a", "b", "c"]) await sendDelta(id);
  await settle();
  member.clock.advance(15_000);
  await sendDelta("d");
  await settle();
  expect(sent.filter(({ kind }) => kind === "resync").map(({ id }) => id)).toEqual(["a", "b", "d"]);
});

test("two differences may start from one state, however large that is", async () => {
  const member = new Member("one");
  const { sent, send } = callByHand(member);
  // Leaves 100 characters below the limit, enough for the words but not for a second copy of the
  // title.
  const state = { title: "x".repeat(MAX_BYTES - 100), words: [] };
  await send("hello", "hello", { state, capabilities: ["state-delta.v1"] });
  // Both name "hello" as their base, so that state has to be kept even after "a" has been applied
  // and the current state has moved on.
  for (const word of ["a", "b"])
    await send("delta", word, { baseId: "hello", patch: [{ op: "set", path: ["words"], value: [word] }] });
  await settle();
  expect(sent.filter(({ kind }) => kind === "ack").map(({ id }) => id)).toEqual(["hello", "a", "b"]);
});

test("whoever has lost the state that a difference starts from gets all of it", async () => {
  const member = new Member("one");
  const { sent, send } = callByHand(member);
  const answer = { capabilities: ["state-delta.v1"], deltaBase: true };
  // Acknowledges the channel's hello and says that its state can serve as a base, which is why the
  // next change goes out as a delta.
  await send("ack", sent[0]!.id as string, answer);
  await settle();
  await member.channel.mutate(add("new"));
  // Names the delta just sent; the answer is a full state instead of another difference.
  await send("resync", sent.at(-1)!.id as string);
  await settle();
  expect(kindsOf(sent)).toEqual(["hello", "delta", "state"]);
  expect(sent.at(-1)!.state).toEqual(member.channel.current);
});

test("a silent computer gets two offers, and the next one after 15 seconds", async () => {
  const member = new Member("one");
  const { sent } = callByHand(member);
  for (const word of ["a", "b", "c"]) await member.channel.mutate(add(word));
  member.clock.advance(14_999);
  member.channel.refresh();
  // The hello and the state with "a" are the two offers. The changes "b" and "c" wait, and a
  // refresh one millisecond too early sends nothing.
  expect(kindsOf(sent)).toEqual(["hello", "state"]);
  member.clock.advance(1);
  member.channel.refresh();
  // What goes out then is the newest state with all three words, not the offers that were held
  // back.
  expect(sent.at(-1)!.state).toEqual(member.channel.current);
});

// The three cases fail at different steps: the state is invalid, it is too large, or storing it
// throws.
test.each<[string, unknown, (state: Words) => void]>([
  ["Invalid replicated group state.", {}, () => {}],
  ["Sync storage is full. Your data was kept.", { words: ["x".repeat(MAX_BYTES)] }, () => {}],
  [
    "The disk is full.",
    { words: [] },
    () => {
      throw new Error("The disk is full.");
    },
  ],
])("%s All stays as it was, and the next change goes through", async (message, next, persist) => {
  const member = new Member("one");
  member.persist = persist;
  await expect(member.channel.mutate(() => next as Words)).rejects.toThrow(message);
  // The new state may be taken over only once it has been stored. Otherwise a failed write would
  // leave the channel ahead of the disk.
  expect([member.channel.current, member.channel.revision]).toEqual([START, 0]);
  member.persist = () => {};
  await member.channel.mutate(add("new"));
  // The revision is 1 and not 2, as the failed attempt doesn't count.
  expect(member.channel.revision).toBe(1);
});

test("whoever asks again while a computer's disk doesn't answer hears so, and is answered when it does", async () => {
  const member = new Member("one");
  const { sent, send } = callByHand(member);
  let answer = () => {};
  // Stays open until answer is called, like a disk that hangs.
  const isSafe = new Promise<void>((resolve) => (answer = resolve));
  member.whenSafe = () => isSafe;
  await send("state", "first", { state: add("new")(START) });
  await settle();
  // The channel's own hello is all that went out; "first" gets neither an ack nor an error yet.
  expect(kindsOf(sent)).toEqual(["hello"]);
  member.clock.advance(15_000);
  await send("state", "again", { state: add("new")(START) });
  await settle();
  const message = "ETIMEDOUT: the disk doesn't answer";
  expect(sent.at(-1)).toMatchObject({ kind: "error", id: "again", message });
  answer();
  await settle();
  // The error concerned "again" alone. The first request was still pending and gets its ack as
  // soon as the disk answers.
  expect(sent.at(-1)).toMatchObject({ kind: "ack", id: "first" });
  await send("state", "later", { state: add("new")(START) });
  await settle();
  expect(sent.at(-1)).toMatchObject({ kind: "ack", id: "later" });
});

test("what was written while the disk was busy goes out as one change", async () => {
  const member = new Member("one");
  const { sent } = callByHand(member);
  const waiting: (() => void)[] = [];
  // Each call gets a promise of its own, and all of them are released together below.
  member.whenSafe = () => new Promise((resolve) => waiting.push(resolve));
  for (const word of ["a", "b", "c"]) await member.channel.mutate(add(word));
  expect(kindsOf(sent)).toEqual(["hello"]);
  for (const tell of waiting) tell();
  await settle();
  // One message for three changes: the state is read when it is sent, so it already holds "a", "b"
  // and "c".
  expect(sent.slice(1)).toMatchObject([{ kind: "state", state: member.channel.current }]);
});

test("what a peer offers in vain is answered with the reason, and one without a fingerprint isn't taken", async () => {
  const member = new Member("one");
  const { sent, send } = callByHand(member);
  await send("state", "bad", { state: {} });
  await settle();
  const message = "This device sent an unsupported group. Both groups were kept.";
  expect(sent.at(-1)).toMatchObject({ kind: "error", id: "bad", message });
  // The reason goes to the peer and to this computer's own error handler.
  expect(member.errors).toEqual([message]);

  const [end] = createLink(member, { deviceId: "nobody", fingerprintBase64: "" });
  member.channel.attach(end);
  // The link is closed at once, before even a hello with the state goes out.
  expect([end.isOpen, end.sent]).toEqual([false, []]);
});
