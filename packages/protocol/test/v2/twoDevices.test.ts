/*
 * Runs the protocol between two real processes: the test acts as the desktop with a WebSocket
 * server, and a forked program acts as the phone. For each kind of secret they pair, exchange
 * messages of many sizes, disconnect, and reconnect using the fingerprint learnt while pairing.
 * The bundle, the desktop device and the server are made once and shared by both runs.
 */
import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { join as joinPath } from "node:path";
import {
  encodeNativeBase64,
  MAX_SECURE_APPLICATION_MESSAGE_BYTES,
  MAX_SECURE_WIRE_FRAME_BYTES,
  type NativeSecureChannel,
} from "@vantorel/protocol/v2";
import { temporaryFolder } from "@vantorel/testing";
import { bundle } from "@vantorel/testing/bundle";
import { startTestDevice, type TestDevice } from "@vantorel/testing/nativeCrypto";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type WebSocket, WebSocketServer } from "ws";
import { answerAgain, invite, openSession, receiveMessage, sendRecords } from "./support/device.js";
import { type Link, linkOver } from "./support/link.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let program: string;
let server: WebSocketServer;
let desktop: TestDevice;
let phone: ChildProcess | undefined;

beforeAll(async () => {
  folder = await temporaryFolder();
  program = await bundle(joinPath(import.meta.dirname, "support/phone.ts"), "phone", folder.path);
  desktop = await startTestDevice();
  // Port 0 lets the system pick a free port, which the test can read only once the server is
  // listening. The payload limit equals the protocol's own, so every frame sent must fit it.
  server = new WebSocketServer({
    host: "127.0.0.1",
    port: 0,
    perMessageDeflate: false,
    maxPayload: MAX_SECURE_WIRE_FRAME_BYTES,
  });
  await once(server, "listening");
});

afterAll(async () => {
  phone?.kill();
  server.close();
  desktop.close();
  await folder.remove();
});

/** JSON of exactly so many bytes, quotes included. */
const textOf = (bytes: number) => "x".repeat(bytes - 2);

/**
 * The other side is expected to return each value unchanged. The next one is sent only after the
 * reply, so a mismatch belongs to the value just sent.
 */
async function exchange(link: Link, channel: NativeSecureChannel, values: unknown[]): Promise<void> {
  const session = openSession(channel);
  for (const value of values) {
    sendRecords(link, await session.sealApplication(value));
    // Compared here, not by the matcher, which would print 16 MiB when they differ.
    const isSame = JSON.stringify(await receiveMessage(link, session)) === JSON.stringify(value);
    expect(isSame).toBe(true);
  }
  await session.close();
}

it.each(["generatePairingCode", "generateQrSecret"] as const)(
  "two processes pair with the secret of %s, talk, part and find each other again",
  async (generate) => {
    const secret = await desktop.native[generate]();
    const { port } = server.address() as AddressInfo;
    const visits: WebSocket[] = [];
    const arrival = async () => {
      const [socket] = (await once(server, "connection")) as [WebSocket];
      visits.push(socket);
      return linkOver(socket);
    };

    // Listening starts before the phone does; a connection made before that would be missed. The
    // exit listener is attached early for the same reason.
    const first = arrival();
    phone = fork(program, [`ws://127.0.0.1:${port}`, secret, desktop.fingerprintBase64]);
    const ended = once(phone, "exit");
    const link = await first;
    const channel = await invite(desktop, link, secret);
    const fingerprint = encodeNativeBase64(await channel.peerFingerprint());
    // 32,768 and 32,769 lie on either side of 32 KiB. The first is 32,766 letters and two quotes.
    await exchange(link, channel, [
      { type: "note", text: "A pin, 📌, for everyone", list: [1, null, true] },
      ...[2, 32_768, 32_769, 1_000_000, MAX_SECURE_APPLICATION_MESSAGE_BYTES].map(textOf),
    ]);

    // Again the listener comes first, because closing the first socket leads the phone to connect
    // anew.
    const second = arrival();
    visits[0]!.close();
    const again = await second;
    await exchange(again, await answerAgain(desktop, again, fingerprint), ["back"]);
    visits[1]!.close();
    // The exit event gives code and signal: the phone ended by itself with 0 and wasn't killed.
    expect(await ended).toEqual([0, null]);
  },
);
