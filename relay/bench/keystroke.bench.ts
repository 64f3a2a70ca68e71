/*
 * Sends the same kinds of edit through the relay and through a bare server that only passes the
 * document on, and compares how long four readers wait for them. Before each test both servers get
 * a writer and reader threads of their own. Each message builds on the document that its writer
 * received last, so one exchange has to end before the next begins. Limits apply to the ratio of
 * the medians, since a slow machine slows both sides.
 */
import { join } from "node:path";
import type { LiveDocument, NuvrelNote } from "@vantorel/protocol";
import { measure, median, percentile, ratio, temporaryFolder } from "@vantorel/testing";
import { drawStroke } from "@vantorel/testing/drawStroke";
import { afterEach, beforeEach, expect, test } from "vitest";
import { startRelay, type TestRelay } from "../test/support/relay.js";
import { Readers, startBareServer, writeUpdate } from "./support/readers.js";

const RECEIVERS = 4;

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let relay: TestRelay;
let bare: Awaited<ReturnType<typeof startBareServer>>;
let bareReaders: Readers;
let relayReaders: Readers;
beforeEach(async () => {
  folder = await temporaryFolder();
  relay = await startRelay({ stateFile: join(folder.path, "relay-state.json") });
  bare = await startBareServer();
  bareReaders = await Readers.connect(bare.port, RECEIVERS);
  relayReaders = await Readers.connect(relay.port, RECEIVERS);
});
afterEach(async () => {
  await Promise.all([bareReaders.close(), relayReaders.close()]);
  bare.close();
  await relay.close();
  await folder.remove();
});

/**
 * The sentence has 22 characters, and repeat drops the fraction: for 100 characters, 100 / 22 + 1
 * is about 5.5, so five sentences make 110, which are cut to 100.
 */
const writeText = (length: number) => "All work and no play. ".repeat(length / 22 + 1).slice(0, length);

const savePins = (live: NuvrelNote): NuvrelNote[] =>
  Array.from({ length: 2000 }, (_, at) => ({ ...live, id: `pin-${at}`, text: writeText(100) }));

type Change = (live: NuvrelNote, count: number) => Partial<NuvrelNote>;
const typeLetter: Change = ({ text }) => ({ text: `${text}a` });
/**
 * Keeps the first 50 strokes and replaces the 51st by one that is a point longer, so the note
 * doesn't gain a stroke with each step.
 */
const drawPoint: Change = ({ drawings }, count) => ({
  drawings: [...drawings.slice(0, 50), drawStroke("next", count + 2)],
});

const fillNote = (note: Partial<NuvrelNote>) => (document: LiveDocument) => {
  const live = { ...document.live, ...note };
  return { ...document, active: live, live };
};
const drawing = Array.from({ length: 50 }, (_, at) => drawStroke(`stroke-${at}`, 200));

/**
 * What a change costs whatever its size: it is merged, noted on the disk and announced. That shows in short notes only,
 * and only there it matters that the relay's code has been compiled: a relay runs for days.
 */
const EMPTY = 2.2;
const SHORT = 2;
const LETTERS_UNTIL_COMPILED = 3000;
const LONG = 1.2;

test.each<[string, (document: LiveDocument) => LiveDocument, Change, number, number]>([
  ["A letter in an empty note", fillNote({}), typeLetter, 500, EMPTY],
  ["A letter among 10,000", fillNote({ text: writeText(10_000) }), typeLetter, 500, SHORT],
  ["A letter among 100,000", fillNote({ text: writeText(100_000) }), typeLetter, 150, LONG],
  [
    "A letter among 10,000 beside 2000 pins",
    (document) => ({ ...fillNote({ text: writeText(10_000) })(document), pins: savePins(document.live) }),
    typeLetter,
    60,
    LONG,
  ],
  ["A piece of a stroke beside 10,000 points", fillNote({ drawings: drawing }), drawPoint, 30, LONG],
])(
  "%s reaches four others in little more than the time of its bytes",
  async (name, fill, change, count, limit) => {
    // Parsing the last document and building the message happen before the exchange starts its
    // clock.
    const send = (readers: Readers, at: number) => {
      const { document } = readers;
      return readers.exchange(writeUpdate(document, change(document.live, at)));
    };
    const begin = async () => {
      for (const readers of [bareReaders, relayReaders]) {
        const { document } = readers;
        await readers.exchange(writeUpdate(fill(document), {}, document));
      }
    };
    await begin();
    // A limit above LONG marks a short note, which gets 3000 unmeasured rounds; the others get
    // half their count, such as 75 for 150.
    const warmUp = limit > LONG ? LETTERS_UNTIL_COMPILED : count / 2;
    const times: [number[], number[]] = [[], []];
    for (let at = 0; at < warmUp + count; at++) {
      // A note begun with 10,000 characters has 13,000 after the warm-up; filling it again sets it
      // back before the first time is kept.
      if (at === warmUp) await begin();
      // In turns, so that both meet the machine in the same mood.
      const [reference, measured] = [await send(bareReaders, at), await send(relayReaders, at)];
      if (at < warmUp) continue;
      times[0].push(reference);
      times[1].push(measured);
    }
    const [reference, measured] = times;
    // The p95 is compared without a limit; the median below is what the test checks.
    ratio(`${name}, ms, p95`, percentile(measured, 0.95), percentile(reference, 0.95));
    expect(ratio(`${name}, ms, p50`, median(measured), median(reference), limit)).toBeLessThanOrEqual(limit);
  },
);

test("a burst of 500 edits reaches four others in at most twice the time of its bytes", async () => {
  // All 500 updates start from the same document and go out without a wait, with texts of 1000 to
  // 1499 characters. The exchange ends when each reader has had 500 documents, so a relay that
  // announced several edits as one would keep it waiting until the test times out.
  const burst = (readers: Readers) => {
    const { document } = readers;
    const text = writeText(1000);
    return readers.exchange(
      ...Array.from({ length: 500 }, (_, at) => writeUpdate(document, { text: text + "a".repeat(at) })),
    );
  };
  const reference = await measure(20, () => burst(bareReaders), 10);
  const measured = await measure(20, () => burst(relayReaders), 10);
  const value = ratio("A burst of 500 edits, ms, p50", median(measured), median(reference), 2);
  expect(value).toBeLessThanOrEqual(2);
});
