/*
 * Lets two windows share a room while one of them doesn't read, and checks what that window holds
 * once it catches up. `type` edits a window's document and sends it without receiving anything,
 * which is how a line falls behind. `catchUp` then receives and sends in turn until the line is
 * quiet. The tests compare the window's document and the runs of text it has kept for the live
 * note.
 */
import type { LiveDocument } from "@vantorel/protocol";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { GroupSyncBridge } from "../../src/model/group.js";
import type { RelayRoom } from "../../src/model/room.js";
import type { RelayState } from "../../src/relayState.js";
import { changeRoom } from "../../src/rooms/changeRoom.js";
import { addRoom, createTestState } from "../support/context.js";
import { Line } from "../support/line.js";
import { WindowClient } from "../support/windowClient.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let room: RelayRoom;
let relay: RelayState;
let busy: Line<WindowClient>;
let other: Line<WindowClient>;
beforeEach(async () => {
  folder = await temporaryFolder();
  relay = await createTestState({ assetDirectory: folder.path });
  room = addRoom(relay);
  const open = (clientId: string) => new Line(relay, room, clientId, new WindowClient(clientId, () => 1));
  [busy, other] = [open("busy"), open("other")];
});
afterEach(() => folder.remove());

/**
 * `live` and `active` get the same new object, so the two can't differ after an edit.
 */
const write = (document: LiveDocument, change: (text: string) => string): LiveDocument => {
  const live = { ...document.live, text: change(document.live.text), updatedAt: 1 };
  return { ...document, live, active: live };
};
const type = async (line: typeof busy, change: (text: string) => string) => {
  line.window.edit((document) => write(document, change));
  await line.send();
};
const catchUp = async (line: typeof busy) => {
  // Received messages can lead the window to send again, and the answer has to be received too, so
  // one round isn't enough.
  while (!line.isQuiet) {
    line.receive();
    await line.send();
  }
};

test("a window that is far behind knows its own letters, though the room has them all at once", async () => {
  await type(other, () => "Today BBB");
  for (const line of [busy, other]) await catchUp(line);
  await type(other, (text) => `${text}, the phone writes this here`);
  const letters = " the laptop adds quite a long text in the middle, and in the end it is longer than that";
  // Each letter goes in just before " BBB", behind the previous one, so the sentence grows in
  // reading order in the middle of the note.
  for (const letter of letters) await type(busy, (text) => text.replace(" BBB", `${letter} BBB`));
  await catchUp(busy);
  const { document, keptTexts } = busy.window;
  const runs = keptTexts.get(document.live.id) ?? [];
  // The nine characters of "Today BBB" and the window's own letters are counted; what the phone
  // added is not.
  expect(runs.reduce((sum, { length }) => sum + length, 0)).toBe("Today BBB".length + letters.length);
});

test("a window that catches up while a change waits for the group isn't told that its letters are gone", async () => {
  await type(other, () => "Milk");
  for (const line of [busy, other]) await catchUp(line);
  for (let letter = 0; letter < 70; letter++) await type(other, (text) => `${text}!`);
  // From here on the room's messages are held back for the group, while 70 changes still wait to
  // be read.
  room.sharing = { bridge: {} as GroupSyncBridge, heldMessages: [] };
  changeRoom(relay, room, { document: write(room.document, () => "") });
  await catchUp(busy);
  const { document, keptTexts } = busy.window;
  // Catching up must show the text from before the held change: four letters and 70 exclamation
  // marks, not the empty note.
  expect(document.live.text).toBe(`Milk${"!".repeat(70)}`);
  expect(keptTexts.get(document.live.id)).toBeUndefined();
});
