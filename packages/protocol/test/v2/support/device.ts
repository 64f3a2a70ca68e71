/*
 * Plays both ends of a pairing and of a reconnect over a link, one frame after another, until each
 * end holds a secure channel. `join` pairs with `invite`, and `callAgain` with `answerAgain`; the
 * two of a pair must run at the same time, because each waits for the other's frames. The channels
 * then go into `openSession`, whose sealed records travel through `sendRecords` and
 * `receiveMessage`. All of it uses one fixed route id.
 */
import { randomBytes } from "node:crypto";
import {
  createSecurePairingTranscript,
  createSecureReconnectTranscript,
  decodeSecureWireEnvelope,
  encodeBase64Url,
  fingerprintsMatch,
  NativePairingClient,
  NativePairingHost,
  NativeReconnectInitiator,
  NativeReconnectResponder,
  type NativeSecureChannel,
  SecureJsonSession,
  type SecureWireEnvelope,
  sendPairingFrame,
  sendReconnectFrame,
  sendSealedRecords,
} from "@vantorel/protocol/v2";
import type { TestDevice } from "@vantorel/testing/nativeCrypto";
import type { Link } from "./link.js";

/** Both ends of a conversation as the real drivers run them, without their time-outs and races. */
export const ROUTE = "route_0123456789";
export const CLIENT_ID = "phone";
export const SERVER_ID = "desktop";

/**
 * Rejects a frame that can't be decoded, is of another kind or belongs to another route. The check
 * of the kind is what makes the cast of the payload sound.
 */
async function receive<Kind extends SecureWireEnvelope["kind"]>(link: Link, kind: Kind) {
  const envelope = decodeSecureWireEnvelope(await link.receive());
  if (envelope?.kind !== kind || envelope.routeId !== ROUTE) throw new Error("invalid_frame");
  return envelope.payload as Extract<SecureWireEnvelope, { kind: Kind }>["payload"];
}

/** The joining end of a pairing. */
export async function join(
  { native }: TestDevice,
  link: Link,
  secret: string,
  expectedFingerprint?: string,
): Promise<NativeSecureChannel> {
  const commitment = await native.qrSecretCommitment(secret);
  // Both ends build this transcript separately and never send it. It has to agree in route, device
  // ids and commitment, or the handshake can't succeed.
  const transcript = createSecurePairingTranscript(ROUTE, CLIENT_ID, SERVER_ID, commitment);
  const client = new NativePairingClient(native, transcript, secret, expectedFingerprint);
  // The joining end speaks first and last: it sends three frames and receives two, exactly
  // mirroring `invite`. A changed order would leave both ends waiting.
  sendPairingFrame(link, ROUTE, await client.start());
  sendPairingFrame(link, ROUTE, await client.acceptOpaqueResponse(await receive(link, "pairing")));
  const { frame, channel } = await client.acceptNoiseResponse(await receive(link, "pairing"));
  // The channel exists already, but the other end gets its own only from this last frame.
  sendPairingFrame(link, ROUTE, frame);
  return channel;
}

/** The inviting end of a pairing. */
export async function invite(
  { native }: TestDevice,
  link: Link,
  secret: string,
): Promise<NativeSecureChannel> {
  const request = await receive(link, "pairing");
  if (request.type !== "pairing.opaque.request") throw new Error("pairing_failed");
  const commitment = await native.qrSecretCommitment(secret);
  // The client's id is taken from its request, so the transcript can't be built before the first
  // frame has arrived.
  const transcript = createSecurePairingTranscript(ROUTE, request.clientDeviceId, SERVER_ID, commitment);
  const host = await NativePairingHost.create(native, secret, transcript);
  sendPairingFrame(link, ROUTE, await host.acceptOpaqueRequest(request));
  sendPairingFrame(link, ROUTE, await host.acceptOpaqueFinalization(await receive(link, "pairing")));
  return host.acceptNoiseFinalization(await receive(link, "pairing"));
}

/**
 * Only `callAgain` lets a test choose the epoch; `answerAgain` stays at 0. Any other value
 * therefore gives the two ends different transcripts.
 */
const reconnectTranscript = (groupEpoch: number) =>
  createSecureReconnectTranscript({
    sessionId: ROUTE,
    initiatorDeviceId: CLIENT_ID,
    responderDeviceId: SERVER_ID,
    groupEpoch,
  });

/** The calling end of a reconnect. */
export async function callAgain(
  { native }: TestDevice,
  link: Link,
  peer: string,
  epoch = 0,
): Promise<NativeSecureChannel> {
  const initiator = new NativeReconnectInitiator(native, reconnectTranscript(epoch), peer);
  sendReconnectFrame(link, ROUTE, await initiator.start());
  const { frame, channel } = await initiator.accept(await receive(link, "reconnect"));
  // As in `join`, the other end can't finish without this frame, although the channel is ready
  // here.
  sendReconnectFrame(link, ROUTE, frame);
  return channel;
}

/** The answering end of a reconnect. */
export async function answerAgain(
  { native }: TestDevice,
  link: Link,
  peer: string,
): Promise<NativeSecureChannel> {
  const responder = new NativeReconnectResponder(native, reconnectTranscript(0), peer);
  sendReconnectFrame(link, ROUTE, await responder.acceptRequest(await receive(link, "reconnect")));
  return responder.acceptFinalization(await receive(link, "reconnect"));
}

/**
 * 18 bytes divide evenly into base64url groups, giving 24 characters without padding.
 */
export const createMessageId = () => encodeBase64Url(randomBytes(18));

export const openSession = (channel: NativeSecureChannel) => new SecureJsonSession(channel, createMessageId);

export const sendRecords = (link: Link, records: readonly Uint8Array[]): void =>
  sendSealedRecords(link, ROUTE, records);

/** The next whole JSON message. */
export async function receiveMessage(link: Link, session: SecureJsonSession): Promise<unknown> {
  for (;;) {
    const result = await session.open(await receive(link, "sealed"));
    // Goes on past unfinished messages and past attachments, which carry bytes but no `value`.
    // Messages skipped this way are lost to the caller.
    if (result.status === "complete" && "value" in result.message) return result.message.value;
  }
}

export async function isPeer(channel: NativeSecureChannel, fingerprint: string): Promise<boolean> {
  return fingerprintsMatch(await channel.peerFingerprint(), fingerprint);
}
