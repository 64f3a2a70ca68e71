import {
  type DocumentUpdateMessage,
  EMPTY_DOCUMENT,
  type LiveDocument,
  newNoteIds,
} from "@vantorel/protocol";
import { expect, test } from "vitest";
import { findNewIds, followNoteIds } from "../../src/group/followNoteIds.js";
import { reduceDocumentUpdate } from "../../src/merging/reduceDocumentUpdate.js";
import type { RelayRoom } from "../../src/model/room.js";
import { createRoom } from "../../src/rooms/createRoom.js";

const write = (id: string, text: string): LiveDocument => {
  const document = EMPTY_DOCUMENT(1);
  const live = { ...document.live, id, text };
  return { ...document, active: live, live };
};

test("whoever cleared his live note, and went on in the next, finds that again when both have other ids", () => {
  const next = newNoteIds("live").next().value;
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

test("a restored pin stays though a phone that was away still calls it deleted, by the id from before a pairing", () => {
  const document = EMPTY_DOCUMENT(1);
  const pin = { ...document.live, id: "their-pin", text: "Milk" };
  const room = {
    ...createRoom("123456", [], 1),
    document: { ...document, pins: [pin], version: 6 },
    protectedRestoredPins: new Map([["pin", 5]]),
    sharing: { bridge: { findNoteId: (id: string) => (id === "pin" ? pin.id : id) } },
  } as unknown as RelayRoom;
  const sent = { ...document, version: 4 };
  const message = { document: sent, baseDocument: sent, deletedPinIds: ["pin"] } as DocumentUpdateMessage;
  const input = followNoteIds(room, message, undefined);
  expect(reduceDocumentUpdate(input, 1)).toMatchObject({
    document: { pins: [pin] },
  });
});

test("a live note that the timer clears goes on in the next one, but in its pin if somebody has saved it meanwhile", () => {
  const before = write("live", "Milk");
  const next = write("next", "");
  const history = [
    { id: "cleared", note: before.live, deletedAt: 1, autoClearSeconds: 15, deletionReason: "timer" },
  ] as const;
  const find = (after: LiveDocument) => [...findNewIds(before, after, (id) => id, history)];
  expect(find(next)).toEqual([["live", "next"]]);
  expect(find({ ...next, pins: [before.live] })).toEqual([]);
});
