/*
 * Checks how much of a very long text firstLinesOf keeps, above all where writing directions mix.
 */
import { expect, it } from "vitest";
import { firstLinesOf } from "../../../src/editors/text/model/lineLimit.js";

// Ordinary mixed text stays whole: 17 × 5,000 is 85,000. Of 300,000 isolated letters, 3 characters
// each, 10,000 remain.
it.each([
  ["a long text in Hebrew with numbers is shown whole", "שלום, עולם 2027. ".repeat(5_000), 85_000],
  ["so is one with English words among it", "שלום hello שלום עולם ".repeat(4_000), 84_000],
  [
    "of one whose letters alternate between both directions one sees the beginning",
    "aא".repeat(500_000),
    20_001,
  ],
  ["empty lines below that beginning aren't shown", `word${"\n".repeat(999_990)}`, 4],
  ["so it is where invisible marks isolate each letter", "\u2067a\u2069".repeat(300_000), 30_000],
])("%s", (_, text, shown) => {
  expect(firstLinesOf(text)).toHaveLength(shown);
});
