/*
 * Simulates people who type in the same note at once, over connections with a delay, and checks
 * that each letter ends up once and in its place. A timeline takes the part of real time: typing
 * and the arrival of messages are events on it, and each event may plan further ones. Chance comes
 * from a seed, so a failing run can be repeated. Every place of writing is tried with each seed,
 * and the faults of all runs are gathered before the test fails.
 */
import { createRandom, temporaryFolder } from "@vantorel/testing";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { RelayState } from "../../src/relayState.js";
import { changeRoom } from "../../src/rooms/changeRoom.js";
import { addRoom, createTestState } from "../support/context.js";
import { copy, Line, restart } from "../support/line.js";
import { WindowClient } from "../support/windowClient.js";
import {
  createWrittenDocument,
  findWritingFaults,
  startTextOf,
  WRITING_PLACES,
  Writer,
  type WritingPlace,
} from "../support/writer.js";

/** `RUNS=5000 npm test randomPeople` tries more of them, `SEED=17 RUNS=1` repeats the one that failed. */
const RUNS = Number(process.env.RUNS ?? 60);
/**
 * With SEED set, the list of old failures below stays empty, so that RUNS=1 repeats just the one
 * seed.
 */
const FIRST = Number(process.env.SEED ?? 0);
/** In these, somebody's words were once torn apart after a while without a connection. */
const ONCE_FAILED = process.env.SEED
  ? []
  : [500197, 500459, 503569, 800237, 42100882, 42201547, 42202695, 90002887, 401000495];

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let relay: RelayState;
let now = 1;
beforeAll(async () => {
  folder = await temporaryFolder();
  relay = await createTestState({ assetDirectory: folder.path, now: () => now });
});
afterAll(() => folder.remove());

/** What happens when, in its order. */
class Timeline {
  /**
   * Sorted by time, the earliest first.
   */
  #events: { at: number; run: () => void | Promise<void> }[] = [];

  after(delay: number, run: () => void | Promise<void>): void {
    const at = now + delay;
    // Goes behind events of the same time: with events at 5, 8, 8 and 12, a new one at 8 becomes
    // the fourth. Messages with an equal delay thus keep their order. If all are later, the index
    // is -1 and it goes to the front.
    const index = this.#events.findLastIndex((event) => event.at <= at);
    this.#events.splice(index + 1, 0, { at, run });
  }

  async run(): Promise<void> {
    // Takes one event at a time and waits for it, so events planned meanwhile find their place in
    // the list.
    for (let next = this.#events.shift(); next; next = this.#events.shift()) {
      now = Math.max(now, next.at);
      await next.run();
    }
  }
}

/** Two or three people write at once, each with a delay of 10 to 200 ms, while connections break and the relay dies. */
async function write(seed: number, place: WritingPlace): Promise<string[]> {
  const random = createRandom(seed);
  const timeline = new Timeline();
  const room = addRoom(relay);
  const startText = startTextOf(place);
  const { version } = room.document;
  // Keeps the room's version, so that only the content is replaced.
  changeRoom(relay, room, { document: { ...createWrittenDocument(startText), version } });
  // Every third seed has no breaks and no restarts, which tests plain simultaneous writing.
  const isCalm = seed % 3 === 0;

  // Even seeds have two people, odd ones three. The scheduled counts are for the way to the relay
  // and the way back.
  const people = Array.from({ length: 2 + (seed % 2) }, (_, index) => {
    const clientId = `window-${index}`;
    const line = new Line(relay, room, clientId, new WindowClient(clientId, () => now));
    return {
      line,
      writer: new Writer(line.window, index, place),
      delay: 10 + random() * 190,
      scheduled: [0, 0],
    };
  });
  const lines = people.map(({ line }) => line);
  /** Lets everything arrive that has been sent since the last call. */
  const carry = () => {
    for (const person of people) {
      person.writer.look();
      for (const way of [0, 1] as const) {
        const { line, scheduled, delay } = person;
        // Plans only messages that have no event yet: with three waiting and one scheduled, two
        // are added.
        for (; scheduled[way]! < line.waiting[way]; scheduled[way]!++)
          timeline.after(delay, async () => {
            // Counted down before the message leaves the queue, so both numbers fall together.
            scheduled[way]!--;
            if (way === 0) await line.send();
            else line.receive();
            // An arrival can cause new messages, which need their own events.
            carry();
          });
      }
    }
  };
  for (const { line, writer } of people) {
    const pause = 20 + random() * 200;
    const act = () => {
      // Below 0.01 the relay restarts, and below 0.03 a connected person loses the connection.
      // Somebody offline comes back below 0.2, and otherwise the person writes, offline too. Calm
      // runs only write.
      const chance = random();
      if (!isCalm && chance < 0.01) restart(room, lines, now);
      else if (!isCalm && chance < 0.03) {
        if (line.window.send) line.disconnect(random() < 0.5);
      } else if (!line.window.send && chance < 0.2) line.connect();
      else writer.act(random, now);
      carry();
      // The next turn comes after anything from nothing to twice the pause. Who has finished while
      // offline plans a return instead.
      if (!writer.isDone) timeline.after(random() * 2 * pause, act);
      else if (!line.window.send)
        timeline.after(pause, () => {
          line.connect();
          carry();
        });
    };
    timeline.after(pause, act);
  }
  await timeline.run();
  // A late restart or break can leave somebody offline, so all connect again, and a second run
  // delivers what that sets off.
  for (const line of lines) if (!line.window.send) line.connect();
  carry();
  await timeline.run();
  clearTimeout(room.autoClearTimer);
  const faults = findWritingFaults(
    room.document,
    people.map(({ writer }) => writer),
    startText,
  );
  const shown = copy(room.document);
  // The merged note may be right while one window shows something else, so each is compared with
  // the room as well.
  for (const { window } of lines)
    if (JSON.stringify(window.document) !== JSON.stringify(shown))
      faults.push(`${window.clientId} sees ${JSON.stringify(window.document.live.text)}`);
  return faults;
}

test.each(WRITING_PLACES)(
  "people who write at once %s all see every letter once and in its place",
  async (place) => {
    const failures: string[] = [];
    const seeds = [...ONCE_FAILED, ...Array.from({ length: RUNS }, (_, index) => FIRST + index)];
    for (const seed of seeds) {
      // An error thrown in a run counts as its fault, so the other seeds are still tried.
      const faults = await write(seed, place).catch((error: Error) => [error.message]);
      if (faults.length > 0) failures.push(`seed ${seed}: ${faults.join("\n  ")}`);
    }
    expect(failures.slice(0, 5).join("\n"), `${failures.length} of ${RUNS} runs`).toBe("");
  },
  600_000,
);
