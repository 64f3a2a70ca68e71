/*
 * Takes a desktop through one more timed deletion than its room remembers, then restores the
 * latest note, writes, and pairs with a second desktop. The second one runs from the start but
 * joins only at the end, so it has to receive what is left after all the clearing. Both read the
 * same clock, which the test moves by hand.
 */
import { afterEach, expect, test, vi } from "vitest";
import { runInMutationScope } from "../../src/messages/mutationScope.js";
import { autoDeleteNote } from "../../src/rooms/changeRoom.js";
import { restoreAutoDeletedNote } from "../../src/rooms/history.js";
import { Desktop } from "../groupBridge/support/desktop.js";
import { Network } from "../groupBridge/support/network.js";

/** One more than the deletions that a room remembers. */
const CLEARS = 2001;

const desktops: Desktop[] = [];
afterEach(async () => {
  // `splice(0)` empties the list while handing it over, so no desktop is stopped twice.
  for (const desktop of desktops.splice(0)) await desktop.stop();
});

test("after 2001 cleared notes one can write, restore and pair as on the first day", async () => {
  const network = new Network();
  const [one, two] = [new Desktop(0, network), new Desktop(1, network)];
  desktops.push(one, two);
  let now = 1_800_000_000_000;
  one.now = two.now = () => now;
  await one.startRelay();
  await one.openGroup();
  await two.start();

  const ids = new Set<string>();
  for (let count = 1; count <= CLEARS; count++) {
    // Every round lasts 20 seconds of the made-up clock: 2001 rounds take 40,020 seconds, about
    // eleven hours, without any waiting.
    const deadline = now + 20_000;
    await one.edit((document) => {
      const live = { ...document.live, text: `Note ${count}`, updatedAt: now };
      return { ...document, live, active: live, autoClearSeconds: 15, autoClearDeadline: deadline };
    });
    ids.add(one.room.document.live.id);
    now = deadline;
    autoDeleteNote(one.relay, one.room, deadline);
    // The note isn't necessarily cleared when `autoDeleteNote` returns. Going on too early would
    // put the next text into the old note, and its id would be counted twice.
    while (one.room.document.live.text !== "") await new Promise((resolve) => setImmediate(resolve));
  }
  // Each is a note of its own: none comes back under the id of a deleted one.
  expect(ids.size).toBe(CLEARS);

  const { relay, room } = one;
  const entry = room.autoDeletedNotes[0]!;
  expect(entry.note.text).toBe(`Note ${CLEARS}`);
  await runInMutationScope(relay, room, () => {
    expect(restoreAutoDeletedNote(relay, room, entry.id, "window", entry.note.id)).toBe("applied");
  });
  await one.type("Milk");
  await one.type(" and eggs");
  // The restored note is a pin, so the live note has just what was typed after the restoring.
  expect([one.pins, one.room.document.live.text]).toEqual([[entry.note.text], "Milk and eggs"]);

  const { pairingCode } = await one.bridge.mesh.host("654321");
  await two.bridge.mesh.join({ pairingCode });
  await two.pin("Bread");
  await vi.waitFor(() => expect([one.pins, two.pins]).toEqual(Array(2).fill(["Bread", entry.note.text])));
  expect([one.errors, two.errors]).toEqual([[], []]);
});
