/*
 * Checks what a client receives when it reads more slowly than the room sends. `SlowSocket` holds
 * messages back and reports them as buffered, and `read` then delivers them together with whatever
 * the room sends on as space becomes free. `change` broadcasts a large document on behalf of a
 * client, and `describe` reduces the received messages to who changed which version. A second
 * client that reads at once serves as the comparison.
 */
import type { LiveDocument, RelayMessage, RoomSnapshot } from "@vantorel/protocol";
import { beforeEach, expect, test } from "vitest";
import { historyEntry } from "../../../packages/protocol/test/document/samples.js";
import { note } from "../../../packages/protocol/test/note/samples.js";
import type { RelayRoom } from "../../src/model/room.js";
import { broadcast, send, sendSnapshot } from "../../src/rooms/broadcast.js";
import { createRoom } from "../../src/rooms/createRoom.js";
import { addClient, FakeSocket } from "../support/context.js";

/** Reads only when told to. */
class SlowSocket extends FakeSocket {
  isTerminated = false;
  /**
   * The callback is kept with its message, because the room may learn that there is space again
   * only once the message has been read.
   */
  #unread: { text: Buffer; onSent?: () => void }[] = [];

  override send(text: Buffer, _options?: object, onSent?: () => void) {
    this.#unread.push({ text, onSent });
    // The text is a Buffer, so its length is in bytes, as in a real socket's bufferedAmount.
    this.bufferedAmount += text.length;
  }
  override terminate() {
    this.isTerminated = true;
  }
  /** Everything that has been sent, and that is sent meanwhile. */
  read(): RelayMessage[] {
    const before = this.received.length;
    // The queue is looked at anew in each pass, since onSent can make the room send waiting
    // messages, which land at its end.
    for (let next = this.#unread.shift(); next; next = this.#unread.shift()) {
      this.bufferedAmount -= next.text.length;
      super.send(next.text);
      next.onSent?.();
    }
    return this.received.slice(before);
  }
}

let room: RelayRoom;
let slow: SlowSocket;
let fast: FakeSocket;
beforeEach(() => {
  room = createRoom("123456", [], 1);
  slow = new SlowSocket();
  addClient(room, "slow", "phone").connection.socket = slow as never;
  fast = addClient(room, "fast", "desktop").socket;
});

/**
 * Half a million characters, so that a few documents are enough to put the client far behind.
 */
const PINS = [note({ id: "pin", text: "x".repeat(500_000) })];
/**
 * Leaves room.document as it is: the new version exists only in the message that is broadcast.
 */
function change(updatedBy: string, version: number): void {
  const document = { ...room.document, pins: PINS, version };
  broadcast(
    room,
    { type: "document:updated", document, deletedPinIds: [], updatedBy, autoClearRemainingMs: null },
    { type: "presence:updated", clientId: updatedBy, isEditing: true },
  );
}
const describe = (messages: readonly RelayMessage[]) =>
  messages.flatMap((message) =>
    message.type === "document:updated" ? [[message.updatedBy, message.document.version]] : [],
  );

test("a client that is far behind gets the newest document and a confirmation of each change of its own", () => {
  for (let version = 1; version <= 20; version++) change(version % 5 ? "fast" : "slow", version);
  expect(describe(fast.received)).toHaveLength(20);
  // The first three had gone to the socket already. Of the rest, the client's own versions 5, 10,
  // 15 and 20 are confirmed one by one, while the thirteen others shrink to a single message.
  // Whatever waited carries version 20.
  expect(describe(slow.read())).toEqual([
    ["fast", 1],
    ["fast", 2],
    ["fast", 3],
    ["slow", 20],
    ["slow", 20],
    ["slow", 20],
    ["fast", 20],
    ["slow", 20],
  ]);
  // Its next change may begin from that.
  expect((slow as { lastAnswer?: LiveDocument }).lastAnswer?.version).toBe(20);
  // Small messages aren't merged: each of the 20 arrives.
  expect(slow.received.filter(({ type }) => type === "presence:updated")).toHaveLength(20);
  // Having caught up, the client gets the next change as it was sent.
  change("fast", 21);
  expect(describe(slow.read())).toEqual([["fast", 21]]);
});

test("however many pins others delete, a client that is far behind gets the history once, and isn't cut off", () => {
  const historyOf = (id: string) => [historyEntry(id, 1, note({ id, text: "x".repeat(500_000) }))];
  room.clients.delete("fast");
  for (let index = 1; index <= 200; index++) {
    const historyId = `entry ${index}`;
    // Entries 100 and 200 are the slow client's own and need a confirmation each.
    const updatedBy = index % 100 ? "fast" : "slow";
    const autoDeletedNotes = historyOf(historyId);
    broadcast(room, { type: "history:archived", historyId, autoDeletedNotes, updatedBy });
  }
  broadcast(room, { type: "history:updated", autoDeletedNotes: historyOf("last") });
  change("fast", 1);
  const told = slow
    .read()
    .flatMap((message) =>
      "autoDeletedNotes" in message
        ? [[message.type, "historyId" in message && message.historyId, message.autoDeletedNotes[0]!.id]]
        : [],
    );
  // Both confirmations keep their historyId but carry the newest history. The `false` stands for a
  // message that has no historyId.
  expect(told.slice(-3)).toEqual([
    ["history:archived", "entry 100", "last"],
    ["history:archived", "entry 200", "last"],
    ["history:updated", false, "last"],
  ]);
  // Sending each of the 201 histories would have buffered over 100 million characters.
  expect(told.length).toBeLessThan(8);
  expect(slow.isTerminated).toBe(false);
  expect(describe(slow.received)).toEqual([["fast", 1]]);
});

test("documents that wait are worth nothing once a snapshot follows", () => {
  for (let version = 1; version <= 9; version++) change("slow", version);
  const snapshot: RoomSnapshot = {
    type: "snapshot",
    code: room.code,
    autoClearRemainingMs: null,
    assetToken: "",
    document: room.document,
    autoDeletedNotes: [],
    consumedHistoryIds: [],
    deletedPinIds: [],
    peers: [],
    group: room.group,
  };
  sendSnapshot(slow as never, room, snapshot);
  // Three of the nine documents were with the socket already and can't be taken back. The other
  // six are dropped, although they were confirmations, since the snapshot holds the document
  // anyway.
  expect(describe(slow.read())).toHaveLength(3);
  expect(slow.types.at(-1)).toBe("snapshot");
});

test("a client that asks and never reads is cut off before its answers fill the memory", () => {
  let answers = 0;
  // The upper bound ends the loop if the client is never cut off, so the test fails instead of
  // hanging.
  while (!slow.isTerminated && answers < 200_000) {
    answers++;
    send(slow as never, { type: "pong" });
  }
  expect(slow.isTerminated).toBe(true);
});
