/*
 * Puts hand-written records into a memory storage and checks which layout or view is read out of
 * them, also when they are old or damaged. The last test goes the other way: it changes a live
 * board, flushes its records and reads the same storage again. All keys end in the one code that
 * the loaders are asked for.
 */
import { expect, test } from "vitest";
import { keepFirstLayout } from "../../../src/screens/board/state/arrivals.js";
import { loadBoardLayout, loadPinBoardViewport } from "../../../src/screens/board/state/boardRecords.js";
import { MemoryStorage } from "../../support/memoryStorage.js";
import { createPin } from "./createPin.js";
import { openTestBoard } from "./openTestBoard.js";

const CODE = "123456";
/**
 * A string is stored as it is, so that a case can hold broken JSON such as "{"; anything else is
 * stringified first.
 */
const positionsOf = (records: Record<string, unknown>) => {
  const storage = new MemoryStorage();
  for (const [version, record] of Object.entries(records))
    storage.setItem(
      `nuvrel.pinBoardPositions.${version}`,
      typeof record === "string" ? record : JSON.stringify(record),
    );
  return Object.fromEntries(loadBoardLayout(storage, CODE).positions);
};

test.each([
  {
    name: "the first version's larger board",
    records: { "v1.123456": { a: { left: 16000, top: 16000 } } },
    positions: { a: { left: 3788, top: 3787.5 } },
  },
  {
    name: "cards that were scattered",
    records: { "v2.123456": { a: { left: 0, top: 0 }, b: { left: 2000, top: 0 } } },
    positions: { a: { left: 3544, top: 3787.5 }, b: { left: 4032, top: 3787.5 } },
  },
  {
    name: "a newest record that is damaged, though there are older ones",
    records: { "v4.123456": "{", "v3.123456": { a: { left: 1, top: 1 } } },
    positions: {},
  },
  {
    name: "a record with damaged places",
    records: { "v4.123456": { a: { left: 7000, top: 5 }, b: { left: "1", top: 1 }, c: null } },
    positions: { a: { left: 7000, top: 5 } },
  },
])("the positions come from $name", ({ records, positions }) => {
  expect(positionsOf(records)).toEqual(positions);
});

test("the first flag that there is says whether the board was arranged", () => {
  const storage = new MemoryStorage();
  storage.setItem(`nuvrel.pinBoardPositions.v3.${CODE}.manual`, "true");
  expect(loadBoardLayout(storage, CODE).isManual).toBe(true);
  // A stored "false" is an answer too: it must win over the "true" of v3 and not count as a
  // missing flag.
  storage.setItem(`nuvrel.pinBoardPositions.v4.${CODE}.manual`, "false");
  expect(loadBoardLayout(storage, CODE).isManual).toBe(false);
});

// Numbers are brought into their range: 9000 becomes 8000, -5 becomes 0 and zoom 10 becomes 3.
// With fit, the stored zoom gives way to the 0.1 that the caller hands in. A record that lacks
// fields is dropped whole, so even its valid worldX of 10 turns into 4000.
test.each([
  [
    { worldX: 9000, worldY: -5, zoom: 10, fit: false },
    { worldX: 8000, worldY: 0, zoom: 3, fit: false },
  ],
  [
    { worldX: 10, worldY: 20, zoom: 2, fit: true },
    { worldX: 10, worldY: 20, zoom: 0.1, fit: true },
  ],
  [{ worldX: 10 }, { worldX: 4000, worldY: 4000, zoom: 1, fit: false }],
])("the view %o opens as %o", (stored, view) => {
  const storage = new MemoryStorage();
  storage.setItem(`nuvrel.pinBoardViewport.v4.${CODE}`, JSON.stringify(stored));
  expect(loadPinBoardViewport(storage, CODE, 0.1)).toEqual(view);
});

test("a board opens as it was left, in the stored form", () => {
  const { board, storage } = openTestBoard([createPin("a", ""), createPin("b", "")]);
  keepFirstLayout(board);
  const sizes = new Map([
    ["a", { width: 500, height: 600, manual: true }],
    ["b", { width: 424, height: 700, manual: false, contentKey: "1:1" }],
  ]);
  // The size of b was measured and not set by hand, so it is not written. "gone" belongs to no pin
  // and is missing from the order that is read back.
  board.change({ sizes, positions: new Map([["a", { left: 1, top: 2 }]]), order: ["b", "a", "gone"] });
  board.records.flush();
  expect(storage.getItem(`nuvrel.pinBoardSizes.v2.${CODE}`)).toBe(
    '{"a":{"width":500,"height":600,"manual":true}}',
  );
  expect(loadBoardLayout(storage, CODE)).toEqual({
    positions: new Map([["a", { left: 1, top: 2 }]]),
    sizes: new Map([["a", { width: 500, height: 600, manual: true }]]),
    order: ["b", "a"],
    isManual: true,
  });
});
