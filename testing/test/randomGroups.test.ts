import { test, vi } from "vitest";
import { runGroup } from "./people/groupLife.js";
import { expectFaultlessRuns } from "./people/manyRuns.js";

vi.spyOn(console, "debug").mockImplementation(() => {});
// The relays' own timers would run by the real clock, ids have the time in them, and a busy relay lets others go first after
// some milliseconds: no run could be repeated.
vi.useFakeTimers({ now: Date.UTC(2030, 0), toFake: ["setTimeout", "clearTimeout", "Date", "performance"] });

// Ids decide the order of some notes and which group goes on, so the seed has to decide the ids.
const { randomBytes } = vi.hoisted(() => ({
  randomBytes: (size: number) => Buffer.from(Array.from({ length: size }, () => Math.random() * 256)),
}));
vi.mock("node:crypto", async (importOriginal) => ({
  ...(await importOriginal<typeof import("node:crypto")>()),
  randomBytes,
}));
// The real one draws ahead: a run would get ids of the one before it.
vi.mock("@vantorel/relay/groupBridge/identifiers", async (importOriginal) => ({
  ...(await importOriginal<typeof import("@vantorel/relay/groupBridge/identifiers")>()),
  createFreshId: () => randomBytes(24).toString("base64url"),
}));

test("people whose computers become one group all end with the same notes, and every word is there once", () =>
  expectFaultlessRuns(20, runGroup));

test("after power cuts only the last moment is missing", () =>
  expectFaultlessRuns(20, (seed, options) =>
    runGroup(seed, { ...options, killsOften: true, clears: false, deletes: false }),
  ));
