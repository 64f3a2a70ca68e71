/*
 * Times bursts of messages over a direct pair of WebSockets and then through the relay, both in
 * this process, and limits the ratio of the two times. The direct pair is the yardstick, so the
 * limit depends less on the speed of the machine.
 */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { measure, median, ratio } from "@vantorel/testing";
import { expect, test } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import { createCloudRelay } from "../src/index.js";
import { desktop, phone, protocolsOf } from "../test/device.js";

const MESSAGES = 5_000;

/** Milliseconds that a burst of messages of 1 KiB takes from one socket to the other. */
async function burst(from: WebSocket, to: WebSocket): Promise<number> {
  const message = Buffer.alloc(1024);
  const send = () =>
    new Promise<void>((done) => {
      let missing = MESSAGES;
      // The burst counts as over when the last message has arrived, not when it has been sent. The
      // listener is then removed, or it would go on counting in the next burst.
      const count = () => {
        if (--missing > 0) return;
        to.off("message", count);
        done();
      };
      to.on("message", count);
      for (let index = 0; index < MESSAGES; index++) from.send(message);
    });
  return median(await measure(15, send, 5));
}

test("messages through the relay against a bare pair of sockets", async () => {
  const server = new WebSocketServer({ port: 0, host: "127.0.0.1", perMessageDeflate: false });
  await once(server, "listening");
  const client = new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`);
  // Both events are awaited together, because one that fired while only the other was awaited
  // would be missed.
  const [[accepted]] = await Promise.all([once(server, "connection"), once(client, "open")]);
  const bare = await burst(client, accepted);

  const relay = await createCloudRelay({ port: 0 });
  const connect = async (tokens: typeof phone) => {
    // Compression is off here as on the bare pair, so that the ratio compares like with like.
    const socket = new WebSocket(relay.url, protocolsOf(tokens), { perMessageDeflate: false });
    await once(socket, "open");
    return socket;
  };
  // Both devices are connected before the burst starts, so no message has to wait in the relay for
  // a missing peer.
  const relayed = await burst(await connect(desktop), await connect(phone));
  // The burst time is in milliseconds: 5,000 messages in 50 ms are 100,000 a second.
  console.log(`${Math.round((MESSAGES / relayed) * 1000)} messages a second through the relay`);
  // Closing a WebSocketServer doesn't end its open sockets, so the client is ended first.
  client.terminate();
  server.close();
  await relay.close();
  // Every message takes two ways in place of one, all of them in this process.
  expect(ratio("relayed messages, ms", relayed, bare, 3)).toBeLessThanOrEqual(3);
});
