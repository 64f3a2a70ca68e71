/*
 * Drives the cloud listeners with fake timers and fake sockets, so that a pause or timeout can be
 * checked to the millisecond. Each dial adds a socket to `sockets`, whose length is therefore the
 * number of dials so far. When a socket closes, the rules return the shared `next`: a number is
 * the pause before dialling again, a text ends the attempts.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type CloudListenerRules, createCloudListeners } from "../../../src/v2/hosting/cloudListeners.js";
import { FakeSocket } from "../support/fakeSocket.js";

const HEARTBEAT = "vantorel.relay.heartbeat.v1";
const ANSWER = { data: "vantorel.relay.heartbeat-ack.v1" };
const ADMISSION = { session: "s", access: "a", peer: "p" };

class FakeCloudSocket extends FakeSocket {
  override readyState = 0;
  sentBytes = 0;
  heartbeats = 0;
  override send(data: Uint8Array | string): void {
    this.sentBytes += data.length;
    if (data === HEARTBEAT) this.heartbeats++;
  }
  open(): void {
    this.readyState = 1;
    this.emit("open", {});
  }
  /**
   * A socket that is closed already reports no second close.
   */
  terminate(): void {
    if (this.readyState !== 3) this.emit("close", { code: 1006 });
  }
}

let sockets: FakeCloudSocket[];
let next: ReturnType<CloudListenerRules<FakeCloudSocket>["closed"]>;
let listeners: ReturnType<typeof createCloudListeners<FakeCloudSocket>>;
const newest = () => sockets.at(-1)!;

beforeEach(() => {
  vi.useFakeTimers();
  sockets = [];
  next = 1000;
  listeners = createCloudListeners<FakeCloudSocket>({
    heartbeat: { intervalMs: 3000, timeoutMs: 2000 },
    dial() {
      sockets.push(new FakeCloudSocket());
      return newest();
    },
    isWanted: () => true,
    opened() {},
    closed: () => next,
  });
});
afterEach(() => vi.useRealTimers());

async function open(): Promise<void> {
  const opening = listeners.open("phone", ADMISSION);
  // The dial has to happen within the call above, before anything is awaited: `newest()` must
  // already be the socket of this opening.
  newest().open();
  await opening;
}

test("who asks while a listener is being opened shares it; a silent relay is given up after 8 s and asked again", async () => {
  const openings = [listeners.open("phone", ADMISSION), listeners.open("phone", ADMISSION)];
  // The handlers are attached before the clock moves, or the rejections would come while nobody is
  // listening for them.
  const failed = Promise.all(
    openings.map((opening) => expect(opening).rejects.toThrow("secure_cloud_listener_timeout")),
  );
  await vi.advanceTimersByTimeAsync(8000);
  await failed;
  expect(sockets).toHaveLength(1);
  // The pause of 1000 ms starts at the timeout, so the second dial comes 9 seconds after the
  // first.
  await vi.advanceTimersByTimeAsync(1000);
  expect(sockets).toHaveLength(2);
});

test("a closed listener comes back after its pause, a refused or removed one never", async () => {
  await open();
  newest().emit("close", { code: 1006 });
  await vi.advanceTimersByTimeAsync(999);
  expect(sockets).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(1);
  expect(sockets).toHaveLength(2);
  next = "secure_cloud_listener_rejected";
  newest().emit("close", { code: 1006 });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(sockets).toHaveLength(2);

  // With a pause of 0 a close would be followed by a new dial at once. The count therefore stays
  // at three only because of the removal.
  next = 0;
  await open();
  listeners.remove("phone", 4002, "Device removed");
  expect(newest().closedWith).toEqual([4002, "Device removed"]);
  newest().emit("close", { code: 4002 });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(sockets).toHaveLength(3);
});

test("a relay that doesn't answer its heartbeat is replaced at once", async () => {
  await open();
  await vi.advanceTimersByTimeAsync(3000);
  newest().emit("message", ANSWER);
  // The second heartbeat leaves at 6000 ms and may wait until 8000; this stops at 7999.
  await vi.advanceTimersByTimeAsync(3000 + 1999);
  expect([newest().heartbeats, sockets.length]).toEqual([2, 1]);
  await vi.advanceTimersByTimeAsync(10);
  expect([sockets[0]!.readyState, sockets.length]).toEqual([3, 2]);
});

test("a slow uplink is no dead one: the answer has time for what was sent before, and any frame counts", async () => {
  await open();
  newest().send(new Uint8Array(160_000));
  // The heartbeat left at 3000 ms and is still waited for 11 seconds later, though its plain
  // timeout is 2 seconds: the 160,000 bytes sent before it extend the wait.
  await vi.advanceTimersByTimeAsync(3000 + 11_000);
  expect(sockets).toHaveLength(1);
  newest().receive(1);
  await vi.advanceTimersByTimeAsync(3000 + 11_000);
  expect([newest().heartbeats, sockets.length]).toEqual([2, 1]);
  // This is 13 seconds after the second heartbeat, so the extended wait ends somewhere between 11
  // and 13 seconds.
  await vi.advanceTimersByTimeAsync(2000);
  expect(sockets).toHaveLength(2);
});
