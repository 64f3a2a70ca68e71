import { temporaryFolder } from "@vantorel/testing";
import { expect, test } from "vitest";
import type { ClientRequest, MessageOf } from "../../src/messages/clientRequest.js";
import { updateDocument } from "../../src/messages/documentUpdate.js";
import { addClient, addRoom, createTestState } from "../support/context.js";

test("a device that comes under ever new ids leaves two submissions behind, and nobody else's is forgotten", async () => {
  const folder = await temporaryFolder();
  const relay = await createTestState({ assetDirectory: folder.path });
  const room = addRoom(relay);
  for (const [clientId, deviceId] of [
    ["window", "computer"],
    ["board", "computer"],
    ...Array.from({ length: 20 }, (_, index) => [`name ${index}`, "phone"]),
  ] as [string, string][]) {
    addClient(room, clientId, deviceId);
    const message = { type: "document:update", document: room.document } as MessageOf<"document:update">;
    updateDocument({ relay, room, clientId } as ClientRequest, message);
  }
  expect([...room.submissions.keys()]).toEqual(["window", "board", "name 18", "name 19"]);
  await folder.remove();
});
