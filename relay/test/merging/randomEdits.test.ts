/*
 * Lets three simulated windows edit one room at random, with messages, clearings, restarts and
 * broken connections in between, and then compares what everybody has. All chance comes from a
 * seed and time is a plain counter, so a run can be repeated. The relay is shared by all runs, but
 * each gets a room of its own. A second test follows one offline edit through a long text written
 * meanwhile.
 */
import { type AutoDeletedNote, isValidLiveDocument, MAX_AUTO_DELETED_NOTES } from "@vantorel/protocol";
import { createRandom, temporaryFolder } from "@vantorel/testing";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { RelayState } from "../../src/relayState.js";
import { autoDeleteNote, changeRoom } from "../../src/rooms/changeRoom.js";
import { addRoom, createTestState } from "../support/context.js";
import { copy, type Line, restart, scriptedLine, settle } from "../support/line.js";
import { Scribbler } from "../support/scribbler.js";

/** A failure names its seed: `SEED=17 RUNS=1 npm test randomEdits` repeats it, `RUNS=5000` tries more of them. */
const { SEED = 0, RUNS = 100 } = process.env;
/**
 * SEED=17 with RUNS=3 gives 17, 18 and 19.
 */
const SEEDS = Array.from({ length: Number(RUNS) }, (_, index) => Number(SEED) + index);
const STEPS = 120;
const MAX_CLEARINGS = 5;
const MAX_DELETIONS = 3;

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let relay: RelayState;
/**
 * The clock of the relay and of the edits. It's set back to 1 for each seed, so that a seed gives
 * the same times whichever ran before.
 */
let now = 1;
beforeAll(async () => {
  folder = await temporaryFolder();
  relay = await createTestState({ assetDirectory: folder.path, now: () => now });
});
afterAll(() => folder.remove());

test("whatever meets whatever, all end with one document and nothing written is lost", async () => {
  for (const seed of SEEDS) {
    now = 1;
    const random = createRandom(seed);
    const scribbler = new Scribbler(random, MAX_DELETIONS);
    const room = addRoom(relay);
    // Odd seeds clear the note after 15 seconds, even ones not at all.
    changeRoom(relay, room, { document: { ...room.document, autoClearSeconds: seed % 2 ? 15 : 0 } });
    const lines = ["a", "b", "c"].map((clientId) => scriptedLine(relay, room, clientId));
    let clearings = 0;
    // Collects entries before each step, since a full history drops old ones. What was dropped is
    // still needed to prove that no text was lost.
    const everDeleted = new Set<AutoDeletedNote>();

    for (let step = 0; step < STEPS; step++) {
      for (const entry of room.autoDeletedNotes) everDeleted.add(entry);
      const line = scribbler.pick(lines);
      // One number picks the step: below 0.36 an edit, then sending up to 0.62, receiving up to
      // 0.9, clearing up to 0.93 and a restart up to 0.95. From 0.96 a connection breaks or comes
      // back, and the gap before it leaves the step empty. Once five clearings are used up, their
      // range falls through to the restart.
      const chance = random();
      if (chance < 0.36) scribbler.use(line.window, now++);
      else if (chance < 0.62) {
        now++;
        await line.send();
      } else if (chance < 0.9) line.receive();
      else if (chance < 0.93 && clearings++ < MAX_CLEARINGS) {
        const deadline = room.document.autoClearDeadline;
        // Moves the clock on to the deadline instead of waiting for it, and never back.
        now = Math.max(now, deadline ?? 0);
        if (deadline !== null) autoDeleteNote(relay, room, deadline);
      } else if (chance < 0.95) restart(room, lines, now);
      else if (chance > 0.96) line.window.send ? line.disconnect(random() < 0.5) : line.connect();
    }
    // Everybody has to be connected before settling, or a window that is offline would keep its
    // old document.
    for (const line of lines) if (!line.window.send) line.connect();
    await settle(lines);
    // The room's own timer runs in real time and could clear the note during the checks.
    clearTimeout(room.autoClearTimer);

    const { document, autoDeletedNotes } = room;
    expect(isValidLiveDocument(document), `seed ${seed}`).toBe(true);
    for (const { window } of lines) expect(window.document, `seed ${seed}`).toEqual(copy(document));
    // A full history forgets its oldest entries on purpose.
    const isFull = autoDeletedNotes.length === MAX_AUTO_DELETED_NOTES;
    const history = isFull ? [...everDeleted, ...autoDeletedNotes] : autoDeletedNotes;
    expect(scribbler.findLost(document, history), `seed ${seed}`).toEqual([]);
    expect(scribbler.findDoubled(document), `seed ${seed}`).toEqual([]);
  }
});

test("what was written and deleted offline is so in its place, however much stands behind it by now", async () => {
  const room = addRoom(relay);
  const lines = [scriptedLine(relay, room, "a"), scriptedLine(relay, room, "b")] as const;
  // Puts the same new note into both live and active, with a later time for each edit.
  const write = (line: Line, change: (text: string) => string) =>
    line.window.edit((document) => {
      const live = { ...document.live, text: change(document.live.text), updatedAt: now++ };
      return { ...document, live, active: live };
    });
  write(lines[0], () => "Mil");
  await settle(lines);
  write(lines[1], (text) => `${text} tea`);
  await settle(lines);
  lines[0].disconnect(false);
  // The offline window still shows "Mil tea", so this takes away " tea" and adds the "k" at once.
  write(lines[0], () => "Milk");
  const others = "\nEggs, bread and butter".repeat(20);
  // Sent letter by letter, which makes 460 separate changes at the relay while the other window is
  // away.
  for (const letter of others) {
    write(lines[1], (text) => text + letter);
    await settle([lines[1]]);
  }
  // The offline edit was made against a much older text, and must still land at the front.
  lines[0].connect();
  await settle(lines);
  expect(room.document.live.text).toBe(`Milk${others}`);
});
