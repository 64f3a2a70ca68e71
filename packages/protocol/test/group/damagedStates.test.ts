/*
 * Damages valid group states at random and merges them into the state of another computer. Each
 * run must end in a state that passes isGroupSyncState or in one of the known refusals. The seed
 * is fixed, and a failure names its run.
 */
import { createRandom, pick, type Random } from "@vantorel/testing";
import { expect, test } from "vitest";
import {
  GroupControlError,
  GroupDocumentReplicaError,
  isGroupSyncState,
  mergeGroupSyncStates,
} from "../../src/group/index.js";
import { overTheWire } from "./support/computers.js";
import { liveThrough } from "./support/history.js";

/**
 * More than 10 runs must end in a join, so a value of 10 or less fails the test.
 */
const RUNS = Number(process.env.RUNS ?? 1500);

/** Changes one random place of a JSON value. */
function damage(value: unknown, random: Random): void {
  let parent = value as Record<string, unknown>;
  for (;;) {
    const key = pick(random, Object.keys(parent));
    const child = parent[key];
    // Enters a child that has content with a chance of 0.85, and otherwise changes it as a whole.
    // Empty ones are not entered, since pick would find no key there.
    if (typeof child === "object" && child !== null && Object.keys(child).length > 0 && random() < 0.85) {
      parent = child as Record<string, unknown>;
      continue;
    }
    // The last candidate comes from the same parent: a plausible value in the wrong place, or by
    // chance the old one, which changes nothing.
    const others = [
      null,
      -1,
      0,
      2 ** 53 - 1,
      "",
      "x",
      [],
      {},
      [null],
      true,
      pick(random, Object.values(parent)),
    ];
    if (random() < 0.2) delete parent[key];
    else parent[key] = overTheWire(pick(random, others));
    return;
  }
}

test("a damaged state is refused with a sentence, or joined to a valid one", () => {
  const random = createRandom(1);
  const { computers } = liveThrough(3);
  // Both sides must list each other, so that a refusal is due to the damage and not to a stranger.
  const pairs = computers.flatMap((to) =>
    computers.filter((from) => from !== to && to.lists(from) && from.lists(to)).map((from) => ({ to, from })),
  );
  expect(pairs.length).toBeGreaterThan(0);
  let joined = 0;
  for (let run = 0; run < RUNS; run++) {
    const { to, from } = pick(random, pairs);
    const damaged = overTheWire(from.state);
    damage(damaged, random);
    if (random() < 0.3) damage(damaged, random);
    try {
      expect(isGroupSyncState(mergeGroupSyncStates(to.state, overTheWire(damaged), from)), `run ${run}`).toBe(
        true,
      );
      joined++;
    } catch (error) {
      // A failed expect lands here too. Its message matches none of these, so it is thrown again.
      const isRefusal =
        error instanceof GroupControlError ||
        error instanceof GroupDocumentReplicaError ||
        /^(Unsupported group version|The replicated group exceeds)/.test((error as Error).message);
      if (!isRefusal) throw error;
    }
  }
  expect(joined).toBeGreaterThan(10);
});
