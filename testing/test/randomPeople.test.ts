import { expect, test, vi } from "vitest";
import { runPeople } from "./people/room.js";

vi.spyOn(console, "debug").mockImplementation(() => {});

const RUNS = Number(process.env.RUNS ?? 40);
const FIRST = Number(process.env.SEED ?? 0);

test("whatever people do, all of them end with the same document, and every word is there once", async () => {
  const failures: string[] = [];
  for (let seed = FIRST; seed < FIRST + RUNS; seed++) {
    const faults = await runPeople(seed).catch((error) => [String(error.stack)]);
    if (faults.length > 0) failures.push(`seed ${seed}: ${faults.join("\n  ")}`);
  }
  expect(failures.slice(0, 5).join("\n"), `${failures.length} of ${RUNS} runs`).toBe("");
});
