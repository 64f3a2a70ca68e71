/*
 * Runs writeTogether for a row of seeds and gathers the faults of each before failing, so the
 * message names the seeds. Setting SEED to one of them and RUNS to 1 repeats it alone and prints
 * its log.
 */
import { expect, test } from "vitest";
import { writeTogether } from "./support/people.js";

const RUNS = Number(process.env.RUNS ?? 40);
const FIRST = Number(process.env.SEED ?? 0);

test(
  "whoever writes at once, over whatever links, all end with one text that has every letter once",
  async () => {
    const failures: string[] = [];
    for (let seed = FIRST; seed < FIRST + RUNS; seed++) {
      const { faults, log } = await writeTogether(seed, RUNS === 1);
      if (faults.length > 0) failures.push(`seed ${seed}: ${faults.slice(0, 4).join("\n  ")}`);
      if (faults.length > 0 && RUNS === 1) console.log(log.join("\n"));
    }
    expect(failures.slice(0, 5).join("\n"), `${failures.length} of ${RUNS} runs`).toBe("");
  },
  20_000 + RUNS * 1000,
);
