/*
 * Lets a desktop and a phone meet in a relay's room and checks what each end receives, in frames
 * and in close codes. `beforeEach` gives each test a relay of its own, so no room carries over.
 * Tests that need a joined pair start from `talking`; the others open their sockets themselves. A
 * recurring outcome is 4001, "Room reset", which tells the remaining end that the room can't go on
 * without its partner.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { type CloudRelay, createCloudRelay } from "../src/index.js";
import { Device, desktop, phone, token } from "./device.js";

let relay: CloudRelay;
beforeEach(async () => {
  relay = await createCloudRelay({ port: 0 });
});
afterEach(() => relay.close());

/** A desktop's listener and a phone that have exchanged a frame. */
async function talking() {
  const listener = await Device.open(relay.url, desktop);
  const joiner = await Device.open(relay.url, phone);
  joiner.send("hello");
  // Waiting for the frame proves that the ends are joined. It stays among the listener's frames,
  // so later counts include it: the next frame is the second.
  await listener.received(1);
  return { listener, joiner };
}

test("the ends of a room meet whichever comes first, and early frames arrive in order", async () => {
  const joiner = await Device.open(relay.url, phone);
  joiner.send("1", "2", "3");
  // Has the desktop's session and peer but another access token, which is enough to keep it out of
  // this room.
  const stranger = await Device.open(relay.url, { ...desktop, access: token("x") });
  const listener = await Device.open(relay.url, desktop);
  joiner.send("4");
  expect(await listener.received(4)).toEqual(["1", "2", "3", "4"]);
  listener.send("5");
  expect(await joiner.received(1)).toEqual(["5"]);
  expect(stranger.frames).toEqual([]);
});

test("early frames go with their socket: nobody gets the start of a dead handshake", async () => {
  const first = await Device.open(relay.url, phone);
  first.send("dead");
  first.socket.close();
  // Without this wait the second socket could arrive as a replacement of the first, which is
  // another case.
  await first.closed;
  const second = await Device.open(relay.url, phone);
  second.send("alive");
  const listener = await Device.open(relay.url, desktop);
  expect(await listener.received(1)).toEqual(["alive"]);
});

test("8 frames and 256 KiB may wait, more may not", async () => {
  // Each set reaches one limit and stays under the other: 8 frames of one byte, then 4 × 65,536 =
  // 262,144 bytes, exactly 256 KiB. One more "x" is the ninth frame in the first case and one byte
  // too many in the second.
  const small = Array.from({ length: 8 }, (_, index) => String(index));
  const large = Array.from({ length: 4 }, () => Buffer.alloc(65_536, "x"));
  for (const frames of [small, large]) {
    const patient = await Device.open(relay.url, phone);
    patient.send(...frames);
    const listener = await Device.open(relay.url, desktop);
    expect(await listener.received(frames.length)).toEqual(frames.map(String));
    // Empties the room for the flood: with a listener there, its frames would be passed on and not
    // wait.
    patient.socket.close();
    await listener.closed;

    const flood = await Device.open(relay.url, phone);
    flood.send(...frames, "x");
    expect(await flood.closed).toEqual({ code: 1013, reason: "Too much waiting" });
  }
});

test("a frame of 65,536 bytes passes, one byte more closes its socket", async () => {
  const { listener, joiner } = await talking();
  joiner.send(Buffer.alloc(65_536));
  // Index 1, since index 0 is the "hello" from `talking`.
  expect((await listener.received(2))[1]).toHaveLength(65_536);
  joiner.send(Buffer.alloc(65_537));
  // 1009 is the WebSocket standard's code for a message that is too big. Only the sender gets it;
  // the listener is told 4001.
  expect(await joiner.closed).toMatchObject({ code: 1009 });
  expect(await listener.closed).toEqual({ code: 4001, reason: "Room reset" });
});

test("the heartbeat is answered, and no text is passed on", async () => {
  const { listener, joiner } = await talking();
  // A string goes out as a text frame. This one gets no answer, so the first frame back is the
  // acknowledgement, and the listener sees neither text.
  joiner.socket.send("anything");
  joiner.socket.send("vantorel.relay.heartbeat.v1");
  expect(await joiner.received(1)).toEqual(["text: vantorel.relay.heartbeat-ack.v1"]);
  joiner.send("after");
  expect(await listener.received(2)).toEqual(["hello", "after"]);
});

// Of these, 1000 and 4403 reach the other end with their reason, and the rest become 4001. Passed
// on as it is, 4002 would tell the other end that it had been removed itself. `null` stands for a
// connection cut without a close frame.
test.each<{ left: [number, string] | null; told: [number, string] }>([
  { left: [1000, "Done"], told: [1000, "Done"] },
  { left: [4403, "Secure handshake failed"], told: [4403, "Secure handshake failed"] },
  { left: [4002, "Device removed"], told: [4001, "Room reset"] },
  { left: [4001, "Room reset"], told: [4001, "Room reset"] },
  { left: [1011, "Trouble"], told: [4001, "Room reset"] },
  { left: null, told: [4001, "Room reset"] },
])("when one end leaves with $left the other is told $told", async ({ left, told }) => {
  const { listener, joiner } = await talking();
  if (left) joiner.socket.close(...left);
  else joiner.socket.terminate();
  expect(await listener.closed).toEqual({ code: told[0], reason: told[1] });
});

test("an unused listener outlives a visitor that said nothing", async () => {
  const listener = await Device.open(relay.url, desktop);
  const visitor = await Device.open(relay.url, phone);
  // Unlike in `talking`, no frame was sent, so the listener isn't used up and the same socket
  // serves the next joiner.
  visitor.socket.close(1000);
  await visitor.closed;
  const joiner = await Device.open(relay.url, phone);
  joiner.send("hello");
  expect(await listener.received(1)).toEqual(["hello"]);
});

test("a third device is turned away, a new socket of the same device replaces the old one", async () => {
  const { listener, joiner } = await talking();
  const third = await Device.open(relay.url, { ...phone, peer: token("t", 22) });
  expect(await third.closed).toEqual({ code: 1013, reason: "Room full" });
  // The same peer as `joiner`, so it takes that place instead of being a third. Its frame doesn't
  // go to the old listener, which is reset, but waits for `relisted`.
  const again = await Device.open(relay.url, phone);
  again.send("again");
  expect(await joiner.closed).toEqual({ code: 1000, reason: "Superseded" });
  expect(await listener.closed).toEqual({ code: 4001, reason: "Room reset" });
  const relisted = await Device.open(relay.url, desktop);
  expect(await relisted.received(1)).toEqual(["again"]);
});

test("a reset room closes both ends with 4001", async () => {
  const { listener, joiner } = await talking();
  const other = await Device.open(relay.url, { ...desktop, session: token("o") });
  relay.resetRoom(desktop.session);
  expect(await listener.closed).toMatchObject({ code: 4001 });
  expect(await joiner.closed).toMatchObject({ code: 4001 });
  expect(other.socket.readyState).toBe(other.socket.OPEN);
});

test("an end that stops answering frees the room", async () => {
  // `beforeEach` has started a relay already. `afterEach` sees only the new one, so the first has
  // to be closed here.
  await relay.close();
  relay = await createCloudRelay({ port: 0, limits: { pingIntervalMs: 500 } });
  const { listener, joiner } = await talking();
  // A paused socket reads no pings and so answers none, while its connection stays open.
  joiner.socket.pause();
  expect(await listener.closed).toMatchObject({ code: 4001 });
});

test("a refused upgrade names a lasting reason", async () => {
  const refusals: [string, object][] = [
    ["401", { peer: token("p", 21) }],
    ["401", { session: token("s", 44) }],
    ["401", { access: `${token("a", 42)}.` }],
  ];
  for (const [status, change] of refusals)
    await expect(Device.open(relay.url, { ...phone, ...change })).rejects.toThrow(status);
  await expect(Device.open(relay.url.replace("connect", "other"), phone)).rejects.toThrow("404");
});

test("closing ends every socket, also when called twice", async () => {
  const { listener, joiner } = await talking();
  // The two calls overlap, and `afterEach` adds a third when everything is closed.
  await Promise.all([relay.close(), relay.close()]);
  await Promise.all([listener.closed, joiner.closed]);
  await expect(Device.open(relay.url, phone)).rejects.toThrow();
});
