/*
 * Calls updateDocument directly with hand-built requests and reads the outcome from
 * room.submissions and room.document, so no socket traffic is involved. One relay serves the whole
 * run, made in a temporary folder that is removed at the end, and each test works in a room it
 * adds itself. A request holds just relay, room and clientId, which is why the casts are needed.
 */
import type { LiveDocument } from "@vantorel/protocol";
import { temporaryFolder } from "@vantorel/testing";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ClientRequest, MessageOf } from "../../src/messages/clientRequest.js";
import { updateDocument } from "../../src/messages/documentUpdate.js";
import type { RelayState } from "../../src/relayState.js";
import { addClient, addRoom, createTestState } from "../support/context.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let relay: RelayState;
beforeAll(async () => {
  folder = await temporaryFolder();
  relay = await createTestState({ assetDirectory: folder.path });
});
afterAll(() => folder.remove());

test("a device that comes under ever new ids leaves two submissions behind, and nobody else's is forgotten", () => {
  const room = addRoom(relay);
  // The two clients of the computer come first, so they are the oldest entries by the time the
  // phone has used twenty names. A limit counted over the whole room would drop them; one counted
  // per device keeps them.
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
});

test("a window's words that it sends again are there once, also when a phone has called itself like it meanwhile", () => {
  const room = addRoom(relay);
  const write = (baseDocument: LiveDocument, text: string, secureDeviceId?: string) => {
    // Each call registers the client id "window" anew, and only secureDeviceId on the socket tells
    // the phone from the computer.
    const { connection } = addClient(room, "window", secureDeviceId ?? "computer");
    Object.assign(connection.socket, { secureDeviceId });
    const live = { ...baseDocument.live, text };
    const document = { ...baseDocument, live, active: live };
    const message = { type: "document:update", document, baseDocument } as MessageOf<"document:update">;
    updateDocument({ relay, room, clientId: "window" } as ClientRequest, message);
  };
  // Taken before the first write, so the third call repeats the first exactly, with its old base.
  // The second call starts from the room's current document instead.
  const { document } = room;
  write(document, "Milk");
  write(room.document, "Milk!", "phone");
  write(document, "Milk");
  expect(room.document.live.text).toBe("Milk!");
});

test("what a window writes in a pin that the other one has deleted meanwhile takes away nothing that only that one had there", () => {
  const { document } = addRoom(relay);
  const withPins = (...texts: string[]): LiveDocument => ({
    ...document,
    pins: texts.map((text) => ({ ...document.live, id: "pin", text })),
  });
  const room = addRoom(relay, { document: withPins("Milk") });
  const send = (clientId: string, ...texts: string[]) => {
    // Every message names "Milk" as its base, however far the room has moved on. The expected text
    // therefore has to join three separate changes to "Milk": "Oat" in front, ", rye" and ", eggs"
    // behind.
    const message = { type: "document:update", document: withPins(...texts), baseDocument: withPins("Milk") };
    updateDocument({ relay, room, clientId } as ClientRequest, message as MessageOf<"document:update">);
  };
  for (const clientId of ["windows", "phone"]) addClient(room, clientId, clientId);
  send("windows", "Milk, rye");
  send("phone", "Oat milk");
  // Without texts the document has no pins, so this message deletes the pin that the next one
  // writes in again.
  send("windows");
  send("windows", "Milk, eggs");
  expect(room.document.pins.map(({ text }) => text)).toEqual(["Oat milk, rye, eggs"]);
});
