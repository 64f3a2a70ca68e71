/*
 * Checks rules that a merge of diverged documents must keep, on random documents instead of picked
 * examples. Two ways of merging that know the common base and one that doesn't are wrapped in one
 * signature, so the same three properties run on each of them. The test at the end feeds a merged
 * result back in with the same submission and compares the conflict pins.
 */
import fc from "fast-check";
import { describe, expect, test } from "vitest";
import {
  isValidLiveDocument,
  joinDrawings,
  joinNoteTexts,
  type LiveDocument,
  reconcileStaleDocument,
  reconcileUnknownStaleDocument,
} from "../../src/index.js";
import { anyDocument } from "../document/samples.js";
import { contentOf, divergedDocuments } from "./documentEdits.js";

interface Diverged {
  base: LiveDocument;
  current: LiveDocument;
  incoming: LiveDocument;
}

const merges: [string, (documents: Diverged) => LiveDocument][] = [
  ["with a known base", ({ base, current, incoming }) => reconcileStaleDocument(current, incoming, base)],
  [
    "with a known base and joined notes",
    ({ base, current, incoming }) =>
      reconcileStaleDocument(current, incoming, base, {
        joinDrawings,
        joinTexts: (notes) => joinNoteTexts(notes)?.bundle ?? null,
      }),
  ],
  ["without a base", ({ current, incoming }) => reconcileUnknownStaleDocument(current, incoming, new Set())],
];
const countConflictPins = ({ pins }: LiveDocument) =>
  pins.filter(({ id }) => id.startsWith("legacy-conflict:")).length;
const runs = { numRuns: 1500 };

describe.each(merges)("merging %s", (_, merge) => {
  test("a document with itself changes nothing", () => {
    fc.assert(
      fc.property(anyDocument, (document) => {
        // Equal in content but without a shared reference, so a merge that recognises sameness by
        // identity alone fails here.
        const copy = structuredClone(document);
        expect(merge({ base: copy, current: document, incoming: copy })).toStrictEqual(document);
      }),
    );
  });

  test("gives a valid document and leaves its arguments alone", () => {
    fc.assert(
      fc.property(divergedDocuments, (documents) => {
        // Without this snapshot a merge that changes its arguments in place would go unnoticed.
        const before = structuredClone(documents);
        expect(isValidLiveDocument(merge(documents))).toBe(true);
        expect(documents).toStrictEqual(before);
      }),
      runs,
    );
  });

  test("keeps everything that either side wrote, attached or drew", () => {
    fc.assert(
      fc.property(divergedDocuments, (documents) => {
        // What the base already had isn't looked for, because either side may have deleted it on
        // purpose.
        const known = contentOf(documents.base);
        // Two words that were written in one place stand side by side.
        const merged = [...contentOf(merge(documents))].join(" ");
        // A substring is enough: "ours0" and "theirs1" may come out as the single word
        // "ours0theirs1".
        for (const side of [documents.current, documents.incoming])
          for (const piece of contentOf(side)) if (!known.has(piece)) expect(merged).toContain(piece);
      }),
      runs,
    );
  });
});

test("the same submission without a base leaves no second conflict pin", () => {
  fc.assert(
    fc.property(divergedDocuments, ({ current, incoming }) => {
      const once = reconcileUnknownStaleDocument(current, incoming, new Set());
      // The first result takes the place of the current document, as when a device sends the same
      // thing again.
      const twice = reconcileUnknownStaleDocument(once, incoming, new Set());
      expect(countConflictPins(twice)).toBe(countConflictPins(once));
    }),
    runs,
  );
});
