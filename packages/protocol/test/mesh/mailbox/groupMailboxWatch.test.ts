/*
 * Tests the watch that keeps a socket to the relay and learns from it when a mailbox should be
 * read. The first test uses a real relay and counts the requests; the others use createWatch,
 * whose sockets and clock are moved by hand. Nothing happens there by itself: time passes only
 * through the clock, and the watch acts on it when tick is called.
 */
import { randomBytes } from "node:crypto";
import { createCloudRelay } from "@vantorel/cloud-relay";
import { expect, test } from "vitest";
import { GroupMailboxWatch } from "../../../src/mesh/mailbox/groupMailboxWatch.js";
import { sealGroupMailbox } from "../../../src/mesh/mailbox/mailboxRecord.js";
import { createMailboxClient, publishGroupMailbox } from "../../../src/mesh/mailbox/mailboxRequests.js";
import type { RawSocket, RawSocketEvents } from "../../../src/v2/wire/rawSocket.js";
import { standaloneState } from "../../group/support/computers.js";
import { createRawSocket } from "../../v2/support/caller.js";
import { memberOf, profileOf, secret } from "../support/records.js";

const CHANGED = "vantorel.mailbox.changed.v1";
const PEER_PRESENT = "vantorel.mailbox.peer-present.v1";
const HEARTBEAT_ANSWER = "vantorel.relay.heartbeat-ack.v1";

const profile = (relayUrl = "wss://relay.example/v2/connect") =>
  profileOf(memberOf(standaloneState(0)), memberOf(standaloneState(1)), { relayUrl });

test("a mailbox is read when something has come, and a record is offered until it is taken in", async () => {
  const cloud = await createCloudRelay({ port: 0 });
  const mailbox = profile(cloud.url);
  let reads = 0;
  let wake = () => {};
  // onChange wakes the promise made last, so this must be called before the step whose change is
  // awaited.
  const changes = () => new Promise<void>((resolve) => (wake = resolve));
  const watch = new GroupMailboxWatch({
    profile: mailbox,
    client: createMailboxClient((url, request) => {
      reads++;
      return fetch(url, request);
    }),
    createRawSocket,
    onChange: () => wake(),
  });
  const offered: string[] = [];
  const consume = (isTaken: boolean) =>
    watch.consume(async ({ id }) => {
      offered.push(id);
      return isTaken;
    });

  // The first tick opens the socket, and that alone reports a change, as something may have come
  // earlier. The first consume then reads an empty mailbox, and the second finds no reason to read
  // again.
  const opened = changes();
  watch.tick();
  await opened;
  await consume(true);
  await consume(true);
  expect([reads, offered]).toEqual([1, []]);

  const stored = changes();
  const record = sealGroupMailbox("news", secret(), "", randomBytes);
  // Published through a client of its own, so that this request is not among the counted reads.
  await publishGroupMailbox(mailbox, mailbox.relayAdmission.peer, record, createMailboxClient(fetch));
  await stored;
  // The refused record is offered again without another read, then taken, and the third round
  // offers nothing: one more read, two offers.
  for (const isTaken of [false, true, true]) await consume(isTaken);
  expect([reads, offered]).toEqual([2, [record.id, record.id]]);
  watch.close();
  await cloud.close();
});

/** A watch whose sockets say what the test wants, at the test's own time. */
function createWatch() {
  const sockets: { say(text: string): void; isClosed: boolean; sent: unknown[] }[] = [];
  const clock = { now: 1_000_000, hints: 0 };
  const createSocket = (): RawSocket => {
    const listeners: ((event: RawSocketEvents["message"]) => void)[] = [];
    const log = {
      // Calls the listeners directly, so the watch has dealt with the message before say returns.
      say: (data: string) => {
        for (const listener of listeners) listener({ data });
      },
      isClosed: false,
      sent: [] as unknown[],
    };
    sockets.push(log);
    return {
      binaryType: "",
      readyState: 1,
      send: (data) => log.sent.push(data),
      close() {
        log.isClosed = true;
      },
      addEventListener(type, listener) {
        if (type === "message") listeners.push(listener as (typeof listeners)[number]);
      },
      removeEventListener() {},
    };
  };
  // The client's requests fail, so only the sockets matter here. The client also brings the clock
  // by which the watch measures its waits.
  const watch = new GroupMailboxWatch({
    profile: profile(),
    client: createMailboxClient(
      () => Promise.reject(new Error("offline")),
      () => clock.now,
    ),
    createRawSocket: createSocket,
    onChange() {},
    onPeerAvailable: () => clock.hints++,
  });
  const tickAfter = (milliseconds: number) => {
    clock.now += milliseconds;
    watch.tick();
  };
  return { watch, sockets, clock, tickAfter };
}

test("a relay that doesn't answer is called less and less often, until the network changes", () => {
  const { watch, sockets, tickAfter } = createWatch();
  watch.tick();
  // The pause doubles from 5 seconds up to 160; the next would be 320 but is held at 300. A socket
  // that stays silent is kept for 15,000 ms and closed one millisecond later, and the pause runs
  // from there.
  for (const seconds of [5, 10, 20, 40, 80, 160, 300, 300]) {
    const { length } = sockets;
    tickAfter(15_000);
    expect(sockets.at(-1)!.isClosed).toBe(false);
    tickAfter(1);
    expect(sockets.at(-1)!.isClosed).toBe(true);
    tickAfter(seconds * 1000 - 1);
    expect(sockets).toHaveLength(length);
    tickAfter(1);
    expect(sockets).toHaveLength(length + 1);
  }
  const { length } = sockets;
  // The last socket has only just been opened, yet a new one comes at once, without a tick and
  // without the pause of 300 seconds.
  watch.networkChanged();
  expect(sockets).toHaveLength(length + 1);
  watch.close();
  expect(sockets.every(({ isClosed }) => isClosed)).toBe(true);
});

test("a socket lives as long as the relay answers, and hints at the other end are rare", () => {
  const { sockets, clock, tickAfter } = createWatch();
  tickAfter(0);
  const [socket] = sockets;
  socket!.say(CHANGED);
  // Each tick after 45 seconds of silence sends one heartbeat, and the answer keeps the socket for
  // another round, hence five in all.
  for (let answers = 0; answers < 5; answers++) {
    tickAfter(45_000);
    socket!.say(HEARTBEAT_ANSWER);
  }
  expect(socket!.sent).toEqual(Array(5).fill("vantorel.relay.heartbeat.v1"));
  // The hints come at 0, 10 and 30 seconds. The second is too close to the first and is dropped,
  // the third counts again.
  for (const milliseconds of [0, 10_000, 20_000]) {
    clock.now += milliseconds;
    socket!.say(PEER_PRESENT);
  }
  expect(clock.hints).toBe(2);
  // That was no sign of life of this mailbox.
  tickAfter(15_001);
  // 30,000 ms passed with the hints and 15,001 after them, so the last answer is 45,001 ms old.
  // The rounds above survived exactly 45,000.
  expect(socket!.isClosed).toBe(true);
});
