/*
 * Takes letters into the room under one note's id, then shares and takes them under the next
 * note's id, which must change nothing.
 */
import { expect, test } from "vitest";
import { shareLetters, takeLetters } from "../../../src/group/channel/texts/roomLetters.js";
import { findSeen } from "../../../src/texts/letters.js";
import { Runs } from "../../../src/texts/runs.js";

test.each(["c0ffee", "123456"])(
  "letters that go on in the next live note keep their names in the room, also from a note %s",
  (start) => {
    const [cleared, next] = [start.padEnd(64, "0"), "b".repeat(64)];
    // One author already begins with a number, and the second id has digits alone, so neither may
    // be mistaken for the other.
    const runs = Runs.of([
      { author: "actor:one", first: 0, length: 3 },
      { author: "7 actor:one", first: 0, length: 2 },
    ]);
    const inRoom = takeLetters({ ground: "", runs, seen: findSeen(runs) }, cleared);
    expect(takeLetters(shareLetters(inRoom, next), next)).toEqual(inRoom);
  },
);
