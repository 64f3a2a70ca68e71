/*
 * Plays one random history for each seed through `liveThrough` and collects the faults it reports.
 * RUNS sets how many seeds are tried and SEED the first one, so SEED=17 with RUNS=1 replays a
 * single failure.
 */
import { expect, test } from "vitest";
import { liveThrough } from "./support/history.js";

const RUNS = Number(process.env.RUNS ?? 40);
const FIRST = Number(process.env.SEED ?? 0);

test(
  "whatever computers do apart, those of one group end with the same text, and nothing typed is missing",
  () => {
    const failures: string[] = [];
    for (let seed = FIRST; seed < FIRST + RUNS; seed++) {
      try {
        const { faults } = liveThrough(seed);
        if (faults.length > 0) failures.push(`seed ${seed}: ${faults.slice(0, 4).join("\n  ")}`);
      } catch (error) {
        // A thrown error is noted like a fault, so the remaining seeds still run.
        failures.push(`seed ${seed}: ${(error as Error).stack}`);
      }
    }
    expect(failures.slice(0, 5).join("\n"), `${failures.length} of ${RUNS} runs`).toBe("");
  },
  20_000 + RUNS * 500,
);
