/*
 * Plays both handshakes between two test devices and counts the handles that each device still
 * holds. In pairing, frames pass from client to host and back: an opaque request, response and
 * finalization, then a noise response and finalization, after which both ends own a channel.
 * Reconnecting needs only a request, a response and a finalization. Around these paths the tests
 * check wrong peers, wrong turns, aborts and malformed messages, and that ended attempts leave no
 * handle open.
 */
import {
  createSecurePairingTranscript,
  createSecureReconnectTranscript,
  NativePairingClient,
  NativePairingHost,
  NativeReconnectInitiator,
  NativeReconnectResponder,
  type SecurePairingFrame,
  type VantorelNativeCrypto,
} from "@vantorel/protocol/v2";
import { startTestDevice } from "@vantorel/testing/nativeCrypto";
import { afterEach, beforeEach, describe, expect, it } from "vitest";

const SECRET = "A".repeat(43);
const transcript = createSecurePairingTranscript("invitation", "phone", "desktop", "commitment");
const reconnect = createSecureReconnectTranscript({
  sessionId: "session",
  initiatorDeviceId: "phone",
  responderDeviceId: "desktop",
  groupEpoch: 0,
});

/** A device that knows which handles the service still holds for it. */
async function startCountingDevice() {
  // The set follows a simple convention: a string as first argument is a handle that the operation
  // uses up, and a string reply or a handle field in the reply is a new one. Deleting a string
  // that was no handle does nothing.
  const device = await startTestDevice();
  const open = new Set<string>();
  // Deleting comes before adding, so a reply that names the same handle again leaves it counted as
  // open.
  const used = (reply: unknown, args: unknown[]) => {
    if (typeof args[0] === "string") open.delete(args[0]);
    if (typeof reply === "string") open.add(reply);
    else if (typeof reply === "object" && reply && "handle" in reply) open.add(reply.handle as string);
  };
  // These leave the handle that they are given in place.
  const lasting = ["invitationBeginLogin", "invitationMarkConsumed", "channelPeerFingerprint"];
  const native = Object.fromEntries(
    Object.entries(device.native).map(([name, operation]) => [
      name,
      async (...args: unknown[]) => {
        // The count changes only once the operation has succeeded. If it throws, its handle still
        // counts as held, and the test expects someone to release it.
        const reply = await (operation as (...args: unknown[]) => Promise<unknown>)(...args);
        // For the lasting operations no arguments are passed on, so their handle stays in the set
        // until another operation uses it up.
        used(reply, lasting.includes(name) ? [] : args);
        return reply;
      },
    ]),
  ) as unknown as VantorelNativeCrypto;
  return { ...device, native, open };
}

let phone: Awaited<ReturnType<typeof startCountingDevice>>;
let desktop: typeof phone;

beforeEach(async () => {
  // New devices for each test let the counts start from nothing.
  [phone, desktop] = await Promise.all([startCountingDevice(), startCountingDevice()]);
});
afterEach(() => {
  phone.close();
  desktop.close();
});

/**
 * The default is read at the call, when beforeEach has already set the desktop. Tests pass another
 * fingerprint to make the client expect the wrong device.
 */
const createPair = async (expectedFingerprint = desktop.fingerprintBase64) => ({
  client: new NativePairingClient(phone.native, transcript, SECRET, expectedFingerprint),
  host: await NativePairingHost.create(desktop.native, SECRET, transcript),
});

describe("pairing", () => {
  it("leaves the service one channel at each end, which lives until it is closed", async () => {
    const { client, host } = await createPair();
    const finalization = await client.acceptOpaqueResponse(
      await host.acceptOpaqueRequest(await client.start()),
    );
    const last = await client.acceptNoiseResponse(await host.acceptOpaqueFinalization(finalization));
    const channel = await host.acceptNoiseFinalization(last.frame);
    // Aborting after success must not touch the channel, which by now belongs to the caller: one
    // handle is left at each end.
    await Promise.all([client.abort(), host.abort()]);
    expect([phone.open.size, desktop.open.size]).toEqual([1, 1]);
    expect(await last.channel.open(await channel.seal(Uint8Array.of(1)))).toEqual(Uint8Array.of(1));

    // One channel is closed twice at the same time, and the second close must do no harm.
    await Promise.all([channel.close(), last.channel.close(), channel.close()]);
    expect([phone.open.size, desktop.open.size]).toEqual([0, 0]);
    await expect(channel.seal(Uint8Array.of(1))).rejects.toThrow("secure_channel_closed");
    await expect(host.acceptNoiseFinalization(last.frame)).rejects.toThrow("invalid_pairing_state");
  });

  it("with another device than the expected one ends before the last frame", async () => {
    // The client is told to expect the phone's own fingerprint, which the desktop can't show.
    const { client, host } = await createPair(phone.fingerprintBase64);
    const finalization = await client.acceptOpaqueResponse(
      await host.acceptOpaqueRequest(await client.start()),
    );
    const response = await host.acceptOpaqueFinalization(finalization);
    await expect(client.acceptNoiseResponse(response)).rejects.toThrow("pairing_failed");
    // Only the host is aborted, yet both counts are zero afterwards: the client has released its
    // own handles when it failed.
    await host.abort();
    expect([phone.open.size, desktop.open.size]).toEqual([0, 0]);
  });

  it("refuses frames of another invitation or step, and steps out of turn", async () => {
    const { client, host } = await createPair();
    const request = await client.start();
    await expect(client.start()).rejects.toThrow("invalid_pairing_state");
    // A frame of the wrong type gives "pairing_failed" although the step is out of turn as well.
    // The early frame below has the right type and invitation, so there the turn is what is
    // refused.
    await expect(host.acceptOpaqueFinalization(request)).rejects.toThrow("pairing_failed");
    await expect(host.acceptOpaqueRequest({ ...request, invitationId: "other" })).rejects.toThrow(
      "pairing_failed",
    );
    const early: SecurePairingFrame = {
      type: "pairing.noise.finalization",
      invitationId: "invitation",
      payloadBase64: "AAAA",
    };
    await expect(host.acceptNoiseFinalization(early)).rejects.toThrow("invalid_pairing_state");
  });

  it("that is aborted while the service works leaves no handle behind", async () => {
    const { client, host } = await createPair();
    const request = await client.start();
    // All four calls start before any of them is awaited, so the aborts overtake the request that
    // the host is still working on. Aborting the host twice must be harmless.
    const running = [host.acceptOpaqueRequest(request), client.abort(), host.abort(), host.abort()];
    await expect(Promise.all(running)).rejects.toThrow("invalid_pairing_state");
    // Promise.all rejects at the first failure, while other calls may still run. The handles can
    // be counted only when all have settled.
    await Promise.allSettled(running);
    expect([phone.open.size, desktop.open.size]).toEqual([0, 0]);
  });
});

describe("reconnecting", () => {
  // Each end is given the fingerprint of the other device, as known from an earlier pairing.
  const createEnds = () => ({
    initiator: new NativeReconnectInitiator(phone.native, reconnect, desktop.fingerprintBase64),
    responder: new NativeReconnectResponder(desktop.native, reconnect, phone.fingerprintBase64),
  });

  it("opens a channel, and afterwards an abort leaves it alone", async () => {
    const { initiator, responder } = createEnds();
    const { frame, channel } = await initiator.accept(await responder.acceptRequest(await initiator.start()));
    const other = await responder.acceptFinalization(frame);
    // Both ends have handed over their channels by now, so sealing and opening must still work
    // after the aborts.
    await Promise.all([initiator.abort(), responder.abort()]);
    expect(await other.open(await channel.seal(Uint8Array.of(1)))).toEqual(Uint8Array.of(1));
  });

  it("refuses another session and steps out of turn, and an abort releases what is held", async () => {
    const { initiator, responder } = createEnds();
    const request = await initiator.start();
    await expect(initiator.start()).rejects.toThrow("invalid_reconnect_state");
    const response = await responder.acceptRequest(request);
    await expect(responder.acceptRequest(request)).rejects.toThrow("reconnect_failed");
    // Only the case of the last letter differs, so session ids have to match exactly.
    await expect(initiator.accept({ ...response, sessionId: "sessioN" })).rejects.toThrow("reconnect_failed");
    await Promise.all([initiator.abort(), responder.abort()]);
    expect([phone.open.size, desktop.open.size]).toEqual([0, 0]);
    // This response was the right one, but after the abort there is no attempt left to take it.
    await expect(initiator.accept(response)).rejects.toThrow("reconnect_failed");
  });

  // 23 characters and one equals sign are valid base64 for 17 bytes, so the length is refused. A
  // single "A" already fails in decoding. Both errors come from the constructor, before any frame
  // is made.
  it("needs a fingerprint of 16 bytes", () => {
    for (const [fingerprint, message] of [
      [`${"A".repeat(23)}=`, "Invalid enrolled device fingerprint."],
      ["A", "Invalid native cryptographic message."],
    ] as const)
      expect(() => new NativeReconnectResponder(phone.native, reconnect, fingerprint)).toThrow(message);
  });
});

it("a message that isn't canonical base64 leaves no handle behind once its attempt is aborted", async () => {
  // Well-formed base64 whose spare bits aren't zero, so it passes a check of length and alphabet
  // but not the decoder.
  const payloadBase64 = "AB==";
  const { client, host } = await createPair();
  // Client and host, and below them initiator and responder, are brought to the point where each
  // waits for its next message and has a handle that could be lost.
  await host.acceptOpaqueRequest(await client.start());
  const initiator = new NativeReconnectInitiator(phone.native, reconnect, desktop.fingerprintBase64);
  const responder = new NativeReconnectResponder(desktop.native, reconnect, phone.fingerprintBase64);
  await responder.acceptRequest(await initiator.start());

  const { invitation_id: invitationId } = transcript;
  const { session_id: sessionId } = reconnect;
  // Each frame has the right type and id for its end, so the payload is the only thing to refuse.
  // In the pairing finalization the noise message is fine and only the other field is bad.
  const steps = [
    client.acceptOpaqueResponse({ type: "pairing.opaque.response", invitationId, payloadBase64 }),
    host.acceptOpaqueFinalization({
      type: "pairing.opaque.finalization",
      invitationId,
      finalizationBase64: payloadBase64,
      noiseMessage1Base64: "AAAA",
    }),
    initiator.accept({ type: "reconnect.noise.response", sessionId, payloadBase64 }),
    responder.acceptFinalization({ type: "reconnect.noise.finalization", sessionId, payloadBase64 }),
  ];
  for (const step of steps) await expect(step).rejects.toThrow(TypeError);
  // The failed steps may leave handles in place; it is the abort that has to release them.
  await Promise.all([client, host, initiator, responder].map((end) => end.abort()));
  expect([phone.open.size, desktop.open.size]).toEqual([0, 0]);
});

it("without an identity nothing starts", async () => {
  // Only the status is replaced; the other operations would work, so the refusal must come from
  // asking for it first.
  const native = { ...phone.native, status: async () => ({ available: false, reason: "none" }) as const };
  const refusal = "native_crypto_unavailable";
  await expect(NativePairingHost.create(native, SECRET, transcript)).rejects.toThrow(refusal);
  // Constructing a client or an initiator succeeds without an identity, and start is what rejects.
  // The host is already refused in create.
  await expect(new NativePairingClient(native, transcript, SECRET).start()).rejects.toThrow(refusal);
  const initiator = new NativeReconnectInitiator(native, reconnect, desktop.fingerprintBase64);
  await expect(initiator.start()).rejects.toThrow(refusal);
});
