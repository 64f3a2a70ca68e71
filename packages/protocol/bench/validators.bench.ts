/*
 * Keeps the checks of incoming data cheap: a large message against its own parsing, and an
 * oversized attachment against the largest one allowed. Both tests first confirm the verdict of
 * the validator and measure only afterwards, because a wrong early refusal would look like a very
 * good time. The input resembles real content, with formatted text, drawings and inline data.
 */
import { measure, median, ratio } from "@vantorel/testing";
import { expect, test } from "vitest";
import { isClientMessage, isValidAttachment, MAX_SYNC_LEGACY_DATA_URL_CHARACTERS } from "../src/index.js";
import { liveDocument } from "../test/document/samples.js";
import { note, path } from "../test/note/samples.js";

test("testing a message of 2000 pins takes no more than twice its parsing", async () => {
  const text = "A line with some words of it in bold.\n".repeat(5);
  // Each line has 38 characters with its line break, so the ranges cover "A line" in each of them:
  // 0 to 6, 38 to 44, up to 152 to 158.
  const ranges = Array.from({ length: 5 }, (_, line) => ({
    start: line * 38,
    end: line * 38 + 6,
    marks: { bold: true as const },
  }));
  // Fractions such as 1 / 3 have many digits, which gives the parser numbers of realistic length.
  const points = Array.from({ length: 20 }, (_, index) => ({
    x: index / 20,
    y: 1 / (index + 1),
    pressure: 0.5,
  }));
  const pins = Array.from({ length: 2000 }, (_, index) =>
    note({
      id: `note-${index}`,
      text,
      richText: { version: 1, ranges, paragraphs: [] },
      drawings: [path({ points })],
    }),
  );
  const message = JSON.stringify({
    type: "document:update",
    code: "123456",
    clientId: "desktop",
    document: liveDocument({ pins }),
  });
  // Parsed once, so that testing is timed without parsing and sees plain JSON values.
  const value = JSON.parse(message);
  // Only an accepted message has been checked to its end.
  expect(isClientMessage(value)).toBe(true);
  const parsing = median(await measure(30, () => JSON.parse(message)));
  const testing = median(await measure(30, () => isClientMessage(value)));
  expect(ratio("isClientMessage against JSON.parse", testing, parsing, 2)).toBeLessThanOrEqual(2);
});

test("an oversized inline attachment is refused by its length alone", async () => {
  // `encodedLength` counts the base64 characters without the prefix. Four of them hold three
  // bytes, and `size` has to agree with that.
  const attachment = (encodedLength: number) => ({
    id: "a",
    name: "a.png",
    mimeType: "image/png",
    size: (encodedLength / 4) * 3,
    // Joined at once: a text in pieces would be put together within the measurement.
    dataUrl: ["data:image/png;base64,", "A".repeat(encodedLength - 2), "AA"].join(""),
  });
  // The prefix has 22 characters, so this URL is 2 below the limit. The next is 2 above it, longer
  // by a single group of four.
  const largest = attachment(MAX_SYNC_LEGACY_DATA_URL_CHARACTERS - 24);
  const oversized = attachment(MAX_SYNC_LEGACY_DATA_URL_CHARACTERS - 20);
  expect([largest, oversized].map(isValidAttachment)).toEqual([true, false]);
  const reading = median(await measure(20, () => isValidAttachment(largest)));
  const refusing = median(await measure(20, () => isValidAttachment(oversized)));
  // A hundredth of the time leaves no room for reading the content: the length has to be compared
  // before anything looks at the characters.
  expect(ratio("oversized against largest attachment", refusing, reading, 0.01)).toBeLessThanOrEqual(0.01);
});
