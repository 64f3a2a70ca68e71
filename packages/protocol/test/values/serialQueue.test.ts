/*
 * Gives SerialQueue a failing asynchronous operation, one that throws at once and one that
 * succeeds, and checks that they don't overlap and that a failure reaches only its own caller.
 */
import { expect, test } from "vitest";
import { SerialQueue } from "../../src/index.js";

test("operations run one at a time in order, and each caller learns of its own outcome", async () => {
  const queue = new SerialQueue();
  const events: string[] = [];
  const operation = (name: string, end: () => string) => async () => {
    events.push(`${name} begins`);
    // The pause leaves room for another operation to slip between the two events if the queue let
    // it.
    await new Promise((done) => setImmediate(done));
    events.push(`${name} ends`);
    return end();
  };
  const fail = () => {
    throw new Error("broken");
  };

  const outcomes = [
    queue.run(operation("first", fail)),
    queue.run(fail),
    queue.run(operation("last", () => "done")),
  ];
  // Fulfils even though two of the operations failed.
  await queue.settled();

  expect(events).toEqual(["first begins", "first ends", "last begins", "last ends"]);
  expect(await Promise.allSettled(outcomes)).toMatchObject([
    { reason: new Error("broken") },
    { reason: new Error("broken") },
    { value: "done" },
  ]);
});
