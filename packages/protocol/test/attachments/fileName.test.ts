/*
 * Checks how untrusted attachment names become plain file names, and how those are percent-encoded
 * for a header and decode back unchanged.
 */
import { expect, test } from "vitest";
import { encodeContentDispositionFilename, sanitizeAttachmentFilename } from "../../src/index.js";

test.each([
  ["C:\\Users\\x\\report.pdf", "report.pdf"],
  ["../a<b>.txt", "a_b_.txt"],
  ["plan. .", "plan"],
  ["...", "asset"],
  [undefined, "asset"],
  ["CON", "_CON"],
  ["com1.txt", "_com1.txt"],
  ["console.txt", "console.txt"],
  ["e\u0301\u202egpj.exe\x00", "\u00e9gpj.exe"],
  [`${"a".repeat(296)}.pdf`, `${"a".repeat(251)}.pdf`],
  [`a.${"b".repeat(298)}`, `a.${"b".repeat(253)}`],
  ["half \ud83d.txt", "half \ufffd.txt"],
  // The cut would fall between the halves of the last character.
  [`${"a".repeat(250)}😀😀.pdf`, `${"a".repeat(250)}.pdf`],
])("%j becomes %j", (name, expected) => {
  const sanitized = sanitizeAttachmentFilename(name, "asset");
  expect(sanitized).toBe(expected);
  // A second pass must alter nothing: "_CON" gains no further underscore, and a name already cut
  // to 255 code units keeps its length.
  expect(sanitizeAttachmentFilename(sanitized, "asset")).toBe(expected);
  expect(decodeURIComponent(encodeContentDispositionFilename(sanitized))).toBe(expected);
});

test("a name in a header has nothing but letters, digits and five signs", () => {
  expect(encodeContentDispositionFilename("it's (1)*é-_.!~.txt")).toBe("it%27s%20%281%29%2A%C3%A9-_.!~.txt");
  // The fallback is sanitized as well: ".." leaves nothing usable, so the built-in name steps in.
  expect(sanitizeAttachmentFilename("", "..")).toBe("Vantorel-file");
});
