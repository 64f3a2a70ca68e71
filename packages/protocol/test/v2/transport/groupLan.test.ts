/*
 * Covers three parts of a group connection: the protocol lists that carry a session or an
 * invitation, the wrapper that holds early frames of an accepted socket, and the guard for raw
 * socket errors. The protocol lists are checked as round trips from builder to parser. The other
 * tests drive a FakeSocket by hand: they wrap or guard it, emit events, then read what reached the
 * listeners and which raw listeners remain. Held frames are handed over later than the
 * subscription, so those tests yield to a timer before they look.
 */
import { describe, expect, test } from "vitest";
import {
  groupLanProtocols,
  groupPairingLanProtocols,
  parseGroupLanSession,
  parseGroupPairingLanInvitation,
} from "../../../src/v2/transport/groupLan.js";
import { bufferAcceptedGroupSocket } from "../../../src/v2/wire/groupSocketBuffer.js";
import {
  closeEventOf,
  guardRawSocketErrors,
  type RawCloseEvent,
  viewBytes,
} from "../../../src/v2/wire/rawSocket.js";
import { FakeSocket } from "../support/fakeSocket.js";

test("what a group socket offers is read back, and nothing else is", () => {
  const session = "s".repeat(43);
  const invitation = `group_${"i".repeat(43)}`;
  const [lan, pairing] = [groupLanProtocols(session), groupPairingLanProtocols(invitation)];
  expect([lan, pairing].map(parseGroupLanSession)).toEqual([session, null]);
  expect([lan, pairing].map(parseGroupPairingLanInvitation)).toEqual([null, invitation]);
  // Each list breaks the valid one in a single way: an extra entry, the order reversed, a token
  // one character short, or nothing at all. A parser that merely searched for a matching entry
  // would accept the first two.
  for (const offered of [[...lan, "more"], lan.toReversed(), [lan[0]!, lan[1]!.slice(0, -1)], []])
    expect(parseGroupLanSession(offered)).toBeNull();
  expect(() => groupLanProtocols("short")).toThrow("Invalid group LAN session.");
  expect(() => groupPairingLanProtocols(session)).toThrow("Invalid group LAN invitation.");
});

describe("an accepted group socket", () => {
  const settled = () => new Promise<void>((resolve) => setTimeout(resolve));

  test("keeps its first frames, in order, until somebody listens", async () => {
    const raw = new FakeSocket();
    const socket = bufferAcceptedGroupSocket(raw);
    const frames: number[] = [];
    raw.receive(1);
    raw.receive(2);
    socket.addEventListener("message", ({ data }) => frames.push(viewBytes(data)![0]!));
    // This frame arrives while 1 and 2 still wait for their handover, so it has to queue behind
    // them; direct delivery would give 3, 1, 2.
    raw.receive(3);
    expect(frames).toEqual([]);
    await settled();
    // Once the queue has drained, a frame goes straight through, which is why no second wait
    // follows.
    raw.receive(4);
    expect(frames).toEqual([1, 2, 3, 4]);
  });

  // The size is one byte over 64 × 1024 = 65,536. In the last case the first four frames are well
  // formed, yet they must be dropped along with the fifth.
  test.each<[string, (raw: FakeSocket) => void]>([
    ["a text", (raw) => raw.emit("message", { data: "text" })],
    ["an empty frame", (raw) => raw.receive()],
    ["a frame above 64 KiB", (raw) => raw.emit("message", { data: new ArrayBuffer(65_537) })],
    ["a fifth early frame", (raw) => [1, 2, 3, 4, 5].forEach((byte) => void raw.receive(byte))],
  ])("is closed by %s, and delivers nothing more", async (_, misbehave) => {
    const raw = new FakeSocket();
    const socket = bufferAcceptedGroupSocket(raw);
    misbehave(raw);
    expect(raw.closedWith).toEqual([4403, "Secure handshake failed"]);
    let delivered = 0;
    socket.addEventListener("message", () => delivered++);
    raw.receive(6);
    await settled();
    expect(delivered).toBe(0);
  });

  test("tells late listeners that it is open or closed, once", async () => {
    const raw = new FakeSocket();
    const socket = bufferAcceptedGroupSocket(raw);
    const events: unknown[] = [];
    socket.addEventListener("open", () => events.push("open"));
    await settled();
    socket.addEventListener("close", ({ code }) => events.push(code));
    raw.emit("close", { code: 4002 });
    // This listener comes after the close event has passed, so it gets a substitute with code
    // 1006, while the earlier one saw the real 4002. Exactly three entries also show that nobody
    // is told twice.
    socket.addEventListener("close", ({ code }) => events.push(code));
    await settled();
    expect(events).toEqual(["open", 4002, 1006]);
    expect(Object.values(raw.listeners).map(({ size }) => size)).toEqual([0, 0, 0, 0]);
  });
});

test("a guarded socket has one listener for its errors, and remembers how it closed", () => {
  const socket = new FakeSocket();
  guardRawSocketErrors(socket);
  guardRawSocketErrors(socket);
  expect([socket.listeners.error.size, closeEventOf(socket)]).toEqual([1, null]);
  const event: RawCloseEvent = { code: 4403 };
  socket.emit("close", event);
  // Guarding again after the close must not attach anything: both counts stay at 0 and the
  // remembered event survives.
  guardRawSocketErrors(socket);
  expect([socket.listeners.error.size, socket.listeners.close.size, closeEventOf(socket)]).toEqual([
    0,
    0,
    event,
  ]);
});
