/*
 * Simulates a sender that keeps as many chunks unanswered as Pace allows, and checks that it fills
 * the line without making a letter wait long behind them.
 */
import { expect, test } from "vitest";
import { Pace } from "../../src/transfers/pace.js";

/** Sends chunks over a line that takes so long for each, and as long again for the way to and fro. */
function sendOver(chunkMs: number, wayMs: (index: number) => number): { speed: number; wait: number } {
  const pace = new Pace();
  const answers: { sentAt: number; at: number }[] = [];
  let [now, freeAt, count, longest] = [0, 0, 0, 0];
  while (count < 500) {
    while (answers.length < pace.chunks) {
      // The line carries one chunk at a time: at 58 ms, two sent at 0 are through at 58 and 116.
      freeAt = Math.max(freeAt, now) + chunkMs;
      if (count > 50) longest = Math.max(longest, freeAt - now);
      // An answer can't overtake the one before it, so a late one holds up those behind it too.
      answers.push({ sentAt: now, at: Math.max(freeAt + wayMs(count++), answers.at(-1)?.at ?? 0) });
    }
    const { sentAt, at } = answers.shift()!;
    now = at;
    pace.answered(sentAt, now);
  }
  return { speed: (count * chunkMs) / now, wait: longest };
}

test.each([
  ["a usual line", 58, () => 40],
  ["a fast one to the other side of the earth", 10, () => 200],
  ["a fast one nearby", 1, () => 2],
])("attachments fill %s, and a letter hardly waits behind them", (_, chunkMs, wayMs) => {
  const { speed, wait } = sendOver(chunkMs, wayMs);
  expect(speed).toBeGreaterThan(0.9);
  expect(wait).toBeLessThanOrEqual(2 * chunkMs + 50);
});

test("a computer that is often busy for a moment doesn't pass for a slow line", () => {
  const { speed } = sendOver(2, (index) => (index % 20 === 0 ? 300 : 10));
  expect(speed).toBeGreaterThan(0.1);
});
