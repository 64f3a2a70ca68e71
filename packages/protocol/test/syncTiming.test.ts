/*
 * Checks the diagnostic helpers for syncing, which report to two optional hooks on globalThis and
 * must not disturb the work they observe. The tests set the hooks themselves and afterEach deletes
 * them, so none leaks into the next test. The tables at the end cover the number given to a packet
 * and the mask of changed keys.
 */
import {
  recordSyncWireDiagnostic,
  startSyncTiming,
  syncWireChangeMask,
  syncWirePacketKind,
  timeStage,
} from "@vantorel/protocol";
import { afterEach, describe, expect, it, vi } from "vitest";

const hooks = globalThis as { __VANTOREL_QA_TIMING__?: unknown; __VANTOREL_QA_WIRE__?: unknown };

/**
 * Plays the failing stage, the failing hook and the failing producer in turn.
 */
const failing = () => {
  throw new Error("hook");
};

afterEach(() => {
  delete hooks.__VANTOREL_QA_TIMING__;
  delete hooks.__VANTOREL_QA_WIRE__;
});

describe("timing", () => {
  it("reports a stage when it ends, also in failure, to the hook that was there at its start", async () => {
    expect(startSyncTiming("early")).toBeUndefined();
    const timing = vi.fn();
    hooks.__VANTOREL_QA_TIMING__ = timing;
    const stop = startSyncTiming("stage");
    // The hook is gone before the stage ends, yet the report must reach the one found at the
    // start.
    hooks.__VANTOREL_QA_TIMING__ = undefined;
    stop?.();
    expect(timing).toHaveBeenCalledExactlyOnceWith("stage", expect.any(Number));

    hooks.__VANTOREL_QA_TIMING__ = timing;
    expect(() => timeStage("sync", failing)).toThrow("hook");
    await expect(timeStage("async", async () => failing())).rejects.toThrow("hook");
    expect(timing.mock.calls.map(([stage]) => stage)).toEqual(["stage", "sync", "async"]);
  });

  it("never lets a failing hook disturb what it measures", () => {
    hooks.__VANTOREL_QA_TIMING__ = failing;
    expect(timeStage("stage", () => 7)).toBe(7);
  });
});

describe("wire counters", () => {
  it("pass on known counters alone, and are made for known stages alone", () => {
    const wire = vi.fn();
    // Only records passes as it is. The negative, the fractional and the text value are dropped,
    // and so is the unknown name "text" despite its valid number. observeUs is measured anew, so
    // the 1e9 given here must not come through.
    const produce = vi.fn(() => ({ records: 3, bytes: -1, peers: 2.5, trace: "7", text: 1, observeUs: 1e9 }));
    recordSyncWireDiagnostic("wire.sent", produce as never);
    expect(produce).not.toHaveBeenCalled();
    hooks.__VANTOREL_QA_WIRE__ = wire;
    recordSyncWireDiagnostic("wire.other", produce as never);
    expect(produce).not.toHaveBeenCalled();

    recordSyncWireDiagnostic("wire.sent", produce as never);
    expect(wire).toHaveBeenCalledExactlyOnceWith("wire.sent", { records: 3, observeUs: expect.any(Number) });
    expect(wire.mock.calls[0]![1].observeUs).toBeLessThan(1e9);
    // A producer that throws neither reaches the caller nor leads to a report, so the count stays
    // at one.
    recordSyncWireDiagnostic("wire.sent", failing);
    expect(wire).toHaveBeenCalledTimes(1);
  });
});

// The protocol decides how a message is read: a mesh packet without a kind still gets 10, while an
// unknown kind of the other protocol gets 0. Without a protocol the type alone counts.
it.each([
  [2, { protocol: "vantorel.group.v1", kind: "state", type: "asset:x" }],
  [0, { protocol: "vantorel.group.v1", kind: "other" }],
  [11, { protocol: "vantorel.group.mesh.v1", kind: "ping" }],
  [22, { protocol: "vantorel.group.mesh.v1", kind: "control-notice-ack" }],
  [10, { protocol: "vantorel.group.mesh.v1" }],
  [30, { type: "asset:download" }],
  [0, { type: "hello" }],
  [0, null],
])("the packet code %i stands for %j", (code, message) => {
  expect(syncWirePacketKind(message)).toBe(code);
});

it("sets one bit for each key whose values differ", () => {
  // Key "a" differs only in the order of its fields, which doesn't count, so bit 0 stays clear.
  // "b" differs in an element and "c" is null before but missing after, which sets bits 1 and 2
  // and gives 0b110.
  const before = { a: { x: 1, y: [2] }, b: [1, 2], c: null };
  expect(syncWireChangeMask(before, { a: { y: [2], x: 1 }, b: [1, 3] }, ["a", "b", "c"])).toBe(0b110);
  expect(syncWireChangeMask(undefined, null, ["a", "b"])).toBe(0);
});
