/*
 * Times two repeated jobs of a sync session in a `TestWindow`: writing a letter, and looking at a
 * journal that lies in storage. The first is compared between a small and a large board, the
 * second with bare text comparisons of the same journal. Both windows are connected before
 * anything is timed.
 */
import { measure, median, ratio } from "@vantorel/testing";
import { expect, test, vi } from "vitest";
import { documentJournalKey } from "../../src/storage/storageKeys.js";
import { MemoryStorage } from "../../test/support/memoryStorage.js";
import { documentOf, note, stroke } from "../../test/support/notes.js";
import { TestWindow } from "../../test/sync/session/testWindow.js";

// Debug output would otherwise add its own time to the measurements.
vi.spyOn(console, "debug").mockImplementation(() => {});

const LETTERS = 300;
/**
 * Each pin has 240 characters and a stroke of 40 values, so that any pass over all pins shows in
 * the time.
 */
const pinsOf = (count: number) =>
  Array.from({ length: count }, (_, index) =>
    note(`pin-${index}`, "A pin with a few words in it. ".repeat(8), {
      drawings: [
        stroke(
          `line-${index}`,
          Array.from({ length: 40 }, (_, x) => x / 40),
        ),
      ],
    }),
  );

async function measureKey(pins: number): Promise<number> {
  const window = new TestWindow();
  const text = "All work and no play. ".repeat(40);
  await window.connect({ document: documentOf(note("live", text), pinsOf(pins), { version: 5 }) });
  window.lose();
  let typed = text;
  // Each press makes the text one letter longer, so no write repeats the one before. It starts at
  // 880 characters, which keeps the growth small beside the whole.
  const press = () => {
    typed += "a";
    window.write(typed);
  };
  const times = await measure(LETTERS, press, 50);
  window.close();
  return median(times);
}

test("a key costs the same with a full board: it is shown, checked and stored without the pins", async () => {
  // The pins grow a hundredfold and the time may grow fivefold, so a key whose cost is mainly work
  // on each pin fails.
  const [few, many] = [await measureKey(20), await measureKey(2000)];
  expect(ratio("A key with 2000 pins against 20, ms", many, few, 5)).toBeLessThanOrEqual(5);
});

/** As a browser does, it gives a new text each time, which only a comparison finds to be the same. */
class CopyingStorage extends MemoryStorage {
  override getItem = (key: string): string | null => {
    const text = this.get(key);
    return text === undefined ? null : `${text} `.slice(0, -1);
  };
}

test("a look at the other window's unchanged journal costs as much as comparing its text", async () => {
  const storage = new CopyingStorage();
  const window = new TestWindow({}, storage);
  await window.connect({ document: documentOf(note("live"), [], { version: 5 }) });
  // The storage starts empty, so the device id can be read only now that the window has put it
  // there.
  const key = documentJournalKey("123456", storage.get("nuvrel.desktopPinBoardDeviceId")!);
  const outbox = { baseDocument: null, document: documentOf(note("live"), pinsOf(1000)), unknownBase: true };
  const journal = { schemaVersion: 1, state: "pending", outbox, deletedPinIds: [], revision: 1 };
  storage.set(key, JSON.stringify(journal));
  // Gives the window time to take in the new journal first, so that the looks timed below find it
  // unchanged.
  window.clock.advance(1000);
  const LOOKS = 100;
  // One sample moves the clock by 200 ms for each look, 20,000 ms in all, and is set against 100
  // comparisons.
  const looks = await measure(50, () => window.clock.advance(200 * LOOKS));
  const seen = storage.getItem(key);
  const comparisons = await measure(50, () => {
    for (let look = 0; look < LOOKS; look++)
      if (storage.getItem(key) !== seen) throw new Error("It changed.");
  });
  window.close();
  const value = ratio("100 looks against comparisons, ms", median(looks), median(comparisons), 2);
  expect(value).toBeLessThanOrEqual(2);
});
