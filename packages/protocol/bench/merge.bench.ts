/*
 * Checks that merging two diverged boards grows about linearly with the number of pins, both with
 * and without a known common base. Boards of two sizes are built by the same rule, and the times
 * of the two merges are compared. Building stays outside the measurement.
 */
import { measure, ratio } from "@vantorel/testing";
import { expect, test } from "vitest";
import { type LiveDocument, reconcileStaleDocument, reconcileUnknownStaleDocument } from "../src/index.js";
import { liveDocument } from "../test/document/samples.js";
import { note } from "../test/note/samples.js";

/** One side changed every second pin and the other every third. A fifth of the board is left to conflict pins. */
function divergedBoards(pinCount: number): Record<"base" | "current" | "incoming", LiveDocument> {
  // Pins whose index is divisible by `every` get the ending. Side one changes 0, 2, 4, side two 0,
  // 3, 6, so every sixth pin is in conflict: 67 of 400 for a `pinCount` of 500.
  const board = (ending: string, every: number) =>
    structuredClone(
      liveDocument({
        pins: Array.from({ length: pinCount * 0.8 }, (_, index) =>
          note({ id: `pin-${index}`, text: `${"Some words. ".repeat(40)}${index % every ? "" : ending}` }),
        ),
      }),
    );
  // The base has an empty ending, so its divisor of 1 changes nothing.
  return { base: board("", 1), current: board("ours", 2), incoming: board("theirs", 3) };
}

test.each<[string, (boards: ReturnType<typeof divergedBoards>) => LiveDocument]>([
  ["with a known base", ({ base, current, incoming }) => reconcileStaleDocument(current, incoming, base)],
  [
    "without a base",
    ({ current, incoming }) => reconcileUnknownStaleDocument(current, incoming, new Set<string>()),
  ],
])("merging %s takes time in proportion to the pins", async (name, merge) => {
  const time = async (pinCount: number) => {
    const boards = divergedBoards(pinCount);
    // The same boards serve all 40 runs, so a merge must leave its arguments unchanged.
    const [fastest] = await measure(40, () => merge(boards));
    return fastest!;
  };
  const small = await time(500);
  // Four times the pins may take up to six times as long. Quadratic work would come near sixteen.
  expect(ratio(`Merging 2000 pins against 500 ${name}`, await time(2000), small, 6)).toBeLessThanOrEqual(6);
});
