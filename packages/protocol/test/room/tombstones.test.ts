/*
 * Checks that the list of deleted pin ids keeps to 2,000 entries, and that applying it removes the
 * named pins but never the live note.
 */
import { expect, test } from "vitest";
import { applyPinTombstones, mergePinTombstonesStrict } from "../../src/index.js";
import { liveDocument } from "../document/samples.js";
import { note } from "../note/samples.js";

test("a full list of deletions lets its oldest go and never refuses", () => {
  const full = new Set(Array.from({ length: 2000 }, (_, index) => `p${index}`));
  // Naming p0 again makes it the newest, so p1 has to give way to "new". The empty and the
  // overlong id are skipped without failing the rest, and the given set stays as it was.
  const merged = mergePinTombstonesStrict(full, ["p0", "", "a".repeat(129), "new"]);
  expect(merged.size).toBe(2000);
  expect([...merged].slice(-2)).toEqual(["p0", "new"]);
  expect(merged.has("p1")).toBe(false);
  expect(full.has("new")).toBe(false);
});

test("deleted pins go, and an open one gives way to the live note, which always stays", () => {
  const [a, b] = [note({ id: "a" }), note({ id: "b" })];
  const document = liveDocument({ active: a, pins: [a, b] });
  expect(applyPinTombstones(document, new Set(["a", "live"]))).toEqual(liveDocument({ pins: [b] }));
  expect(applyPinTombstones(document, new Set())).toBe(document);
});
