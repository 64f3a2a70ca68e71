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

/** Milliseconds in which the room shows a letter that the group has, beside that many pins. */
async function measureMirror(pins: number): Promise<number> {
  const desktop = new Desktop(0, new Network());
  await desktop.start();
  await desktop.edit((document) => ({ ...document, pins: savePins(document.live, pins) }));
  const { bridge, room, window } = desktop;
  // What windows do with it is their own affair.
  window.send = () => {};
  // While a change of the room is under way, nothing but the call below mirrors the group.
  const finish = bridge.beginLegacyMutation(room);
  const write = (change: (document: LiveDocument) => LiveDocument) =>
    bridge.node.updateDocument(room.document, change(room.document), room.autoDeletedNotes, [
      ...room.deletedPinIds,
    ]);
  const times: number[] = [];
  await measure(60, async () => {
    await write((document) => {
      const live = { ...document.live, text: `${document.live.text}x`, updatedAt: Date.now() };
      return { ...document, live, active: live };
    });
    const start = performance.now();
    bridge.mirror();
    times.push(performance.now() - start);
  });
  expect(room.document.live.text).toHaveLength(times.length);
  await finish();
  await desktop.stop();
  return median(times.slice(20));
}

test("a letter from the group is shown beside 2000 pins nearly as fast as beside 20", async () => {
  const few = await measureMirror(20);
  const many = await measureMirror(2000);
  expect(ratio("The group's letter in a room with 2000 pins against 20, ms", many, few, 4)).toBeLessThan(4);
});
