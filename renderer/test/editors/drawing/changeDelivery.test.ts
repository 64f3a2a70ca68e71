/*
 * Checks how a ChangeDelivery spaces out the previews of a gesture, ends it with a commit or a
 * withdrawal, and settles with what the host sends back. `deliver` gives it a hand-driven clock,
 * hands it [a] and starts a gesture, so each test begins at time 0 from that state. The host's
 * callbacks write to a log whose entries start with the time and name a drawing by id and number
 * of points: `a1 b2` is a with one point and b with two.
 */
import type { DrawingPath } from "@vantorel/protocol";
import { expect, it } from "vitest";
import { ChangeDelivery } from "../../../src/editors/drawing/changeDelivery.js";
import { drawing } from "./exampleDrawings.js";

const [a, b, remote] = ["a", "b", "remote"].map((id) => drawing(id, [[0.5, 0.5]])) as [
  DrawingPath,
  DrawingPath,
  DrawingPath,
];
/**
 * These share their ids with a and b but have a second point, so they stand for later states of
 * the same drawings.
 */
const [longerA, longer] = ["a", "b"].map((id) =>
  drawing(id, [
    [0.5, 0.5],
    [0.6, 0.6],
  ]),
) as [DrawingPath, DrawingPath];

/** A delivery on a clock that only moves by hand. */
function deliver() {
  let time = 0;
  let timers: { at: number; call: () => void }[] = [];
  const log: string[] = [];
  const name = (drawings: DrawingPath[]) => drawings.map(({ id, points }) => id + points.length).join(" ");
  const delivery = new ChangeDelivery(
    {
      onBeginChange: () => log.push(`${time} begin`),
      onChange: (drawings, previous) => log.push(`${time} ${name(drawings)} from ${name(previous)}`),
      onShow: () => {},
    },
    {
      now: () => time,
      schedule(call, milliseconds) {
        const timer = { at: time + milliseconds, call };
        timers.push(timer);
        return () => {
          timers = timers.filter((other) => other !== timer);
        };
      },
    },
  );
  // Runs the due timers in order of time and picks the next one afresh after each call, since a
  // call may schedule or cancel others. The clock stands at the timer's own time during its call:
  // passing from 30 to 60 logs a timer due at 50 as 50.
  const pass = (milliseconds: number) => {
    const end = time + milliseconds;
    for (let next: (typeof timers)[0] | undefined; ; ) {
      next = timers.filter(({ at }) => at <= end).sort((left, right) => left.at - right.at)[0];
      if (!next) break;
      time = next.at;
      timers = timers.filter((timer) => timer !== next);
      next.call();
    }
    time = end;
  };
  // This comes before the start so that the first report has [a] as its previous state.
  delivery.receive([a]);
  delivery.start();
  return { delivery, log, pass };
}

it("previews come every 50 ms with the latest state, and a commit at once and last", () => {
  const { delivery, log, pass } = deliver();
  for (const state of [[a, b], [a], [a, longer]]) {
    delivery.beginChange();
    delivery.offer(state);
    pass(10);
  }
  pass(30);
  delivery.offer([a, b]);
  delivery.commit([a, longer]);
  pass(100);
  // The offer at 0 goes out at once. Those at 10 and 20 wait until 50, when only the later one is
  // sent. The offer at 60 would have to wait again, but the commit at 60 replaces it, and nothing
  // follows in the next 100 ms.
  expect(log).toEqual(["0 begin", "0 a1 b1 from a1", "50 a1 b2 from a1 b1", "60 a1 b2 from a1 b2"]);
});

it("a gesture that came to nothing gives the host back what it had, unless it never heard of it", () => {
  const { delivery, log, pass } = deliver();
  delivery.offer([a, b]);
  delivery.withdraw();
  pass(1);
  delivery.start();
  delivery.offer([a, b]);
  delivery.withdraw();
  pass(100);
  // The second gesture starts at 1 ms, too soon after the report at 0 for its preview to go out.
  // It is withdrawn while still waiting, so there is nothing to take back and not even a begin.
  expect(log).toEqual(["0 begin", "0 a1 b1 from a1", "0 a1 from a1 b1"]);
});

it.each([
  ["an undone stroke counts as new", [a, b], [a], ["0 begin", "0 a1 b2 from a1"]],
  ["an undone change counts anew", [a, longer], [a, { ...b }], ["0 begin", "0 a1 b2 from a1 b1"]],
  ["its own preview changes nothing", [a, b], [a, { ...b }], ["0 a1 b2 from a1 b1"]],
  ["what others deleted stays deleted", [longerA], [], ["0 a1 b2 from a2"]],
])("a gesture goes on after the host gave back something else: %s", (_, preview, input, calls) => {
  const { delivery, log } = deliver();
  delivery.offer(preview);
  delivery.receive([...preview]);
  delivery.receive(input);
  delivery.commit([a, longer]);
  // Leaves out the begin and the first preview, which come before the host's answers. In the last
  // row the previous state still holds a, so the host can tell a deletion by others from a drawing
  // that is new.
  expect(log.slice(2)).toEqual(calls);
});

it("a commit doesn't wait for a drawing that another device deleted", () => {
  const { delivery } = deliver();
  delivery.commit([longerA]);
  delivery.receive([remote]);
  expect(delivery.drawings).toEqual([remote]);
});

it.each([
  ["its copy", [a, { ...longer }], null],
  ["what others drew beside it", [a, remote, longer], null],
  ["an older preview of it", [a, b], [a, longer]],
  ["the state before it", [a], [a, longer]],
])("a commit is shown until the host gives back %s", (_, input, shown) => {
  // Giving back is judged by content, as a copy of b with both points ends the working copy, while
  // b with one point doesn't. After the 1000 ms the host's own array is shown, even if it never
  // took the commit.
  const { delivery, pass } = deliver();
  delivery.commit([a, longer]);
  delivery.receive(input);
  expect(delivery.workingCopy).toEqual(shown);
  expect(delivery.drawings).toEqual(shown ?? input);
  pass(1000);
  expect(delivery.drawings).toBe(input);
});

it("a removed drawing counts as missing until the host has let go of it", () => {
  const { delivery } = deliver();
  delivery.commit([]);
  delivery.receive([a]);
  expect(delivery.drawings).toEqual([]);
  delivery.receive([remote]);
  expect(delivery.drawings).toEqual([remote]);
});
