/*
 * Checks what the recorder of LAN steps emits and what it drops, and which number each failure
 * code gets. `start` supplies a clock that the tests move by hand and a listener that throws after
 * storing each event, so these tests also show that a failing listener doesn't disturb the
 * recorder.
 */
import { expect, test } from "vitest";
import {
  createGroupLanDiagnostics,
  GROUP_LAN_QA_MARKER,
  type GroupLanEvent,
} from "../../../src/mesh/diagnostics/groupLanDiagnostics.js";
import { groupLanFailureReason } from "../../../src/mesh/diagnostics/lanStages.js";

function start(limit?: number) {
  const events: GroupLanEvent[] = [];
  const clock = { now: 1000.7 };
  const recorder = createGroupLanDiagnostics({
    marker: GROUP_LAN_QA_MARKER,
    limit,
    now: () => clock.now,
    onEvent(event) {
      events.push(event);
      throw new Error("Nobody hears of this.");
    },
  })!;
  return { events, clock, recorder };
}

test("each step is numbered, with the time since its attempt began", () => {
  const { events, clock, recorder } = start();
  const trace = recorder.begin(1);
  clock.now = 1500;
  recorder.record(trace, 15, 5, 90_000.5);
  // The clock goes back here, yet the next event keeps 1500: recorded times never decrease. That
  // event has no trace, so its attempt and elapsed time are 0.
  clock.now = 1200;
  recorder.record(undefined, 50);
  // Times lose their fraction, 1000.7 becoming 1000, and the delay of 90,000.5 is cut to 60,000.
  expect(events).toEqual([
    { seq: 1, attempt: 1, stage: 1, reason: 0, atMs: 1000, elapsedMs: 0, delayMs: 0 },
    { seq: 2, attempt: 1, stage: 15, reason: 5, atMs: 1500, elapsedMs: 500, delayMs: 60_000 },
    { seq: 3, attempt: 0, stage: 50, reason: 0, atMs: 1500, elapsedMs: 0, delayMs: 0 },
  ]);
});

test("what has no number is left out", () => {
  const { events, clock, recorder } = start();
  // Each entry breaks one limit: a stage outside 1 to 50 or not whole, a reason that is too large,
  // or a delay that is negative or not a number.
  for (const [stage, reason, delay] of [[0], [51], [1.5], [1, 8], [1, 0, -1], [1, 0, Number.NaN]])
    recorder.record(undefined, stage!, reason, delay);
  clock.now = Number.NaN;
  expect([recorder.begin(1), events]).toEqual([undefined, []]);
});

test.each([
  [undefined, 1024],
  [5000, 1024],
  [2.9, 2],
  [-1, 0],
])("with a limit of %s there are %i events", (limit, expected) => {
  const { events, recorder } = start(limit);
  // More than the largest limit of 1024, so the recorder is full in every row.
  for (let index = 0; index < 1030; index++) recorder.record(undefined, 1);
  expect(events).toHaveLength(expected);
  expect(recorder.begin(1)).toBeUndefined();
});

test("nothing is recorded without the marker", () => {
  for (const marker of [undefined, "", GROUP_LAN_QA_MARKER.slice(1)])
    expect(createGroupLanDiagnostics({ marker, onEvent() {} })).toBeUndefined();
});

test.each([
  ["secure_ready_timeout", 2],
  ["reconnect_failed", 3],
  ["secure_transport_aborted", 4],
  ["secure_socket_closed", 5],
  ["secure_transport_unavailable", 6],
  ["secure_transport_closed", 1],
  [undefined, 1],
])("the code %s has the reason %i", (code, reason) => {
  expect(groupLanFailureReason(code)).toBe(reason);
});
