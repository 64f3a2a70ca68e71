import {
  type DocumentUpdateMessage,
  EMPTY_DOCUMENT,
  type LiveDocument,
  newNoteIds,
} from "@vantorel/protocol";
import { expect, test } from "vitest";
import { followNoteIds } from "../../src/group/followNoteIds.js";
import type { RelayRoom } from "../../src/model/room.js";
import { createRoom } from "../../src/rooms/createRoom.js";

test("whoever cleared his live note, and went on in the next, finds that again when both have other ids", () => {
  const next = newNoteIds("live").next().value;
  const write = (id: string, text: string): LiveDocument => {
    const document = EMPTY_DOCUMENT(1);
    const live = { ...document.live, id, text };
    return { ...document, active: live, live };
  };
  const present = new Map([
    ["live", "their-live"],
    [next, "their-next"],
  ]);
  const room = {
    ...createRoom("123456", [], 1),
    document: write("shared", ""),
    sharing: { bridge: { findNoteId: (id: string) => present.get(id) ?? id } },
  } as unknown as RelayRoom;
  const message = { document: write(next, "Milk"), baseDocument: write("live", "") } as DocumentUpdateMessage;
  expect(followNoteIds(room, message, undefined).message.document.live.id).toBe("their-next");
});
