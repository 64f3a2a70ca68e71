/*
 * Runs the watcher against a real WebSocket server on localhost, which answers or stays silent.
 * The helper waits until the first heartbeat has left, runs a callback, and gives the watcher 250
 * ms more to call the line dead.
 */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { expect, test } from "vitest";
import { WebSocketServer } from "ws";
import { watchCloudSocket } from "../../../src/v2/hosting/cloudHeartbeat.js";
import { RouteSocket } from "../../../src/v2/listener/routeSocket.js";
import { createRawSocket } from "../support/caller.js";

/** A relay that answers each heartbeat, or says nothing. */
async function watch(answers: boolean, whileWaiting: () => void): Promise<boolean> {
  const server = new WebSocketServer({ host: "127.0.0.1", port: 0 });
  await once(server, "listening");
  server.on("connection", (socket) => {
    if (answers) socket.on("message", () => socket.send("vantorel.relay.heartbeat-ack.v1"));
  });
  const socket = new RouteSocket(createRawSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`));
  await new Promise((resolve) => socket.addEventListener("open", resolve));
  let isDead = false;
  watchCloudSocket(socket, { intervalMs: 10, timeoutMs: 100 }, () => {
    isDead = true;
  });
  // Nothing else is sent on this socket, so a count above zero means that a heartbeat is out and
  // its wait has begun.
  await expect.poll(() => socket.sentBytes, { interval: 1 }).toBeGreaterThan(0);
  whileWaiting();
  await new Promise((resolve) => setTimeout(resolve, 250));
  socket.close();
  server.close();
  return isDead;
}

test("a silent line is dead, and one whose answers this process was too busy to read isn't", async () => {
  const beBusy = () => {
    // The server shares this thread: for 400 ms, four times the timeout, neither the heartbeat nor
    // its answer can be handled.
    const end = performance.now() + 400;
    while (performance.now() < end);
  };
  expect([await watch(true, beBusy), await watch(false, () => {})]).toEqual([false, true]);
});
