/*
 * Measures the throughput of the encrypted channel against a bare socket, and the growth of the
 * base64 conversion. One local WebSocket carries both transfers, so they share the same path
 * through the system. The sealed messages are sent and read completely before the bare pieces
 * follow, which keeps the two kinds of traffic apart on the link.
 */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { decodeNativeBase64, encodeNativeBase64, type SecureJsonSession } from "@vantorel/protocol/v2";
import { measure, median, ratio } from "@vantorel/testing";
import { startTestDevice } from "@vantorel/testing/nativeCrypto";
import { afterAll, beforeAll, expect, it } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import {
  answerAgain,
  callAgain,
  openSession,
  receiveMessage,
  sendRecords,
} from "../../test/v2/support/device.js";
import { type Link, linkOver } from "../../test/v2/support/link.js";

const MIB = 1024 * 1024;

let server: WebSocketServer;
let near: Link;
let far: Link;

beforeAll(async () => {
  server = new WebSocketServer({ host: "127.0.0.1", port: 0, perMessageDeflate: false });
  await once(server, "listening");
  // Listening starts before the client exists, so its arrival can't be missed.
  const arrival = once(server, "connection");
  const socket = new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`);
  near = linkOver(socket);
  far = linkOver((await arrival)[0] as WebSocket);
  await once(socket, "open").catch(() => {});
});

afterAll(() => {
  for (const client of server.clients) client.terminate();
  server.close();
});

it("moves a message of 16 MiB in a small multiple of the time that the same bytes take on a bare socket", async () => {
  const [phone, desktop] = await Promise.all([startTestDevice(), startTestDevice()]);
  // The calling and the answering side run together, as each needs the other's frames to finish.
  const [a, b] = await Promise.all([
    callAgain(phone, near, desktop.fingerprintBase64),
    answerAgain(desktop, far, phone.fingerprintBase64),
  ]);
  const sender: SecureJsonSession = openSession(a);
  const receiver = openSession(b);
  // As JSON the text gains two quotation marks, which brings it to exactly 16 MiB.
  const message = "x".repeat(16 * MIB - 2);
  const sealed = await measure(10, async () => {
    sendRecords(near, await sender.sealApplication(message));
    const received = await receiveMessage(far, receiver);
    // A shortened message would make the channel look faster than it is. Comparing lengths is
    // enough for that and adds almost nothing to the measured time.
    if ((received as string).length !== message.length) throw new Error("Cut on the way.");
  });

  const piece = new Uint8Array(32_768);
  // 16 MiB in pieces of 32,768 bytes are 512 sends. The second loop counts pieces, not received
  // bytes, and so relies on one `receive` for each `send`.
  const bare = await measure(10, async () => {
    for (let sent = 0; sent < 16 * MIB; sent += piece.length) near.send(piece);
    for (let read = 0; read < 16 * MIB; read += piece.length) await far.receive();
  });
  expect(ratio("16 MiB as sealed records, ms", median(sealed), median(bare), 15)).toBeLessThan(15);
});

it("encodes and decodes base64 in linear time", async () => {
  const times = [];
  // The larger size comes first, so `times[0]` belongs to 8 MiB and is divided by the time for 1
  // MiB. Linear work gives about 8, quadratic work about 64; 14 leaves room for noise.
  for (const size of [8 * MIB, MIB]) {
    const bytes = new Uint8Array(size).fill(77);
    times.push(median(await measure(15, () => decodeNativeBase64(encodeNativeBase64(bytes)))));
  }
  expect(ratio("base64 of 8 MiB against 1 MiB, ms", times[0]!, times[1]!, 14)).toBeLessThan(14);
});
