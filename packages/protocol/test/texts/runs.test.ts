import { createRandom } from "@vantorel/testing";
import { expect, test } from "vitest";
import { findCommonLetters, findRunChanges, type Letters, writeLetters } from "../../src/texts/letters.js";
import { type LetterRun, Runs } from "../../src/texts/runs.js";

/** One by one, as nobody could keep them for a long text. */
type Twin = readonly (readonly [author: string, number: number])[];

const listLetters = (runs: Iterable<LetterRun>): Twin =>
  Array.from(runs).flatMap(({ author, first, length }) =>
    Array.from({ length }, (_, index) => [author, first + index] as const),
  );

test("whoever writes and deletes wherever, each letter keeps its name, and two versions tell what they have in common", () => {
  const random = createRandom(8);
  const pick = (end: number) => Math.floor(random() * (end + 1));
  const start = 200;
  const ground: Letters = {
    ground: "",
    runs: Runs.of([{ author: "", first: 0, length: start }]),
    seen: new Map([["", start - 1]]),
  };
  let letters = ground;
  let twin = listLetters(letters.runs);
  const versions = [letters];
  for (let step = 0; step < 2000; step++) {
    const name = ["Ann", "Bob"][pick(1)]!;
    const at = pick(twin.length);
    const [end, added] = [Math.min(twin.length, at + pick(2)), pick(3)];
    const first = (letters.seen.get(name) ?? -1) + 1;
    const change = { start: at, end, nextStart: at, nextEnd: at + added };
    letters = writeLetters(letters, [change], name);
    twin = twin.toSpliced(at, end - at, ...listLetters([{ author: name, first, length: added }]));
    versions.push(letters);
  }
  expect(listLetters(letters.runs)).toEqual(twin);
  expect(letters.runs, "However it came about").toEqual(Runs.of([...letters.runs]));
  for (const earlier of [versions.at(-2)!, versions[1900]!, versions[100]!, ground]) {
    const common = findCommonLetters(earlier, letters);
    const [before, names] = [listLetters(earlier.runs), new Set(twin.map(String))];
    const left = before.filter((letter) => names.has(String(letter)));
    expect(common.flatMap(({ from, length }) => before.slice(from, from + length))).toEqual(left);
    expect(common.flatMap(({ to, length }) => twin.slice(to, to + length))).toEqual(left);
    expect(earlier.runs.change(findRunChanges(earlier, letters))).toEqual(letters.runs);
  }
});
