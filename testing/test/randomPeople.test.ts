import { createRandom } from "@vantorel/testing";
import { expect, test, vi } from "vitest";
import { runPeople } from "./people/room.js";

vi.spyOn(console, "debug").mockImplementation(() => {});

/** RUNS=5000 SEED=0 tries thousands. A single run, as of a seed that has failed, tells its story. */
const RUNS = Number(process.env.RUNS ?? 40);
const FIRST = Number(process.env.SEED ?? 0);

test("whatever people do, all of them end with the same document, and every word is there once", async () => {
  const failures: string[] = [];
  for (let seed = FIRST; seed < FIRST + RUNS; seed++) {
    // Ids decide the order of some notes, so the seed has to decide the ids.
    vi.spyOn(Math, "random").mockImplementation(createRandom(seed + 0.5));
    const story: string[] = [];
    const options = RUNS === 1 ? { tell: (event: string) => story.push(event) } : {};
    const faults = await runPeople(seed, options).catch((error) => [String(error.stack)]);
    if (faults.length > 0) failures.push([`seed ${seed}: ${faults.join("\n  ")}`, ...story].join("\n"));
  }
  expect(failures.slice(0, 5).join("\n"), `${failures.length} of ${RUNS} runs`).toBe("");
}, 600_000);
