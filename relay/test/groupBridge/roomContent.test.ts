import { EMPTY_DOCUMENT } from "@vantorel/protocol";
import { expect, test } from "vitest";
import { joinRoomContent, type RoomContent } from "../../src/groupBridge/roomContent.js";

test("words that lose against the group's on a full board go into the history, once", () => {
  const empty = EMPTY_DOCUMENT(1);
  const pins = Array.from({ length: 2000 }, (_, index) => ({ ...empty.live, id: `p${index}`, text: "Milk" }));
  const write = (text: string, updatedAt: number): RoomContent => {
    const live = { ...empty.live, text, updatedAt };
    return { document: { ...empty, active: live, live, pins }, history: [], deletedPinIds: [] };
  };
  const base = write("one two three", 1);
  const room = write("one zwei three", 8);
  const joined = joinRoomContent(write("one deux three", 9), room, base)!;
  expect(joined.document.live.text).toBe("one deux three");
  expect(joined.history.map((entry) => entry.note.text)).toEqual(["one zwei three"]);
  expect(joinRoomContent(joined, room, base)!.history).toEqual(joined.history);
});
