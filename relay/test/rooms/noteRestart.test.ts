/*
 * Notes nine restarts at given times in one room and checks which are kept.
 */
import { expect, test } from "vitest";
import { createRoom } from "../../src/rooms/createRoom.js";
import { noteRestart } from "../../src/rooms/noteRestart.js";

test("a room knows its last eight restarts in their order, also where a clock was set back", () => {
  const room = createRoom("123456", [], 0);
  // The 20 after 50 counts as 51, and the second 60 as 61, so times keep rising. The ninth restart
  // pushes out the first, 1.
  for (const now of [1, 2, 3, 50, 20, 60, 60, 70, 80]) noteRestart(new Map([["123456", room]]), now);
  expect(room.restarts.map(({ at }) => at)).toEqual([2, 3, 50, 51, 60, 61, 70, 80]);
});
