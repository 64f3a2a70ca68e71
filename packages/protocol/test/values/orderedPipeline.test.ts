/*
 * Drives OrderedPipeline with a limit of 2 and records in which order operations begin. The first
 * test ends operations by hand to see when a place becomes free; the second hands in new ones
 * while earlier ones are finishing.
 */
import { expect, test } from "vitest";
import { OrderedPipeline } from "../../src/values/orderedPipeline.js";

function deferred() {
  let resolve!: (value: number) => void;
  let reject!: (error: Error) => void;
  // The executor runs at once, so both functions are set before they are returned.
  const promise = new Promise<number>((done, fail) => {
    resolve = done;
    reject = fail;
  });
  return { promise, resolve, reject };
}

test("operations begin in order and a few at a time, though later ones may end first or an earlier one fails", async () => {
  const pipeline = new OrderedPipeline(2);
  const begun: number[] = [];
  const answers = Array.from({ length: 4 }, () => deferred());
  const outcomes = answers.map(({ promise }, index) =>
    pipeline.run(() => {
      begun.push(index);
      return promise;
    }),
  );
  // Attached before anything fails, so the rejection of the first answer is never left unhandled.
  const settled = Promise.allSettled(outcomes);
  // setImmediate fires only after the pending promise callbacks have run, so whatever may begin
  // has begun by then.
  const turn = () => new Promise((done) => setImmediate(done));

  await turn();
  expect(begun).toEqual([0, 1]);
  // Operation 1 ends while 0 is still open: that frees one of the two places, and 2 begins.
  answers[1]!.resolve(1);
  await turn();
  expect(begun).toEqual([0, 1, 2]);
  answers[0]!.reject(new Error("broken"));
  await turn();
  expect(begun).toEqual([0, 1, 2, 3]);
  answers[2]!.resolve(2);
  answers[3]!.resolve(3);
  expect(await settled).toMatchObject([
    { reason: new Error("broken") },
    { value: 1 },
    { value: 2 },
    { value: 3 },
  ]);
});

test("none overtakes those that wait, whenever it is given", async () => {
  const pipeline = new OrderedPipeline(2);
  const begun: number[] = [];
  const give = (number: number) => pipeline.run(async () => void begun.push(number));
  const numbers = Array.from({ length: 20 }, (_, number) => number);
  const outcomes = numbers.slice(0, 3).map(give);
  for (const number of numbers.slice(3)) {
    // Yields for one microtask, so the new operations arrive at different moments of the others'
    // ending, when a freed place could wrongly go to a newcomer.
    await null;
    outcomes.push(give(number));
  }
  await Promise.all(outcomes);
  expect(begun).toEqual(numbers);
});
