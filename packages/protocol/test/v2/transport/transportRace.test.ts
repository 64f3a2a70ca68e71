/*
 * Checks the order and delays in which routes are tried, and then the race that follows such a
 * plan. Planning is a pure function, so its tests compare short strings of id and start time. The
 * race runs on fake timers: a helper builds scripted routes, the test advances the clock, and the
 * log shows the exact order of starts, cancellations, indicator changes and closes.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import {
  planSecureTransportAttempts,
  type SecureTransportCandidate,
} from "../../../src/v2/transport/transportPlanner.js";
import { raceSecureTransportCandidates } from "../../../src/v2/transport/transportRace.js";

/**
 * The default address contains the id, so candidates stay distinct unless a test passes the same
 * address on purpose; the planner drops duplicates.
 */
const lan = (id: string, url = `ws://10.0.0.1/${id}`) => ({ id, kind: "lan", url }) as const;
const cloud = (id: string, url = `wss://relay.example/${id}`) => ({ id, kind: "cloud", url }) as const;

describe("the plan", () => {
  const plan = (candidates: readonly object[], options: object = {}) =>
    planSecureTransportAttempts({
      secureV2Available: true,
      candidates: candidates as SecureTransportCandidate[],
      ...options,
    }).map(({ candidate, startAfterMs }) => `${candidate.id} ${startAfterMs}`);

  // Routes of one kind start 75 ms apart, and the cloud begins at 350 when a local route exists.
  // The last success only reorders its own kind: d moves ahead of c, at 350 and 350 + 75 = 425,
  // but not ahead of a. In the case of unusable candidates, the final one repeats an id and an
  // address of rejected ones and is still planned, so only accepted candidates may count as seen.
  test.each<[string, readonly object[], object, string[]]>([
    ["holds the cloud back", [cloud("c"), lan("a"), lan("b")], {}, ["a 0", "b 75", "c 350"]],
    ["asks the cloud at once when nothing else is there", [cloud("c")], {}, ["c 0"]],
    [
      "prefers what worked last, within its kind",
      [lan("a"), cloud("c"), cloud("d")],
      { lastSuccessfulCandidateId: "d" },
      ["a 0", "d 350", "c 425"],
    ],
    ["takes another delay", [lan("a"), cloud("c")], { cloudFallbackDelayMs: 0 }, ["a 0", "c 0"]],
    ["is empty without the secure protocol", [lan("a")], { secureV2Available: false }, []],
    [
      "drops what can't be used, which blocks nothing",
      [lan("a b"), { ...lan("a"), kind: "usb" }, cloud("a", "ws://10.0.0.1/x"), lan("a", "ws://10.0.0.1/x")],
      {},
      ["a 0"],
    ],
    ["has no id and no address twice", [lan("a"), lan("a", "ws://b"), lan("b", lan("a").url)], {}, ["a 0"]],
  ])("%s", (_, candidates, options, expected) => {
    expect(plan(candidates, options)).toEqual(expected);
  });

  // The candidate list is empty here, so the delay has to be checked even when there is nothing to
  // plan.
  test.each([10_001, -1, 2.5])("refuses a delay of %d", (cloudFallbackDelayMs) => {
    expect(() => plan([], { cloudFallbackDelayMs })).toThrow("Invalid secure transport fallback delay.");
  });
});

describe("the race", () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  /** Routes that connect (or fail) after so many milliseconds, and a log of all that happens. */
  function race(routes: Record<string, number | { failsAfter: number }>, options: object = {}) {
    const log: string[] = [];
    const result = raceSecureTransportCandidates({
      secureV2Available: true,
      candidates: Object.keys(routes).map((id) => (id.startsWith("cloud") ? cloud(id) : lan(id))),
      onConnectingChange: (isConnecting) => log.push(`connecting ${isConnecting}`),
      connect: async (candidate, signal) => {
        log.push(`start ${candidate.id}`);
        // The signal is only logged and the connection attempt goes on, as a real one may when it
        // is aborted too late. That is how a loser can still connect.
        signal.addEventListener("abort", () => log.push(`cancel ${candidate.id}`));
        const route = routes[candidate.id]!;
        const delay = typeof route === "number" ? route : route.failsAfter;
        await new Promise((resolve) => setTimeout(resolve, delay));
        if (typeof route !== "number") throw new Error(candidate.id);
        const close = async () => {
          log.push(`close ${candidate.id}`);
          // Closing a loser may fail with nobody awaiting it; the race has to absorb that, or it
          // would surface as an unhandled rejection.
          throw new Error("nobody listens");
        };
        return { candidate, close };
      },
      ...options,
    });
    return { log, result };
  }

  test("a quick answer in the local network leaves the cloud alone", async () => {
    const { log, result } = race({ lan: 100, cloud: 0 });
    await vi.advanceTimersByTimeAsync(2000);
    expect(await result).toMatchObject({ connection: { candidate: lan("lan") }, connectingWasShown: false });
    // The local route connects at 100 ms, before the cloud's start at 350, so the cloud never
    // appears even after 2000 ms. The winner's own signal is aborted as well, which must not be
    // taken as closing its connection.
    expect(log).toEqual(["start lan", "cancel lan"]);
  });

  test("the first that connects wins; a late one is cancelled, and closed when it connects after all", async () => {
    // The cloud starts at 350 and connects at 350 + 400 = 750, ahead of the local route at 1000.
    // That one is cancelled at 750 and closed when it connects.
    const { log, result } = race({ lan: 1000, cloud: 400 });
    await vi.advanceTimersByTimeAsync(2000);
    expect(await result).toMatchObject({
      connection: { candidate: cloud("cloud") },
      connectingWasShown: true,
    });
    expect(log).toEqual([
      "start lan",
      "start cloud",
      "connecting true",
      "cancel lan",
      "cancel cloud",
      "connecting false",
      "close lan",
    ]);
  });

  test("it is lost only when every route has failed, with their errors in that order", async () => {
    const { log, result } = race({
      lan: { failsAfter: 700 },
      lan2: { failsAfter: 0 },
      cloud: { failsAfter: 0 },
    });
    // The handler is attached before the clock moves; otherwise the rejection would occur with
    // nobody listening.
    const failure = result.catch((error: AggregateError) => error);
    await vi.advanceTimersByTimeAsync(2000);
    // The errors follow the time of failure, not the order of the candidates: lan starts first but
    // fails last, at 700.
    expect(await failure).toMatchObject({
      message: "secure_transport_all_routes_failed",
      errors: [{ message: "lan2" }, { message: "cloud" }, { message: "lan" }],
    });
    expect(log.at(-1)).toBe("connecting false");
  });

  test("a connection for another route is closed and counts as a failure", async () => {
    const close = vi.fn(async () => {});
    // The replaced connect answers with a candidate other than the one it was asked for, so the
    // race has to compare the two before it accepts a connection.
    const { result } = race({ lan: 0 }, { connect: async () => ({ candidate: lan("other"), close }) });
    const failure = result.catch((error: AggregateError) => error.errors);
    await vi.advanceTimersByTimeAsync(100);
    expect(await failure).toMatchObject([{ message: "secure_transport_invalid_connection" }]);
    expect(close).toHaveBeenCalledOnce();
  });

  test("without a usable route it fails at once", async () => {
    await expect(race({}).result).rejects.toThrow("secure_transport_unavailable");
    // A bad option has to arrive as a rejection too, since a synchronous throw would escape the
    // matcher. Neither case advances the fake clock, so neither failure may depend on a timer.
    await expect(race({ lan: 0 }, { connectingIndicatorDelayMs: 30_001 }).result).rejects.toThrow(
      "Invalid connecting indicator delay.",
    );
  });
});
