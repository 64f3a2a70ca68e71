/*
 * Checks that lines of mere white space are cut from the end of a text, with the line break before
 * them, while blanks behind a last word, empty lines further up and an image placeholder stay.
 */
import { expect, it } from "vitest";
import { trimTrailingBlankLines } from "../../../src/editing/richText/trimTrailingBlankLines.js";

it.each([
  ["a\n \n\t", "a"],
  [" \n\n", ""],
  ["a  ", "a  "],
  ["a \r\n", "a "],
  ["a\n\nb\n\uFFFC\n", "a\n\nb\n\uFFFC"],
])("%j becomes %j", (text, trimmed) => {
  expect(trimTrailingBlankLines(text)).toBe(trimmed);
});
