/*
 * Checks that one busy client can neither fill the relay's memory nor keep the others waiting. The
 * first test drives the connection handler with a fake socket and holds the room back; the second
 * floods a running relay and watches from another client.
 */
import { EventEmitter } from "node:events";
import { createManualDeleteHistoryEntry } from "@vantorel/protocol";
import { temporaryFolder } from "@vantorel/testing";
import { expect, test } from "vitest";
import { handleApplicationConnection } from "../../src/connection/applicationConnection.js";
import { acquireRoomMutationBarrier } from "../../src/rooms/mutationBarrier.js";
import { addRoom, createTestState } from "../support/context.js";
import { hello, startRelay } from "../support/relay.js";

test("a client that sends faster than the relay works has to wait", async () => {
  const folder = await temporaryFolder();
  const relay = await createTestState({ assetDirectory: folder.path });
  addRoom(relay);
  // While this barrier is held, the hello can't be completed, so what the client sends after it
  // piles up.
  const release = acquireRoomMutationBarrier(relay.roomMutationBarriers, ["123456"]);
  let isPaused = false;
  const socket = Object.assign(new EventEmitter(), {
    readyState: 1,
    bufferedAmount: 0,
    send() {},
    ping() {},
    close() {},
    terminate() {},
    pause() {
      isPaused = true;
    },
    resume() {
      isPaused = false;
    },
  });
  handleApplicationConnection(relay, socket, { socket: { setKeepAlive() {} } });
  socket.emit("message", Buffer.from(JSON.stringify(hello("one"))), false);
  const megabyte = Buffer.alloc(2 ** 20, " ");
  let sent = 0;
  // The limit of 100 ends the loop if no pause ever comes, and the count below then fails instead
  // of the test hanging.
  while (!isPaused && sent < 100) {
    socket.emit("message", megabyte, false);
    sent++;
  }
  // The pause comes while the 32nd buffer is handed over, after 32 times 2 ** 20 or 33,554,432
  // bytes besides the hello.
  expect(sent).toBe(32);
  release();
  await expect.poll(() => isPaused).toBe(false);
  socket.emit("close");
  await folder.remove();
});

test("a client that has much to say lets others speak in between", async () => {
  const relay = await startRelay();
  const window = await relay.join("one");
  const phone = await relay.join("phone");
  const { live } = window.document;
  const deletions = Array.from({ length: 300 }, (_, index) => ({
    type: "history:archive",
    code: "123456",
    clientId: "phone",
    entry: createManualDeleteHistoryEntry({ ...live, id: `note-${index}`, text: "words" }, "default", index),
  }));
  for (const deletion of deletions) phone.send(deletion);
  await window.next("history:archived");
  await window.settle();
  // Fewer than 250 means that the window had settled while at least 51 of the 300 notices were
  // still to come.
  expect(window.received.filter(({ type }) => type === "history:archived").length).toBeLessThan(250);
  await relay.close();
});
