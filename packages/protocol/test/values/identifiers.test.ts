/*
 * Checks the texts that the identifier functions produce, with fixed times and fixed random
 * numbers so that results can be compared exactly, and the order in which identifiers sort.
 */
import { expect, test } from "vitest";
import {
  compareStableIdentifiers,
  createDerivedId,
  createId,
  createRoomCode,
  isBoundedIdentifier,
} from "../../src/index.js";

/** A random source that yields the given numbers in turn. */
const drawing = (...numbers: number[]) => ({
  // Each call uses up one number, so a list of three stands for two rejected draws and one that
  // counts.
  getRandomValues: (target: Uint32Array) => target.fill(numbers.shift()!),
});

test("an identifier tells its kind and its time", () => {
  // The middle part is the time in milliseconds, written in base 36.
  expect(createId("note", 1_700_000_000_000)).toMatch(/^note-loyw3v28-[0-9a-z]{8}$/);
  expect(createId()).toMatch(/^client-/);
});

// A code is 100000 plus the draw modulo 900,000: 4,294,799,999 leaves 899,999 and gives 999999.
// From 4,294,800,000, which is 4,772 times 900,000, up to 2^32 - 1 the draws are repeated, as they
// would favour low codes.
test.each([
  [[0], "100000"],
  [[4_294_799_999], "999999"],
  [[4_294_800_000, 2 ** 32 - 1, 1], "100001"],
])("random numbers %j give the room code %s", (numbers, code) => {
  expect(createRoomCode(drawing(...numbers))).toBe(code);
});

test("no room code without a secure random source", () => {
  expect(createRoomCode()).toMatch(/^[1-9][0-9]{5}$/);
  expect(() => createRoomCode({} as never)).toThrow(
    "Secure random number generation is required to create a pairing code.",
  );
});

test("derived ids are plain while they fit and stay distinct identifiers when they don't", () => {
  // 12 + 102 + 1 + 13 characters make 128, and the id is still plain.
  expect(createDerivedId("auto-delete:", "n".repeat(102), 1_700_000_000_000)).toBe(
    `auto-delete:${"n".repeat(102)}:1700000000000`,
  );
  // The two names differ only in their last character, which merely cutting them short would lose;
  // the 32 hex digits keep the ids apart.
  const long = ["a", "b"].map((last) =>
    createDerivedId("auto-delete:", "n".repeat(127) + last, 1_700_000_000_000),
  );
  expect(long.every(isBoundedIdentifier)).toBe(true);
  expect(long[0]).toMatch(/^auto-delete:n+:[0-9a-f]{32}:1700000000000$/);
  expect(new Set(long).size).toBe(2);
});

test("identifiers are ordered by code unit", () => {
  // A locale's order would put "Z" last; by code unit capitals precede small letters.
  expect(["b", "a", "aa", "Z", "é"].sort(compareStableIdentifiers)).toEqual(["Z", "a", "aa", "b", "é"]);
  expect(compareStableIdentifiers("a", "a")).toBe(0);
});
