import { join } from "node:path";
import { createRandom, median, ratio, temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test } from "vitest";
import { changeRoom } from "../src/rooms/changeRoom.js";
import { addRoom, createTestState } from "../test/support/context.js";
import { Line, settle } from "../test/support/line.js";
import { WindowClient } from "../test/support/windowClient.js";

const LENGTH = 10_000;
const PLACES = 5000;
const LETTERS = 800;
/** Whatever a text went through, only the letters around the new one matter. */
const MOST = 1.6;

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
beforeEach(async () => {
  folder = await temporaryFolder();
});
afterEach(() => folder.remove());

/** A room with a text of which so many letters were typed one by one, each somewhere else, and two who write in it. */
async function open(name: string, places: number) {
  let now = 1;
  const stateFile = join(folder.path, name, "state.json");
  const relay = await createTestState({ assetDirectory: folder.path, stateFile, now: () => now });
  const room = addRoom(relay);
  const live = {
    ...room.document.live,
    text: "All work and no play. ".repeat(500).slice(0, LENGTH - places),
  };
  changeRoom(relay, room, { document: { ...room.document, live, active: live } });
  const lines = ["one", "two"].map((id) => new Line(relay, room, id, new WindowClient(id, () => now)));
  const write = ({ window }: Line<WindowClient>, at: number) => {
    now++;
    window.edit((document) => {
      const { text } = document.live;
      const live = { ...document.live, text: `${text.slice(0, at)}a${text.slice(at)}`, updatedAt: now };
      return { ...document, live, active: live };
    });
  };
  const random = createRandom(1);
  for (let place = 0; place < places; place++) {
    write(lines[place % 2]!, Math.floor(random() * room.document.live.text.length));
    await settle(lines);
  }
  return {
    /** Milliseconds that the relay needs for a letter of the first one, or of both at once. */
    async type(writers: number): Promise<number> {
      for (const [index, line] of lines.slice(0, writers).entries()) write(line, 2000 * (index + 1));
      const start = performance.now();
      for (const line of lines.slice(0, writers)) await line.send();
      const time = performance.now() - start;
      await settle(lines);
      return time;
    },
    async close() {
      relay.closing = true;
      clearTimeout(relay.persistence?.timer);
      clearTimeout(room.autoClearTimer);
      await relay.persistence?.changes.close();
    },
  };
}

test.each([
  ["A letter", 1],
  ["Two letters at once", 2],
])("%s in a text that was typed in thousands of places costs what it costs in any", async (name, writers) => {
  const rooms = [await open("pasted", 0), await open("typed", PLACES)];
  const times: [number[], number[]] = [[], []];
  for (let letter = 0; letter < LETTERS; letter++)
    // In turns, so that both meet the machine in the same mood.
    for (const [index, room] of rooms.entries()) times[index]!.push(await room.type(writers));
  for (const room of rooms) await room.close();
  const [reference, measured] = times.map((all) => median(all.slice(LETTERS / 4))) as [number, number];
  expect(
    ratio(`${name} in a text typed in ${PLACES} places, ms`, measured, reference, MOST),
  ).toBeLessThanOrEqual(MOST);
});
