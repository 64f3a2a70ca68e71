/*
 * Measures how much the full connecting code adds to the handshake it contains. A phone pairs once
 * with a test host, and the saved profile then serves both ways of reconnecting. One way goes
 * through `Caller`; the other, `shakeHands`, performs the protocol steps by hand on a single
 * socket. The medians of both may differ by at most a fifth.
 */
import { once } from "node:events";
import {
  createSecureReconnectTranscript,
  NativeReconnectInitiator,
  SecureJsonSession,
  type SecureReconnectProfile,
  sendReconnectFrame,
  waitForEnvelope,
  waitForSecureReady,
} from "@vantorel/protocol/v2";
import { measure, median, ratio } from "@vantorel/testing";
import { startTestDevice } from "@vantorel/testing/nativeCrypto";
import { expect, test } from "vitest";
import { Caller, createRawSocket } from "../../test/v2/support/caller.js";
import { createMessageId } from "../../test/v2/support/device.js";
import { PHONE_ID, TestHost } from "../../test/v2/support/host.js";

test("connecting over the LAN against the bare handshake", async () => {
  const [desktop, phone] = await Promise.all([startTestDevice(), startTestDevice()]);
  const relayUrl = "ws://127.0.0.1:1/v2/connect";
  const host = await TestHost.start(desktop, relayUrl);
  const { invitation } = host;
  // Pairing happens once and isn't timed. The profile may be read only after the first event, as
  // it is saved in the course of pairing.
  const pairing = new Caller(phone, { mode: "pairing", invitation, localDeviceId: PHONE_ID, relayUrl });
  await pairing.happened(1);
  const profile = pairing.saved[0]!;

  // A new caller for each run, so that every connection is made from the beginning. The time ends
  // with the call to close, not with the closed socket.
  const connect = async () => {
    const caller = new Caller(phone, { mode: "reconnect", profile });
    await caller.happened(1);
    caller.socket.close();
  };
  const compared = { socket: [] as number[], bare: [] as number[] };
  // In turns, so that both meet the machine in the same mood.
  for (let round = 0; round < 10; round++) {
    // Ten rounds of 20 give 200 times for each way.
    compared.socket.push(...(await measure(20, connect)));
    compared.bare.push(...(await measure(20, () => shakeHands(phone.native, profile))));
  }
  const [socket, bare] = [compared.socket, compared.bare].map(median);
  host.close();
  desktop.close();
  phone.close();
  expect(ratio("connecting over the LAN, ms", socket!, bare!, 1.2)).toBeLessThanOrEqual(1.2);
});

/** The same steps on one socket, without routes, races and events. */
async function shakeHands(
  native: ConstructorParameters<typeof NativeReconnectInitiator>[0],
  { sessionId, localDeviceId, remoteDeviceId, remoteFingerprintBase64, lanUrls }: SecureReconnectProfile,
): Promise<void> {
  const raw = createRawSocket(lanUrls[0]!);
  // Set before the first frame can arrive: the frames are binary, and a socket may otherwise
  // deliver them as another type.
  raw.binaryType = "arraybuffer";
  await once(raw as unknown as EventTarget, "open");
  // The phone is the initiator. Both sides must derive the transcript from the same ids in the
  // same roles, or the handshake fails.
  const ids = {
    sessionId,
    initiatorDeviceId: localDeviceId,
    responderDeviceId: remoteDeviceId,
    groupEpoch: 0,
  };
  const transcript = createSecureReconnectTranscript(ids);
  const initiator = new NativeReconnectInitiator(native, transcript, remoteFingerprintBase64);
  // The order is fixed: the first frame goes out, the answer yields both the last frame and the
  // channel, and the host can finish only after that last frame has been sent.
  sendReconnectFrame(raw, sessionId, await initiator.start());
  const { payload } = await waitForEnvelope(raw, "reconnect", sessionId, 5000);
  const { frame, channel } = await initiator.accept(payload);
  sendReconnectFrame(raw, sessionId, frame);
  // The session takes over the channel, and the ready message is the first thing it has to
  // decrypt. The connection counts as made only after that.
  const session = new SecureJsonSession(channel, createMessageId);
  await waitForSecureReady(raw, sessionId, session, 5000);
  raw.close();
  await session.close();
}
