/*
 * Checks with random sequences of client actions that a room comes back from the state file as it
 * was. fast-check builds a list of steps, each a function that changes a room through the relay's
 * own functions. The room is then stored with persistRooms, loaded with loadRooms and compared in
 * the form that describeRoom gives it. One relay and one state file serve all runs. A last test
 * stores a damaged document and expects the valid one before it.
 */
import { join } from "node:path";
import { isClientMessage, MAX_SYNC_PINS } from "@vantorel/protocol";
import { temporaryFolder } from "@vantorel/testing";
import fc from "fast-check";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { anyDocument, historyEntry, liveDocument } from "../../../packages/protocol/test/document/samples.js";
import { anyNote, note } from "../../../packages/protocol/test/note/samples.js";
import type { ClientRequest, MessageOf } from "../../src/messages/clientRequest.js";
import { updateDocument } from "../../src/messages/documentUpdate.js";
import type { RelayRoom } from "../../src/model/room.js";
import type { RelayState } from "../../src/relayState.js";
import { autoDeleteNote } from "../../src/rooms/changeRoom.js";
import { archiveAutoDeletedNote, restoreAutoDeletedNote } from "../../src/rooms/history.js";
import { loadRooms, persistRooms } from "../../src/state/stateFile.js";
import { addClient, addRoom, createTestState } from "../support/context.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let relay: RelayState;
let stateFile: string;
beforeAll(async () => {
  folder = await temporaryFolder();
  stateFile = join(folder.path, "relay-state.json");
  relay = await createTestState({ assetDirectory: join(folder.path, "assets") });
});
afterAll(() => folder.remove());

type Step = (room: RelayRoom) => void;

/**
 * Returns a step that sends the message as client "one". Generated documents may break the
 * protocol's rules, so what isClientMessage refuses is skipped and changes nothing.
 */
const submit =
  (message: object): Step =>
  (room) => {
    const { connection } = addClient(room, "one", "device");
    const update = { type: "document:update", code: room.code, clientId: "one", ...message };
    if (!isClientMessage(update)) return;
    const request = { relay, connection, room, clientId: "one" } as unknown as ClientRequest;
    try {
      updateDocument(request, update as MessageOf<"document:update">);
    } catch {
      // A merge that exceeds the limits is refused; the room must be as it was.
    }
  };

/**
 * Steps are functions and not plain data, so a deadline or a history entry is looked up when the
 * step runs, in the room that the earlier steps have left.
 */
const steps: fc.Arbitrary<Step> = fc.oneof(
  fc
    .record({ document: anyDocument, deletedPinIds: fc.uniqueArray(fc.string({ maxLength: 3 })) })
    .map(submit),
  fc.record({ document: anyDocument, unknownBase: fc.constant(true) }).map(submit),
  fc.constant<Step>((room) => autoDeleteNote(relay, room, room.document.autoClearDeadline ?? 0)),
  fc.constant<Step>((room) => {
    restoreAutoDeletedNote(relay, room, room.autoDeletedNotes[0]?.id ?? "", "one");
  }),
  fc.tuple(fc.string({ minLength: 1 }), fc.nat(), anyNote).map(
    ([id, deletedAt, content]): Step =>
      (room) => {
        archiveAutoDeletedNote(relay, room, historyEntry(id, deletedAt, content), "one");
      },
  ),
);

/** As JSON carries it. */
const describeRoom = ({ document, autoDeletedNotes, deletedPinIds, consumedHistoryIds }: RelayRoom) =>
  JSON.parse(JSON.stringify([document, autoDeletedNotes, [...deletedPinIds], [...consumedHistoryIds]]));

test("whatever clients do, the next start finds the rooms as they were", async () => {
  // Two places short of the limit, so a few added pins are enough to reach it; an empty room would
  // hardly get there in twelve steps.
  const almostFull = Array.from({ length: MAX_SYNC_PINS - 2 }, (_, index) => note({ id: `pin-${index}` }));
  await fc.assert(
    fc.asyncProperty(fc.boolean(), fc.array(steps, { maxLength: 12 }), async (isFull, changes) => {
      const pins = isFull ? almostFull : [];
      const room = addRoom(relay, { document: liveDocument({ pins }) });
      for (const change of changes) change(room);
      // A step may have left a timer for the deadline. It must not change the room between storing
      // and comparing, or fire after the test.
      clearTimeout(room.autoClearTimer);
      await persistRooms(stateFile, relay.rooms);
      const loaded = (await loadRooms(stateFile)).rooms.get(room.code)!;
      // The sets are compared as arrays, because JSON would turn a set into {} and hide a
      // difference. Properties that are undefined drop out on both sides.
      expect(describeRoom(loaded)).toEqual(describeRoom(room));
    }),
    { numRuns: 60 },
  );
});

test("a damaged document never takes the stored rooms with it", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const room = addRoom(relay, { document: liveDocument({ version: 3 }) });
  // Replaces the valid version 3 with one that can't be stored; loading must then give version 3
  // and not lose the room.
  Object.assign(room, { document: { ...room.document, version: -1 } });
  await persistRooms(stateFile, relay.rooms);
  expect((await loadRooms(stateFile)).rooms.get(room.code)?.document.version).toBe(3);
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});
