/*
 * Checks how the layout records of a pin board are merged when its room moves. The tests fill the
 * five records of the old and the new room, call a merge function and read the layout from the
 * writes it returns. The first merge fills gaps in the new room, the late one also compares the
 * old room with an earlier snapshot, and malformed records make the merge throw.
 */
import { describe, expect, it } from "vitest";
import { pinBoardLayoutKeys } from "../../src/relocation/boardLayoutRecords.js";
import {
  mergeLatePinBoardLayout,
  mergePinBoardLayout,
  type PinBoardLayoutWrite,
} from "../../src/relocation/mergePinBoardLayout.js";
import { MemoryStorage } from "../support/memoryStorage.js";

const [FROM, TO] = ["111111", "222222"];
const PINS = new Set(["a", "b", "c"]);
const at = (left: number) => ({ left, top: 0 });
const view = (zoom: number) => ({ worldX: 0, worldY: 0, zoom });

/** Positions, manual flag, sizes, order and viewport. */
function store(storage: MemoryStorage, code: string, values: unknown[]): void {
  for (const [index, key] of pinBoardLayoutKeys(code).entries())
    if (values[index] !== undefined) storage.setItem(key, JSON.stringify(values[index]));
}
const read = (writes: PinBoardLayoutWrite[]) =>
  pinBoardLayoutKeys(TO).map((key) => {
    // A key without a write comes out as undefined, so the expected arrays also show which records
    // stay untouched.
    const write = writes.find((other) => other.key === key);
    return write && JSON.parse(write.value!);
  });

describe("the board's layout on the way to another room", () => {
  it("brings the places of moving pins and leaves what is there", () => {
    const storage = new MemoryStorage();
    store(storage, FROM, [{ a: at(1), b: at(1), stays: at(1) }, undefined, undefined, ["a", "b"], view(1)]);
    store(storage, TO, [{ b: at(2) }, undefined, undefined, ["b", "c"], view(2)]);
    // "stays" isn't among the moving pins and is dropped. "b" keeps its place 2 in the new room,
    // and "a" goes behind the order that is there.
    expect(read(mergePinBoardLayout(storage, FROM, TO, PINS))).toEqual([
      { a: at(1), b: at(2) },
      true,
      undefined,
      ["b", "c", "a"],
      view(2),
    ]);
  });

  it("prefers what was arranged in the old room after the move, and only that", () => {
    const storage = new MemoryStorage();
    store(storage, FROM, [{ a: at(1), b: at(1) }, false, undefined, ["a", "b"], view(1)]);
    const earlier = Object.fromEntries(pinBoardLayoutKeys(FROM).map((key) => [key, storage.getItem(key)]));
    store(storage, TO, [{ a: at(2), b: at(2) }, true, undefined, ["b", "c"], view(2)]);
    store(storage, FROM, [{ a: at(3), b: at(1) }, false, undefined, ["b", "a"], view(1)]);
    // Since the snapshot "a" went from 1 to 3, so 3 wins, while "b" is unchanged and keeps the new
    // room's 2. The order was changed too, so "b", "a" come first and "c" follows.
    expect(read(mergeLatePinBoardLayout(storage, FROM, TO, PINS, earlier))).toEqual([
      { a: at(3), b: at(2) },
      true,
      undefined,
      ["b", "a", "c"],
      view(2),
    ]);
  });

  // Leading undefined values put the faulty one into its slot. The label is also the part of the
  // error message that is expected.
  it.each([
    ["position coordinates", [{ a: { left: "1", top: 0 } }]],
    ["position entry", [{ "": at(1) }]],
    ["manual-layout flag", [undefined, "yes"]],
    ["size dimensions", [undefined, undefined, { a: { width: 1, height: 1, manual: false } }]],
    ["order", [undefined, undefined, undefined, [1]]],
    ["viewport values", [undefined, undefined, undefined, undefined, view(0)]],
  ])("refuses a record with a wrong %s", (name, values) => {
    const storage = new MemoryStorage();
    store(storage, FROM, values);
    expect(() => mergePinBoardLayout(storage, FROM, TO, PINS)).toThrow(`Pin Board ${name}`);
  });
});
