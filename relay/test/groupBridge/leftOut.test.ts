/*
 * Follows deleted and left-out notes through histories with ten places, first with `joinHistories`
 * and `isPushedOut`, then with `keepLeftOut` on a bridge reduced to a few fields.
 */
import { type AutoDeletedNote, EMPTY_DOCUMENT } from "@vantorel/protocol";
import { expect, test } from "vitest";
import type { BridgeState } from "../../src/groupBridge/bridgeState.js";
import { isPushedOut, joinHistories } from "../../src/groupBridge/leftOut.js";
import { keepLeftOut } from "../../src/groupBridge/mirrorGroup.js";

test("of notes that were deleted at the same time, the group keeps those for which a room's history has no place", () => {
  const note = EMPTY_DOCUMENT(1).live;
  const entry = (id: string, deletedAt: number) => ({ id, note, deletedAt }) as AutoDeletedNote;
  const shared = [..."abcdefghi"].map((id) => entry(id, 1));
  const before = [entry("left-out:own", 2), ...shared];
  // The new entry takes a place, so "i" drops out of the room's history without anyone having
  // removed it. The group doesn't have "left-out:own", so it still has a place for "i".
  const after = [entry("new", 3), ...before.slice(0, 9)];
  const ids = joinHistories(shared, before, after).map(({ id }) => id);
  expect(ids.sort()).toEqual([..."abcdefghi", "new"]);
  expect(shared.filter((known) => isPushedOut(known, after))).toEqual([shared.at(-1)]);
});

test("what a full board had no place for stays in the history when it overflows again and again", () => {
  const document = EMPTY_DOCUMENT(1);
  const room = { document, autoDeletedNotes: [], deletedPinIds: [], textHistory: {} };
  const callbacks = {
    // Writes each new history back to the room, so the next call finds what the last one kept.
    onView: ({ history }: { history: AutoDeletedNote[] }) =>
      Object.assign(room, { autoDeletedNotes: history }),
  };
  const bridge = { busy: 0, now: Date.now, room, shown: {}, callbacks } as unknown as BridgeState;
  const keep = (ids: string) =>
    keepLeftOut(
      bridge,
      [...ids].map((id) => ({ ...document.live, id, text: id })),
      [],
    );
  // Once more after a kill.
  expect([keep("abcde"), keep("fghij"), keep("fghij")]).toEqual([true, true, true]);
  // Five and five fill the ten places, and repeating the second five takes no more; an eleventh is
  // refused and the ten stay.
  expect(() => keep("k")).toThrow("Sync storage is full. Your data was kept.");
  expect(room.autoDeletedNotes).toHaveLength(10);
});
