/*
 * Compares writeDocument with JSON.stringify by parsing both results, so content counts and key
 * order doesn't.
 */
import { EMPTY_DOCUMENT, EMPTY_NOTE } from "@vantorel/protocol";
import { drawStroke } from "@vantorel/testing/drawStroke";
import { expect, test } from "vitest";
import { writeDocument } from "../../src/model/encodedDocument.js";

test("a document is written as JSON writes it, whichever note is open", () => {
  const document = { ...EMPTY_DOCUMENT(1), fromLater: { ünknown: "→" } };
  // JSON.stringify escapes the lone surrogate. Written raw as UTF-8 it would come back as a
  // different character.
  const pin = { ...EMPTY_NOTE(2), text: 'Two\n"lines" \ud800' };
  const drawn = { ...pin, drawings: [drawStroke("line", 2)] };
  for (const shown of [
    document,
    { ...document, pins: [pin], active: pin },
    { ...document, active: drawn, live: drawn },
  ])
    expect(JSON.parse(writeDocument(shown).text.toString())).toEqual(JSON.parse(JSON.stringify(shown)));
});
