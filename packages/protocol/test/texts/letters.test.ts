/*
 * Reads runs stored with one note, stores them again for the next note, and expects equal runs
 * when they are read back.
 */
import { expect, test } from "vitest";
import { findSeen, readLetters, withLetters } from "../../src/texts/letters.js";

test.each(["c0ffee", "123456"])(
  "letters that go on in the next live note keep their names, also from a note %s",
  (start) => {
    const [cleared, next] = [start.padEnd(64, "0"), "b".repeat(64)];
    const version = { actor: "actor:one", counter: 7, value: { text: "Tea" } };
    const told = { ground: "", authors: ["6 actor:one"], seen: [0, -1, 1], runs: [0, 0, 1, 2, 0, 2] };
    const { runs } = readLetters({ ...version, letters: told }, cleared);
    const moved = withLetters(version, next, { ground: "", runs, seen: findSeen(runs) }, {});
    // The clone shows that the stored form is plain data that survives structured cloning.
    expect([...readLetters(structuredClone(moved), next).runs]).toEqual([...runs]);
  },
);
