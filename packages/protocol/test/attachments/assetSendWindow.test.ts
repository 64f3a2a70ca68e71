/*
 * Drives the send window by hand: chunks are taken until it is full, and acknowledgements in
 * sequence let more go.
 */
import { expect, test } from "vitest";
import { createAssetSendWindow } from "../../src/index.js";

const takeAll = (window: ReturnType<typeof createAssetSendWindow>) => {
  const taken: number[] = [];
  for (let index = window.take(); index !== null; index = window.take()) taken.push(index);
  return taken;
};

test("no more chunks leave than the window holds, and each acknowledgement frees one", () => {
  const window = createAssetSendWindow(2, 7, 3);
  expect(takeAll(window)).toEqual([2, 3, 4]);
  // An acknowledgement carries the index after the confirmed chunk, so with 2 outstanding only 3
  // counts: repeats and jumps ahead change nothing.
  for (const wrong of [2, 4, 6]) expect(window.acknowledge(wrong)).toBe(false);
  expect(window.acknowledge(3)).toBe(true);
  expect(takeAll(window)).toEqual([5]);
  for (const next of [4, 5, 6]) expect(window.acknowledge(next)).toBe(true);
  expect([window.acknowledge(7), window.complete]).toEqual([false, false]);
  // Array items are evaluated left to right: 6 has to be taken before 7 can be acknowledged, and
  // only then is the transfer complete.
  expect([takeAll(window), window.acknowledge(7), window.complete]).toEqual([[6], true, true]);
});

test("nothing to send is complete at once; impossible windows are refused", () => {
  expect(createAssetSendWindow(3, 3).complete).toBe(true);
  for (const [start, count, capacity] of [
    [4, 3, 1],
    [-1, 3, 1],
    [0, 3, 0],
    [0, 3, 33],
  ] as const)
    expect(() => createAssetSendWindow(start, count, capacity)).toThrow(
      "Invalid attachment transfer window.",
    );
});
