/*
 * Times one typed letter from node to node over an encrypted local socket and compares it with
 * sending the whole state through the same channel. Two simulated desktops sit on the two ends of
 * one WebSocket, each behind a small connection adapter that seals, sends and hands out messages.
 * The whole state is measured first, while nothing else reads from the channel. Only then are the
 * nodes attached, brought up to date and typed into.
 */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { measure, median, ratio } from "@vantorel/testing";
import { startTestDevice } from "@vantorel/testing/nativeCrypto";
import { afterAll, beforeAll, expect, test } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import type { ReplicaConnection } from "../src/group/channel/index.js";
import type { SecureJsonSession } from "../src/v2/index.js";
import { createGroupStates, Desktop } from "../test/group/channel/support/desktop.js";
import { documentOf, emptyNote } from "../test/group/support/computers.js";
import {
  answerAgain,
  callAgain,
  openSession,
  receiveMessage,
  sendRecords,
} from "../test/v2/support/device.js";
import { type Link, linkOver } from "../test/v2/support/link.js";

/** Computers run for days: the first letters take twice the time, and what is measured is their way. */
const LETTERS_UNTIL_COMPILED = 200;

let server: WebSocketServer;
let links: [Link, Link];

beforeAll(async () => {
  // Port 0 lets the system choose a free port. Compression is off, since it would distort the
  // comparison of a small message with a large one.
  server = new WebSocketServer({ host: "127.0.0.1", port: 0, perMessageDeflate: false });
  await once(server, "listening");
  // Both waits are set up before they are awaited: the socket may open while the server's side is
  // still being waited for, and a late listener would miss that.
  const arrival = once(server, "connection");
  const socket = new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`);
  const opening = once(socket, "open");
  // Index 0 is the calling end and index 1 the server's; the handshake below relies on this order.
  links = [linkOver(socket), linkOver((await arrival)[0] as WebSocket)];
  await opening;
});

afterAll(() => {
  // Closing the server alone would leave the connected sockets open.
  for (const client of server.clients) client.terminate();
  server.close();
});

/**
 * A link with the session that encrypts over it. The two belong together: records sealed by one
 * session can be read only by its counterpart at the other end.
 */
interface SealedEnd {
  readonly link: Link;
  readonly session: SecureJsonSession;
}

const seal = async ({ link, session }: SealedEnd, value: unknown) =>
  sendRecords(link, await session.sealApplication(value));

/** One end as the node takes it. Everything that arrives goes to whoever listens. */
function connect(end: SealedEnd, remote: Desktop, sent: unknown[]): ReplicaConnection {
  const handlers = new Set<(value: unknown) => void>();
  // The tail of the send queue. Sealing is asynchronous, and each message waits for the one
  // before, so they leave in the order of the calls. After a failure the later sends are rejected
  // too.
  let last = Promise.resolve();
  const listen = async () => {
    for (;;) {
      const value = await receiveMessage(end.link, end.session);
      for (const handler of handlers) handler(value);
    }
  };
  // The loop ends only when receiving fails, as it does once the socket is gone; that is the
  // normal end here and no error of the test.
  listen().catch(() => {});
  return {
    remoteDeviceId: remote.deviceId,
    remoteFingerprintBase64: remote.fingerprintBase64,
    send(value) {
      // Noted before sealing, so the size read later is that of the plain message.
      sent.push(value);
      last = last.then(() => seal(end, value));
      return last;
    },
    onMessage(handler) {
      handlers.add(handler);
      return () => void handlers.delete(handler);
    },
    // Neither end is ever reported as closed, and `close` leaves the link open: the sockets belong
    // to `afterAll`.
    onClose: () => () => {},
    close() {},
  };
}

test("a letter reaches the other computer's 500 pins sooner than the channel would bring the whole state", async () => {
  const [phone, desktop] = await Promise.all([startTestDevice(), startTestDevice()]);
  // Each side of the handshake waits for frames from the other, so both have to run at once.
  const channels = await Promise.all([
    callAgain(phone, links[0], desktop.fingerprintBase64),
    answerAgain(desktop, links[1], phone.fingerprintBase64),
  ]);
  const ends = channels.map((channel, index) => ({ link: links[index]!, session: openSession(channel) })) as [
    SealedEnd,
    SealedEnd,
  ];
  const pins = Array.from({ length: 500 }, (_, index) =>
    emptyNote(`pin-${index}`, {
      text: "Some words. ".repeat(20),
      createdAt: index + 1,
      updatedAt: index + 1,
    }),
  );
  const states = createGroupStates(2, documentOf(emptyNote("live", { text: "Milk" }), pins));
  const [one, two] = states.map((state, index) => new Desktop(index, state)) as [Desktop, Desktop];

  // One message from end 0 to end 1, without nodes. It must run before `connect`, whose loop would
  // otherwise take the messages from the same link.
  const bare = async (value: unknown) => {
    await seal(ends[0], value);
    await receiveMessage(ends[1].link, ends[1].session);
  };
  const whole = median(await measure(20, () => bare(states[0])));

  const sent: unknown[] = [];
  one.node.attach(connect(ends[0], two, sent));
  two.node.attach(connect(ends[1], one, []));
  const signal = new AbortController().signal;
  // Both nodes first send what attaching set off; otherwise the first letters would share the
  // channel with that exchange.
  await one.node.waitForOutbound(signal);
  await two.node.waitForOutbound(signal);
  const typeLetter = async () => {
    await one.typeLive((text) => `${text}x`);
    // The letter counts as arrived when the other document shows it. `setImmediate` lets the event
    // loop handle the sockets between two looks, which a chain of resolved promises would not.
    while (two.room.document.live.text !== one.room.document.live.text)
      await new Promise((resolve) => setImmediate(resolve));
  };
  const typing = await measure(40, typeLetter, LETTERS_UNTIL_COMPILED);
  const bytes = JSON.stringify(sent.at(-1)).length;
  console.log(`the last message had ${bytes} bytes`);
  expect(ratio("A letter from node to node against the sealed state", median(typing), whole, 1)).toBeLessThan(
    1,
  );
  one.node.close();
  two.node.close();
  for (const device of [phone, desktop]) device.close();
});
