/*
 * Tests how a device asks for manual approval: the name it may show, the single request that can
 * be pending, and the inbox that receives its envelopes. A request yields a promise of its outcome
 * and reports each change through a callback, whose calls are collected in `seen`. Its two clocks
 * are plain numbers that move only when a test sets them, apart from the fake timers. The inbox
 * reads from a fake socket, so frames and closes arrive exactly when a test emits them.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import {
  ManualPairingApproval,
  type ManualPairingRequest,
  manualPairingDeviceName,
} from "../../../src/v2/invitation/manualApproval.js";
import { manualControlInbox } from "../../../src/v2/invitation/manualControls.js";
import { encodeSecureWireEnvelope } from "../../../src/v2/wire/wireEnvelope.js";
import { FakeSocket } from "../support/fakeSocket.js";

test.each<[unknown, string | null]>([
  ["  Ana's phone ", "Ana's phone"],
  [` ${"n".repeat(40)} `, "n".repeat(40)],
  ["n".repeat(41), null],
  ["   ", null],
  ["", null],
  ["phone\t", null],
  [7, null],
])("the device name %j is shown as %j", (value, shown) => {
  // Null in the table stands for a refusal. The limit of 40 characters holds after trimming, as
  // the 42 characters of the second row pass; a trailing tab is refused and not trimmed away.
  if (shown) expect(manualPairingDeviceName(value)).toBe(shown);
  else expect(() => manualPairingDeviceName(value)).toThrow("invalid_manual_pairing_device_name");
});

describe("a request", () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  function start(changed = (_request: ManualPairingRequest | null) => {}) {
    const seen: (string | null)[] = [];
    const clocks = { monotonic: 0, wall: 1_000_000 };
    const approval = new ManualPairingApproval(
      (request) => {
        // Recorded before `changed` runs, so that a callback that throws still leaves its trace in
        // `seen`.
        seen.push(request?.attemptId ?? null);
        changed(request);
      },
      () => clocks.monotonic,
      () => clocks.wall,
    );
    return { approval, clocks, seen, ...approval.begin("one", " Phone ") };
  }

  test("waits for the user's yes or no, and nobody else's", async () => {
    for (const [approve, outcome] of [
      [true, "approved"],
      [false, "declined"],
    ] as const) {
      const { approval, request, result, seen } = start();
      // The end is given in wall time: 1,000,000 + 60,000.
      expect(request).toEqual({ attemptId: "one", deviceName: "Phone", expiresAt: 1_060_000 });
      expect(() => approval.begin("two", "Phone")).toThrow("manual_pairing_busy");
      // Another attempt's id can neither cancel nor decide the pending request.
      approval.cancel("two");
      expect([approval.decide("two", true), approval.pending()]).toEqual([false, request]);
      expect(approval.decide("one", approve)).toBe(true);
      // The first decision stands: a second one is turned down and reports no further change.
      expect(approval.decide("one", !approve)).toBe(false);
      expect([await result, approval.pending(), seen]).toEqual([outcome, null, ["one", null]]);
    }
  });

  test("runs out after 60 seconds", async () => {
    const { approval, result, seen } = start();
    // Both clocks stand still here, so it is the timer alone that ends the request.
    await vi.advanceTimersByTimeAsync(60_000);
    expect([await result, approval.decide("one", true), seen]).toEqual(["expired", false, ["one", null]]);
  });

  test.each([
    { monotonic: 0, wall: 1_120_000 },
    { monotonic: 60_000, wall: 0 },
  ])("has run out when either clock says so: %j", async (later) => {
    const { approval, clocks, result } = start();
    // No timer fires here, so `decide` must look at the clocks itself. In the second row the wall
    // clock has been set back to 0, which doesn't prolong the request, as 60 seconds have passed
    // on the monotonic one.
    Object.assign(clocks, later);
    expect([approval.decide("one", true), await result]).toEqual([false, "expired"]);
  });

  test("is cancelled when it can't be shown, or when its owner says so", async () => {
    // The callback also throws when it is told of the end, and the outcome still arrives.
    const failing = start(() => {
      throw new Error("no window");
    });
    expect([await failing.result, failing.seen]).toEqual(["cancelled", ["one", null]]);
    const { approval, result } = start();
    approval.cancel();
    expect(await result).toBe("cancelled");
  });
});

describe("the inbox of an approval", () => {
  const envelope = (byte: number) =>
    encodeSecureWireEnvelope({
      version: 2,
      kind: "sealed",
      routeId: "r".repeat(16),
      payload: Uint8Array.of(byte),
    });
  const open = () => {
    const socket = new FakeSocket();
    const inbox = manualControlInbox(socket);
    const receive = (byte: number) => socket.emit("message", { data: envelope(byte) });
    const next = async (timeoutMs = 1000) => ((await inbox.next(timeoutMs)).payload as Uint8Array)[0];
    return { socket, inbox, receive, next };
  };

  test("hands over envelopes in order, to one reader at a time, who may try again", async () => {
    const { socket, receive, next } = open();
    await expect(next(1)).rejects.toThrow("manual_pairing_timeout");
    // The read that timed out has given up its turn, otherwise this one would be refused as
    // concurrent.
    const first = next();
    await expect(next()).rejects.toThrow("concurrent_manual_pairing_read");
    // This text is skipped, while any other text, as the table below shows, ends the inbox.
    socket.emit("message", { data: "vantorel.relay.heartbeat-ack.v1" });
    for (const byte of [1, 2, 3]) receive(byte);
    expect([await first, await next(), await next()]).toEqual([1, 2, 3]);
  });

  test("still hands over what came before the socket closed", async () => {
    const { socket, receive, next } = open();
    receive(1);
    // A close lets the queue be read to its end, unlike the failures below.
    socket.emit("close", { code: 4403 });
    expect(await next()).toBe(1);
    await expect(next()).rejects.toThrow("manual_pairing_cancelled");
  });

  // In the third row nobody reads, so 257 envelopes pile up. Only their number matters: index 256
  // wraps to the byte 0.
  test.each<[string, (inbox: ReturnType<typeof open>) => void]>([
    ["a text", ({ socket }) => socket.emit("message", { data: "text" })],
    ["a frame that is no envelope", ({ socket }) => socket.receive(1, 2, 3)],
    ["a 257th envelope", ({ receive }) => Array.from({ length: 257 }, (_, index) => receive(index))],
    ["its disposal", ({ inbox }) => inbox.dispose()],
  ])("fails for good at %s", async (_, misbehave) => {
    const opened = open();
    misbehave(opened);
    // A valid envelope after the failure must not bring the inbox back to life.
    opened.receive(1);
    await expect(opened.next()).rejects.toThrow("manual_pairing_cancelled");
    // In the last row this is the second disposal, which must do no harm.
    opened.inbox.dispose();
    expect(Object.values(opened.socket.listeners).map(({ size }) => size)).toEqual([0, 0, 0, 0]);
  });
});
