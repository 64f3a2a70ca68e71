/*
 * Puts a running relay, and some of its parts alone, under clients that stop reading, never finish
 * or ask too much. A test that needs a relay starts one, often with limits small enough to reach,
 * and drives it over real connections on this machine. Several tests end by letting a fresh room
 * talk, which shows that the service still works for others. The relay is held in one shared
 * variable, which the hook after each test closes.
 */
import { once } from "node:events";
import { request } from "node:http";
import { connect, Server, type Socket } from "node:net";
import { afterEach, expect, test, vi } from "vitest";
import { Holdings, MinuteBudget } from "../src/budgets.js";
import { networkOf } from "../src/callers.js";
import { type CloudRelay, createCloudRelay, type Limits } from "../src/index.js";
import { Mailboxes } from "../src/mailboxes.js";
import { noShelf } from "../src/shelf.js";
import { Device, desktop, headersOf, phone, token } from "./device.js";

let relay: CloudRelay;
const start = async (limits: Partial<Limits> = {}) => {
  relay = await createCloudRelay({ port: 0, limits });
};
// Also runs after tests that start no relay or close it themselves, so `close` must bear being
// called twice.
afterEach(() => relay?.close());

/** Two devices that have talked, of which the listener then stops reading. */
async function startWithSlowListener() {
  await start();
  const listener = await Device.open(relay.url, desktop);
  const joiner = await Device.open(relay.url, phone);
  joiner.send("first");
  // The pause must come after this frame has crossed. The listener's list therefore starts with
  // "first", which the counts in the tests below include.
  await listener.received(1);
  listener.socket.pause();
  return { listener, joiner };
}

async function expectOthersToTalk(): Promise<void> {
  const room = { session: token("q"), access: token("q") };
  const one = await Device.open(relay.url, { ...desktop, ...room });
  const two = await Device.open(relay.url, { ...phone, ...room });
  one.send("still here");
  expect(await two.received(1)).toEqual(["still here"]);
  one.socket.close(1000);
  // Since a frame has crossed, the leaving end takes its partner with it. Waiting for that leaves
  // the room empty.
  await two.closed;
}

test("an end that stops reading pauses its partner, loses nothing, and leaves other rooms alone", async () => {
  const { listener, joiner } = await startWithSlowListener();
  const frame = Buffer.alloc(65_536, "x");
  const frames = 1024;
  let handedOver = 0;
  // The callback runs once a frame has been handed to the system, so the count stands still when
  // the service stops reading.
  for (let index = 0; index < frames; index++) joiner.socket.send(frame, () => handedOver++);
  await expectOthersToTalk();
  while (joiner.socket.bufferedAmount > 0) {
    const last = handedOver;
    await new Promise((resolve) => setTimeout(resolve, 100));
    // No frame handed over within 100 ms means that the sender is held back.
    if (handedOver === last) break;
  }
  // 64 MiB were sent; what isn't held back at the sender lies in the service and in the system's buffers.
  expect(handedOver).toBeLessThan(frames / 2);
  listener.socket.resume();
  await listener.received(frames + 1);
  expect(listener.frames.slice(1).every((text) => text.length === frame.length)).toBe(true);
});

test("a heartbeat is answered ahead of the frames that wait for a slow end", async () => {
  const { listener, joiner } = await startWithSlowListener();
  for (let index = 0; index < 1024; index++) joiner.send(Buffer.alloc(65_536, "x"));
  await new Promise((resolve) => setTimeout(resolve, 300));
  // The pause stops only the listener's reading; it can still send.
  listener.socket.send("vantorel.relay.heartbeat.v1");
  await new Promise((resolve) => setTimeout(resolve, 100));
  listener.socket.resume();
  // These are "first", 1024 frames and the answer.
  await listener.received(1026);
  const answer = listener.frames.indexOf("text: vantorel.relay.heartbeat-ack.v1");
  expect(answer).toBeGreaterThan(0);
  // 4 MiB are 64 frames of 64 KiB, and half of that is 32, so the answer's index must be below
  // 993. Had it waited its turn behind all the frames, it would be 1025.
  expect(answer).toBeLessThan(1025 - 4_194_304 / 65_536 / 2);
});

test("an end whose partner reads slowly still gets its heartbeats answered", async () => {
  await start();
  const listener = await Device.open(relay.url, desktop);
  const joiner = await Device.open(relay.url, phone);
  listener.socket.send("vantorel.relay.heartbeat.v1");
  await listener.received(1);
  joiner.socket.pause();
  for (let index = 0; index < 1024; index++) listener.send(Buffer.alloc(65_536, "x"));
  await new Promise((resolve) => setTimeout(resolve, 300));
  // This one waits behind everything that the service doesn't read yet.
  listener.socket.send("vantorel.relay.heartbeat.v1");
  const answers = listener.frames.length;
  // The joiner is still paused here, so the answer can't have waited for it to read.
  expect((await listener.received(answers + 1)).at(-1)).toBe("text: vantorel.relay.heartbeat-ack.v1");
  joiner.socket.resume();
  await joiner.received(1024);
});

test("a pair of ends that both stop reading is ended, and what waited for them is gone", async () => {
  await start({ pingIntervalMs: 200 });
  const pair = [await Device.open(relay.url, desktop), await Device.open(relay.url, phone)];
  for (const { socket } of pair) socket.pause();
  for (let index = 0; index < 512; index++) for (const end of pair) end.send(Buffer.alloc(65_536));
  // Ten ping intervals. A paused socket doesn't read the pings and so answers none of them.
  await new Promise((resolve) => setTimeout(resolve, 2_000));
  for (const { socket } of pair) socket.resume();
  expect((await Promise.all(pair.map((end) => end.closed))).map(({ code }) => code)).not.toContain(1000);
  // Fewer than the 512 sent by the other end: the rest was dropped, not delivered late.
  for (const { frames } of pair) expect(frames.length).toBeLessThan(512);
});

test("uploads that never end are bounded, for each network and for all", async () => {
  await start({ uploadBytesPerAddress: 100_000 });
  const url = new URL(relay.url.replace("ws", "http").replace("connect", "group-mailbox"));
  const upload = () => {
    const headers = {
      ...headersOf(phone),
      "content-type": "application/octet-stream",
      "x-vantorel-mailbox-recipient": desktop.peer,
      "x-vantorel-mailbox-id": "0".repeat(64),
    };
    const sent = request(url, { method: "PUT", headers }).on("error", () => {});
    // The request is written to but not ended, so its 60,000 bytes stay held while the service
    // waits for more.
    sent.write(Buffer.alloc(60_000));
    return sent;
  };
  const unfinished = upload();
  await new Promise((resolve) => setTimeout(resolve, 200));
  // A second 60,000 bytes would make 120,000, above the 100,000 for one address.
  const [refused] = await once(upload(), "response");
  expect([refused.statusCode, refused.headers["retry-after"]]).toEqual([429, "5"]);
  unfinished.destroy();
  await new Promise((resolve) => setTimeout(resolve, 200));
  // Passes only if the broken upload has given its bytes back. Ending the request lets the service
  // get as far as checking the digest.
  const next = upload().end();
  expect((await once(next, "response"))[0].statusCode).toBe(400); // its digest is wrong, its size welcome

  // Two for each holder, three in all: "a" takes 2, "b" can't take 2 more but can take 1, and then
  // nothing is left for "c". The refused attempt counts for nothing.
  const uploads = new Holdings(2, 3);
  expect([uploads.take("a", 2), uploads.take("b", 2), uploads.take("b"), uploads.take("c")]).toEqual([
    true,
    false,
    true,
    false,
  ]);
});

test("a network that tries one room after the other meets nobody once its minute is spent", async () => {
  await start({ upgradesPerMinute: 3 });
  const listener = await Device.open(relay.url, desktop);
  const guess = (letter: string) => Device.open(relay.url, { ...phone, session: token(letter) });
  // With the listener's own, these two use up the three upgrades of the minute.
  await Promise.all(["1", "2"].map(guess));
  const late = await Device.open(relay.url, phone);
  late.send("found");
  // The refusal comes as a close after the socket has opened, which is why `open` above doesn't
  // reject.
  expect(await late.closed).toEqual({ code: 1013, reason: "Try again later" });
  expect(listener.frames).toEqual([]);
});

test("one address holds so many sockets, and gets them back when they close", async () => {
  await start({ socketsPerAddress: 4 });
  const rooms = ["1", "2", "3", "4"].map((letter) => ({ ...phone, session: token(letter) }));
  const held = await Promise.all(rooms.map((room) => Device.open(relay.url, room)));
  const surplus = await Device.open(relay.url, phone);
  expect(await surplus.closed).toEqual({ code: 1013, reason: "Try again later" });
  for (const device of held) device.socket.close();
  await Promise.all(held.map((device) => device.closed));
  // Needs two sockets from the same address, so it works only if the closed ones were given back.
  await expectOthersToTalk();
});

test("connections that never ask for anything are bounded", async () => {
  await start({ connectionsPerAddress: 8 });
  const port = Number(new URL(relay.url).port);
  const idle: Socket[] = [];
  for (let index = 0; index < 8; index++) {
    const socket = connect(port, "127.0.0.1").on("error", () => {});
    idle.push(socket);
    // Waits for each connection in turn, so that the ninth is certainly the surplus one.
    await once(socket, "connect");
  }
  const surplus = connect(port, "127.0.0.1").on("error", () => {});
  await once(surplus, "close");
  for (const socket of idle) socket.destroy();
  await Promise.all(idle.map((socket) => once(socket, "close")));
  await expectOthersToTalk();
});

test("a refused connection ends, though its other end stays, and so does the service", async () => {
  await start({ connectionsPerAddress: 1 });
  const port = Number(new URL(relay.url).port);
  // With `allowHalfOpen` this side stays open after the service has ended its own.
  const refused = connect({ port, host: "127.0.0.1", allowHalfOpen: true });
  refused.write("GET /v2/connect HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n");
  const [answer] = await once(refused, "data");
  expect(String(answer)).toMatch(/^HTTP\/1.1 401 /);
  // The limit is one connection, so this succeeds only if the refused one no longer counts.
  const welcome = await Device.open(relay.url, phone);
  // Must finish while the refused socket is still undestroyed on this side.
  await relay.close();
  await welcome.closed;
  refused.destroy();
});

test("a flood of requests is told when to come back", async () => {
  await start({ requestsPerMinute: 3, registrationsPerAddress: 1 });
  const url = relay.url.replace("ws", "http").replace("connect", "listener-removal");
  const register = (letter: string) =>
    fetch(url, {
      method: "PUT",
      headers: headersOf({ ...desktop, session: token(letter) }),
      body: JSON.stringify({ secret: token("k") }),
    });
  const answers = [await register("1"), await register("2"), await register("1"), await register("1")];
  // The second is one registration too many. The third repeats the first with the same secret and
  // succeeds, and the fourth exceeds the three requests. Only the fourth is told to wait for the
  // minute's end.
  expect(answers.map(({ status }) => status)).toEqual([204, 429, 204, 429]);
  expect(Number(answers[3]!.headers.get("retry-after"))).toBeLessThanOrEqual(60);
  await expectOthersToTalk();
});

test("a flood of records costs the network that sends it, nobody else", async () => {
  // A record costs 5,000 + 1,024 = 6,024 bytes, so 16 fit into 100,000. Each further one drops the
  // oldest record of the largest origin, which leaves "home" and the flooder's last 15. No box
  // gets more than one record, so the limit of 18 plays no part.
  const limits = { storedBytes: 100_000, recordsPerMailbox: 18, recordLifeMs: 1e9 } as Limits;
  const mailboxes = new Mailboxes(limits, noShelf, () => 0);
  const store = (mailbox: string, id: string, origin: string) =>
    mailboxes.store({ mailbox, id, sender: "s", origin }, Buffer.alloc(5_000));
  await store("home", "kept", "household");
  for (let index = 0; index < 1_000; index++) await store(`box ${index}`, "flood", "flooder");
  expect(mailboxes.read("home")).toHaveLength(1);
  expect(mailboxes.read("box 0")).toHaveLength(0);
  expect(mailboxes.read("box 999")).toHaveLength(1);
});

// An IPv4 address counts by itself, also when wrapped in IPv6. Other IPv6 addresses count by their
// first 56 bits: three groups and the upper half of the fourth, so 1234 becomes 1200 and 2 becomes
// 0.
test.each([
  ["::ffff:192.0.2.1", "192.0.2.1"],
  ["192.0.2.1", "192.0.2.1"],
  ["2001:db8:1:2:3:4:5:6", "2001:db8:1:0"],
  ["2001:db8:1:1234:3:4:5:6", "2001:db8:1:1200"],
  ["2001:db8::6", "2001:db8:0:0"],
  ["fe80::1%eth0", "fe80:0:0:0"],
  ["::1", "0:0:0:0"],
])("%s counts for the network %s", (address, network) => {
  expect(networkOf(address)).toBe(network);
});

test("each minute brings a new budget", () => {
  // Halfway through the minute from 60,000 to 120,000, hence the 30 seconds to wait. "b" has a
  // budget of its own.
  let now = 90_000;
  const budget = new MinuteBudget(1, () => now);
  expect([budget.secondsToWait("a"), budget.secondsToWait("a"), budget.secondsToWait("b")]).toEqual([
    0, 30, 0,
  ]);
  now = 120_000;
  expect(budget.secondsToWait("a")).toBe(0);
});

test("connections that can't be accepted don't end the process", async () => {
  // The spy still calls the real `listen`; it is there to get hold of the server inside the relay.
  const listen = vi.spyOn(Server.prototype, "listen");
  await start();
  const [listener] = listen.mock.contexts as Server[];
  listen.mockRestore();
  const fail = () => listener!.emit("error", new Error("accept EMFILE"));
  // `emit` returns true when a listener took the error and throws when there is none. The second
  // call shows that the listener stays after the first.
  expect([fail(), fail()]).toEqual([true, true]);
});
