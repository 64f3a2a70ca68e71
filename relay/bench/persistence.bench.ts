/*
 * Checks that a hundred quick changes of a large room lead to a single write of the state file,
 * and compares noting a change with appending its bytes to a plain file. The same room goes
 * through both measurements, its version rising with each change. Writes are counted by the file
 * functions that the persistence is given, and as they come later than the changes, the test waits
 * for the first.
 */
import { appendFileSync } from "node:fs";
import { join } from "node:path";
import { measure, median, ratio, temporaryFolder } from "@vantorel/testing";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { encodeDocument } from "../src/model/encodedDocument.js";
import { createRoom } from "../src/rooms/createRoom.js";
import { noteChanges, openPersistence, persistNow, schedulePersistence } from "../src/state/persistence.js";
import { countWrites } from "../test/support/countWrites.js";

const CHANGES = 100;

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
beforeAll(async () => {
  folder = await temporaryFolder();
});
afterAll(() => folder.remove());

test("a burst of changes makes one write, and noting each costs about what its bytes cost", async () => {
  const room = createRoom("123456", [], 1);
  const text = "All work and no play. ".repeat(4500);
  const change = () => {
    const live = { ...room.document.live, text: `${text}${room.document.version}` };
    const document = { ...room.document, live, active: live, version: room.document.version + 1 };
    Object.assign(room, { document });
    // The relay has written the document for its clients already.
    return encodeDocument(room, room.document);
  };
  const watched = countWrites();
  const rooms = new Map([[room.code, room]]);
  const persistence = await openPersistence(
    join(folder.path, "relay-state.json"),
    { rooms: new Map() },
    watched.files,
  );
  const relay = { rooms, closing: false, persistence };

  const bare = await measure(CHANGES, () => appendFileSync(join(folder.path, "bare"), change()));
  // Encoding is part of both measurements, so they differ in what follows it: scheduling and
  // noting here, a synchronous append above.
  const noted = await measure(CHANGES, () => {
    change();
    schedulePersistence(relay);
    noteChanges();
  });
  ratio("Change of 100,000 characters, noted against appended, in ms", median(noted), median(bare));
  await vi.waitFor(() => expect(watched.writes).toBeGreaterThan(0), { timeout: 5000 });
  expect(ratio(`Writes of the state file for ${CHANGES} changes`, watched.writes, 1, 1)).toBe(1);
  // Comes after the count, so that a write made here can't be taken for a second one of the burst.
  await persistNow(relay);
});
