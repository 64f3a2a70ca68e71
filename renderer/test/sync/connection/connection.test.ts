/*
 * Drives a sync connection with fake sockets and a clock that is moved by hand. start() passes a
 * factory that records each socket, so the number of sockets is the number of connection attempts.
 * Tests emit socket events, advance the clock and check the event mocks, which are renewed along
 * with the clock and the sockets before each test.
 */
import { ManualClock } from "@vantorel/testing/manualClock";
import { beforeEach, expect, test, vi } from "vitest";
import { type ConnectionEvents, runSyncConnection } from "../../../src/sync/connection/syncConnection.js";

class FakeSocket {
  readyState = 0;
  sent: { type: string }[] = [];
  /**
   * Holds one listener for each event type; a second would replace the first.
   */
  #listeners = new Map<string, (event: never) => void>();
  send = (text: string) => void this.sent.push(JSON.parse(text));
  addEventListener = (type: string, listener: (event: never) => void) =>
    void this.#listeners.set(type, listener);
  emit = (type: string, event: object = {}) => this.#listeners.get(type)?.(event as never);
  open() {
    this.readyState = 1;
    this.emit("open");
  }
  /**
   * The close event fires during the call, so its effects can be checked right afterwards.
   */
  close = vi.fn((code = 1000, reason = "") => {
    this.readyState = 3;
    this.emit("close", { code, reason });
  });
}

let clock: ManualClock;
let sockets: FakeSocket[];
let events: { [Name in keyof ConnectionEvents]: ReturnType<typeof vi.fn<ConnectionEvents[Name]>> };
const start = () =>
  runSyncConnection(
    () => {
      const socket = new FakeSocket();
      sockets.push(socket);
      return socket;
    },
    clock,
    events,
  );
beforeEach(() => {
  clock = new ManualClock();
  sockets = [];
  events = {
    connecting: vi.fn(),
    unavailable: vi.fn(),
    opened: vi.fn(),
    received: vi.fn(),
    failed: vi.fn(),
    closed: vi.fn(),
  };
});

const PONG = { data: '{"type":"pong"}' };
const NEWS = { data: '{"type":"history:updated","autoDeletedNotes":[]}' };

test("a relay that has fallen silent is left after 45 seconds, and the next connection follows", () => {
  start();
  sockets[0]!.open();
  clock.advance(14_000);
  sockets[0]!.emit("message", PONG);
  // The clock is now at 59 seconds, 45 after the answer. The connection is still open and is given
  // up at 60.
  clock.advance(45_000);
  expect(sockets[0]!.close).not.toHaveBeenCalled();
  clock.advance(1000);
  expect(sockets[0]!.close).toHaveBeenCalledWith(4000, "Sync heartbeat timed out");
  // The next attempt comes 1500 milliseconds after the close, not one earlier.
  clock.advance(1499);
  expect(sockets).toHaveLength(1);
  clock.advance(1);
  expect(sockets).toHaveLength(2);
});

test("a hidden window, whose timers run once a minute, keeps a connection that answers and leaves one that doesn't", () => {
  start();
  const [socket] = sockets as [FakeSocket];
  socket.open();
  for (let minute = 0; minute < 5; minute++) {
    // One late run for a whole minute sends one ping, not those that would have been due in
    // between.
    clock.oversleep(60_000);
    expect(socket.sent).toHaveLength(minute + 1);
    socket.emit("message", PONG);
  }
  // The last answer is a minute old, more than the 45 seconds allowed, but the ping has only just
  // gone out. The relay gets until the next run to answer it.
  clock.oversleep(60_000);
  expect(socket.close).not.toHaveBeenCalled();
  clock.oversleep(60_000);
  expect(socket.close).toHaveBeenCalled();
});

// The last number counts the sockets after the waiting time: a replaced or removed window doesn't
// reconnect by itself, a lost connection does.
test.each([
  [4001, "Connection replaced", "replaced", 1],
  [4002, "", "removed", 1],
  [1006, "", "lost", 2],
])("a close with %i %j counts as %s", (code, reason, end, attempts) => {
  const connection = start();
  sockets[0]!.open();
  sockets[0]!.close(code, reason);
  expect(events.closed).toHaveBeenCalledWith(end);
  clock.advance(1500);
  expect(sockets).toHaveLength(attempts);
  connection.resume();
  // resume() opens the second socket where none followed, and adds no third where one did.
  expect(sockets).toHaveLength(2);
});

test("events of a socket that was given up mean nothing, nor does what isn't a message of the relay", () => {
  const connection = start();
  const [socket] = sockets as [FakeSocket];
  socket.open();
  // Broken JSON, a value that is no object, and a type that isn't passed on.
  for (const data of ["{", "null", '{"type":"snapshot"}']) socket.emit("message", { data });
  expect(events.received).not.toHaveBeenCalled();
  socket.emit("message", NEWS);
  expect(events.received).toHaveBeenCalledTimes(1);
  connection.stop();
  socket.emit("message", NEWS);
  clock.advance(100_000);
  expect(events.received).toHaveBeenCalledTimes(1);
  // A stop that was asked for isn't reported as a close, and no attempt follows it.
  expect(events.closed).not.toHaveBeenCalled();
  expect(sockets).toHaveLength(1);
});

test("the answer to a ping tells that everything sent before has been answered", () => {
  const connection = start();
  const [socket] = sockets as [FakeSocket];
  socket.open();
  const answered = vi.fn();
  clock.advance(15_000);
  connection.whenAnswered(answered);
  // The first ping is the regular one after 15 seconds, the second is sent by whenAnswered.
  expect(socket.sent).toEqual([{ type: "ping" }, { type: "ping" }]);
  // This answers the first ping, so it says nothing about what was sent after it. The callback has
  // to wait for the second answer.
  socket.emit("message", PONG);
  expect(answered).not.toHaveBeenCalled();
  socket.emit("message", PONG);
  expect(answered).toHaveBeenCalledTimes(1);
});

test("after a message that builds on a document that isn't here, the next connection begins with a whole one", () => {
  start();
  sockets[0]!.open();
  // The update refers to an earlier document, but none has been received on this connection. It
  // isn't passed on, and a new connection replaces this one.
  sockets[0]!.emit("message", { data: '{"type":"document:updated","since":3,"document":[0,{}]}' });
  expect(events.received).not.toHaveBeenCalled();
  clock.advance(1500);
  expect(sockets).toHaveLength(2);
});
