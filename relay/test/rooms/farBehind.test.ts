import { temporaryFolder } from "@vantorel/testing";
import { expect, test } from "vitest";
import { addRoom, createTestState } from "../support/context.js";
import { Line } from "../support/line.js";
import { WindowClient } from "../support/windowClient.js";

test("a window that is far behind knows its own letters, though the room has them all at once", async () => {
  const folder = await temporaryFolder();
  const relay = await createTestState({ assetDirectory: folder.path });
  const room = addRoom(relay);
  const open = (clientId: string) => new Line(relay, room, clientId, new WindowClient(clientId, () => 1));
  const [busy, other] = [open("busy"), open("other")] as const;
  const type = async (line: typeof busy, change: (text: string) => string) => {
    line.window.edit((document) => {
      const live = { ...document.live, text: change(document.live.text), updatedAt: 1 };
      return { ...document, live, active: live };
    });
    await line.send();
  };
  const catchUp = async (line: typeof busy) => {
    while (!line.isQuiet) {
      line.receive();
      await line.send();
    }
  };

  await type(other, () => "Today BBB");
  for (const line of [busy, other]) await catchUp(line);
  await type(other, (text) => `${text}, the phone writes this here`);
  const letters = " the laptop adds quite a long text in the middle, and in the end it is longer than that";
  for (const letter of letters) await type(busy, (text) => text.replace(" BBB", `${letter} BBB`));
  await catchUp(busy);
  const { document, keptTexts } = busy.window;
  const runs = keptTexts.get(document.live.id) ?? [];
  expect(runs.reduce((sum, { length }) => sum + length, 0)).toBe("Today BBB".length + letters.length);
  await folder.remove();
});
