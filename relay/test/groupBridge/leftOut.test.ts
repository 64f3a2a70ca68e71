import type { AutoDeletedNote } from "@vantorel/protocol";
import { expect, test } from "vitest";
import { isPushedOut, joinHistories } from "../../src/groupBridge/leftOut.js";

test("of notes that were deleted at the same time, the group keeps those for which a room's history has no place", () => {
  const entry = (id: string, deletedAt: number) => ({ id, deletedAt }) as AutoDeletedNote;
  const shared = [..."abcdefghi"].map((id) => entry(id, 1));
  const before = [entry("left-out:own", 2), ...shared];
  const after = [entry("new", 3), ...before.slice(0, 9)];
  const ids = joinHistories(shared, before, after).map(({ id }) => id);
  expect(ids.sort()).toEqual([..."abcdefghi", "new"]);
  expect(shared.filter((known) => isPushedOut(known, after))).toEqual([shared.at(-1)]);
});
