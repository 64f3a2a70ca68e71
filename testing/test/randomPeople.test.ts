import { test, vi } from "vitest";
import { expectFaultlessRuns } from "./people/manyRuns.js";
import { runPeople } from "./people/room.js";

vi.spyOn(console, "debug").mockImplementation(() => {});
// Ids have the time in them, and a busy relay lets others go first after some milliseconds: by the real clock, no run could
// be repeated.
vi.useFakeTimers({ now: Date.UTC(2030, 0), toFake: ["setTimeout", "clearTimeout", "Date", "performance"] });

test("whatever people do, all of them end with the same document, and every word is there once", () =>
  expectFaultlessRuns(40, runPeople));

test("after power cuts only the last moment is missing", () =>
  expectFaultlessRuns(40, (seed, options) =>
    runPeople(seed, { ...options, powerCuts: true, clears: false, deletes: false }),
  ));
