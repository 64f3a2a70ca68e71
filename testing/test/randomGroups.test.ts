import { createRandom } from "@vantorel/testing";
import { expect, test, vi } from "vitest";
import { runGroup } from "./people/groupLife.js";

vi.spyOn(console, "debug").mockImplementation(() => {});
// The relays' own timers would run by the real clock, and no run could be repeated.
vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });

// Ids decide the order of some notes and which group goes on, so the seed has to decide the ids.
vi.mock("node:crypto", async (importOriginal) => ({
  ...(await importOriginal<typeof import("node:crypto")>()),
  randomBytes: (size: number) => Buffer.from(Array.from({ length: size }, () => Math.random() * 256)),
}));

/** RUNS=300 SEED=0 tries hundreds. A single run, as of a seed that has failed, tells its story. */
const RUNS = Number(process.env.RUNS ?? 20);
const FIRST = Number(process.env.SEED ?? 0);

test("people whose computers become one group all end with the same notes, and every word is there once", async () => {
  const failures: string[] = [];
  for (let seed = FIRST; seed < FIRST + RUNS; seed++) {
    vi.spyOn(Math, "random").mockImplementation(createRandom(seed + 0.5));
    const story: string[] = [];
    const options = RUNS === 1 ? { tell: (event: string) => story.push(event) } : {};
    const faults = await runGroup(seed, options).catch((error) => [String(error.stack)]);
    if (faults.length > 0) failures.push([`seed ${seed}: ${faults.join("\n  ")}`, ...story].join("\n"));
  }
  expect(failures.slice(0, 5).join("\n"), `${failures.length} of ${RUNS} runs`).toBe("");
}, 600_000);
