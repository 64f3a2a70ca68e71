import { createRandom } from "@vantorel/testing";
import { expect, vi } from "vitest";

/** Lives a run through and returns what went wrong in it, as text; tells its story while it does. */
type Live = (seed: number, options: { tell?: (event: string) => void }) => Promise<string[]>;

/**
 * Expects runs without faults. RUNS=5000 SEED=0 tries thousands. A single run, as of a seed that has failed, tells its
 * story.
 */
export async function expectFaultlessRuns(count: number, live: Live): Promise<void> {
  const runs = Number(process.env.RUNS ?? count);
  const first = Number(process.env.SEED ?? 0);
  const failures: string[] = [];
  for (let seed = first; seed < first + runs; seed++) {
    // Ids decide the order of some notes, so the seed has to decide the ids.
    vi.spyOn(Math, "random").mockImplementation(createRandom(seed + 0.5));
    const story: string[] = [];
    const options = runs === 1 ? { tell: (event: string) => story.push(event) } : {};
    const faults = await live(seed, options).catch((error) => [String(error.stack)]);
    if (faults.length > 0) failures.push([`seed ${seed}: ${faults.join("\n  ")}`, ...story].join("\n"));
  }
  const others = failures.slice(5).map((failure) => failure.split("\n", 1)[0]);
  expect([...failures.slice(0, 5), ...others].join("\n"), `${failures.length} of ${runs} runs`).toBe("");
}
