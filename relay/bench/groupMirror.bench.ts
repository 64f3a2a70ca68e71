import type { LiveDocument, NuvrelNote } from "@vantorel/protocol";
import { measure, median, ratio } from "@vantorel/testing";
import { expect, test } from "vitest";
import { Desktop } from "../test/groupBridge/support/desktop.js";
import { Network } from "../test/groupBridge/support/network.js";

const savePins = (live: NuvrelNote, count: number): NuvrelNote[] =>
  Array.from({ length: count }, (_, at) => ({
    ...live,
    // Real ids begin with the time too.
    id: `pin-${String(at).padStart(4, "0")}`,
    text: "Some words. ".repeat(8),
    createdAt: at + 1,
    updatedAt: at + 1,
  }));

interface Letter {
  /** Milliseconds until the group has it and the room shows it. */
  readonly whole: number;
  /** The room's share of that. */
  readonly mirrored: number;
  /** Characters that the room's log takes for the group. */
  readonly noted: number;
}

/** A letter in a group's note with that text, beside that many pins. */
async function measureLetter(pins: number, text = ""): Promise<Letter> {
  const desktop = new Desktop(0, new Network());
  await desktop.start();
  await desktop.edit((document) => {
    const live = { ...document.live, text };
    return { ...document, active: live, live, pins: savePins(live, pins) };
  });
  const { bridge, room, window } = desktop;
  // What windows do with it is their own affair.
  window.send = () => {};
  const write = (change: (document: LiveDocument) => LiveDocument) =>
    bridge.node.updateDocument(room.document, change(room.document), room.autoDeletedNotes, [
      ...room.deletedPinIds,
    ]);
  const times: number[] = [];
  const all = await measure(60, async () => {
    // While a change of the room is under way, the group waits with what it has.
    const finish = bridge.beginLegacyMutation(room, () => {});
    await write((document) => {
      const live = { ...document.live, text: `${document.live.text}x`, updatedAt: Date.now() };
      return { ...document, live, active: live };
    });
    const start = performance.now();
    await finish();
    times.push(performance.now() - start);
  });
  expect(room.document.live.text).toHaveLength(text.length + times.length);
  const noted = room.groupChanges.at(-1)!.length;
  await desktop.stop();
  return { whole: median(all), mirrored: median(times.slice(-40)), noted };
}

test("a letter from the group is shown beside 2000 pins nearly as fast as beside 20", async () => {
  const { mirrored: few } = await measureLetter(20);
  const { mirrored: many } = await measureLetter(2000);
  expect(ratio("The group's letter in a room with 2000 pins against 20, ms", many, few, 4)).toBeLessThan(4);
});

test("a letter in a note of 99,000 characters takes the log no more than one in a short note", async () => {
  const short = await measureLetter(20);
  const long = await measureLetter(20, "All work and no play. ".repeat(4500));
  ratio("The group's letter among 99,000 against an empty note, ms", long.whole, short.whole);
  const value = ratio("The group's part of its line in the log, in characters", long.noted, short.noted, 1.2);
  expect(value).toBeLessThanOrEqual(1.2);
});
