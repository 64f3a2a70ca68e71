/*
 * Checks the validators of profiles and ready messages, the conversion of socket data to bytes,
 * and the waits that turn socket events into a single result. The waits share one pattern: start
 * the wait on a FakeSocket, emit events in the same turn, then look at how the promise settles.
 * Waits for a profile or for readiness also need a session that opens sealed records, here over a
 * channel that passes bytes through unchanged. Timeouts run on the real clock, so the ones meant
 * to expire are only 20 ms.
 */
import {
  assertSecureReconnectProfile,
  encodeSecureWireEnvelope,
  errorTreeContainsCode,
  isSecureReadyControl,
  SecureJsonSession,
  type SecureReconnectProfile,
  toBytes,
  waitForEnvelope,
  waitForRawOpen,
  waitForSecureProfile,
  waitForSecureReady,
} from "@vantorel/protocol/v2";
import { describe, expect, test } from "vitest";
import { createMessageId } from "../support/device.js";
import { FakeSocket } from "../support/fakeSocket.js";

const route = "route_0123456789";
/**
 * A valid profile that the cases below spoil one field at a time. The fingerprint is 16 bytes in
 * base64 with its padding: 22 characters and "==".
 */
const profile: SecureReconnectProfile = {
  version: 2,
  roomCode: "012345",
  localDeviceId: "a",
  remoteDeviceId: "b",
  remoteFingerprintBase64: `${"A".repeat(22)}==`,
  sessionId: "s",
  groupEpoch: 0,
  relayUrl: "wss://relay.example/v2/connect",
  relayAdmission: { session: "s".repeat(43), access: "a".repeat(43), peer: "p".repeat(22) },
  lanUrls: [],
};
const lanUrl = (index: number) => `ws://10.0.0.${index}/sync/v2`;

// Eight local addresses pass and nine don't. Lengths are exact, so a session of 42 characters or a
// peer of 21 fails, and so does a fingerprint without its padding.
test.each<[object, boolean]>([
  [{ listenerRemovalSecret: "k".repeat(43), lanUrls: [1, 2, 3, 4, 5, 6, 7, 8].map(lanUrl) }, true],
  [{ roomCode: "12345" }, false],
  [{ remoteFingerprintBase64: "A".repeat(22) }, false],
  [{ relayAdmission: { ...profile.relayAdmission, session: "s".repeat(42) } }, false],
  [{ relayAdmission: { ...profile.relayAdmission, peer: "p".repeat(21) } }, false],
  [{ relayAdmission: undefined }, false],
  [{ lanUrls: [1, 2, 3, 4, 5, 6, 7, 8, 9].map(lanUrl) }, false],
  [{ lanUrls: ["wss://10.0.0.1/sync/v2"] }, false],
  [{ groupEpoch: -1 }, false],
  [{ groupEpoch: 1.5 }, false],
  [{ listenerRemovalSecret: "short" }, false],
])("a profile with %j is valid: %s", (change, isValid) => {
  const check = () => assertSecureReconnectProfile({ ...profile, ...change });
  if (isValid) check();
  else expect(check).toThrow("Invalid secure reconnect profile.");
});

// The relay address and the local addresses come together or not at all; either one alone is
// refused. The change is spread last, so "2" replaces the number 2 and shows that the type counts.
test.each<[object, boolean]>([
  [{}, true],
  [{ relayUrl: profile.relayUrl, lanUrls: [] }, true],
  [{ relayUrl: profile.relayUrl }, false],
  [{ lanUrls: [] }, false],
  [{ relayUrl: "wss://relay.example/other", lanUrls: [] }, false],
  [{ protocol: "2" }, false],
])('"secure.ready" with %j is accepted: %s', (change, isAccepted) => {
  expect(isSecureReadyControl({ type: "secure.ready", protocol: 2, ...change })).toBe(isAccepted);
});

test("a code is found at any depth of an error", () => {
  // The code sits in the message of an error two aggregates down, so looking at the top level or
  // its direct children would miss it.
  const nested = new AggregateError([new Error("x"), new AggregateError([new Error("pairing_failed")])]);
  expect(errorTreeContainsCode(nested, "pairing_failed")).toBe(true);
  expect(errorTreeContainsCode(nested, "pairing_expired")).toBe(false);
});

test("bytes are taken from whatever a socket gives, but never from a text", async () => {
  const bytes = Uint8Array.of(1, 2, 3);
  for (const data of [bytes, bytes.buffer, new Blob([bytes]), new DataView(bytes.buffer)])
    expect(await toBytes(data)).toEqual(bytes);
  // The view starts at offset 1 of a three-byte buffer. Taking the whole underlying buffer would
  // wrongly bring the 1 back.
  expect(await toBytes(bytes.subarray(1))).toEqual(Uint8Array.of(2, 3));
  await expect(toBytes("text")).rejects.toThrow("Secure transport requires binary WebSocket frames.");
});

describe("a wait", () => {
  // A well-formed frame on the right route: a wait for reconnecting could take it, but a wait for
  // pairing must reject it because of its kind.
  const reconnectFrame = encodeSecureWireEnvelope({
    version: 2,
    kind: "reconnect",
    routeId: route,
    payload: { type: "reconnect.noise.response", sessionId: "s", payloadBase64: "AAAA" },
  });
  const waitForPairing = (socket: FakeSocket) => waitForEnvelope(socket, "pairing", route, 20);

  test.each<[string, (socket: FakeSocket) => void]>([
    ["secure_handshake_rejected", (socket) => socket.emit("close", { code: 4403 })],
    ["secure_transport_closed", (socket) => socket.emit("close", { code: 1000 })],
    ["secure_transport_unavailable", (socket) => socket.emit("error", {})],
    ["invalid_secure_handshake_frame", (socket) => socket.emit("message", { data: reconnectFrame })],
    [
      "Secure transport requires binary WebSocket frames.",
      (socket) => socket.emit("message", { data: "text" }),
    ],
    ["secure_handshake_timeout", () => {}],
  ])("fails with %s and leaves no listener", async (message, happen) => {
    const socket = new FakeSocket();
    const wait = waitForPairing(socket);
    // Nothing is awaited between the start of the wait and this event, so the listeners have to be
    // attached by the time the call returns. The last case emits nothing and ends by the timeout.
    happen(socket);
    await expect(wait).rejects.toThrow(message);
    expect(Object.values(socket.listeners).map(({ size }) => size)).toEqual([0, 0, 0, 0]);
  });

  test("is decided by the first frame, though the right one comes with it", async () => {
    const socket = new FakeSocket();
    const wait = waitForEnvelope(socket, "reconnect", route, 1000);
    // Without its first byte the frame can't be decoded. The good one follows in the same turn,
    // but the first has already settled the wait.
    for (const data of [reconnectFrame.slice(1), reconnectFrame]) socket.emit("message", { data });
    await expect(wait).rejects.toThrow("invalid_secure_handshake_frame");
  });

  test("for an open socket ends after its time, and closes it", async () => {
    const socket = new FakeSocket();
    // State 0 means still connecting, so the wait can't end at once and has to run into its 20 ms.
    socket.readyState = 0;
    await expect(waitForRawOpen(socket, 20)).rejects.toThrow("secure_transport_timeout");
    expect(socket.closedWith).toEqual([4408, "Secure handshake timed out"]);
  });

  test("fails at once on a socket that closed before it began", async () => {
    const socket = new FakeSocket();
    socket.emit("close", {});
    // With 60 seconds allowed, a wait that relied on a future close event would hang here instead
    // of failing at once.
    await expect(waitForEnvelope(socket, "pairing", route, 60_000)).rejects.toThrow(
      "secure_transport_closed",
    );
  });

  /** Records that are not encrypted: what they carry is all that matters here. */
  const openChannel = {
    seal: async (b: Uint8Array) => b,
    open: async (b: Uint8Array) => b,
    close: async () => {},
  };
  const session = () => new SecureJsonSession(openChannel, createMessageId);
  // A separate session does the sealing, as the other end would, and each of its records travels
  // in a wire frame of its own.
  async function sealedFrames(control: object): Promise<Uint8Array[]> {
    const records = await session().sealControl(control);
    return records.map((payload) =>
      encodeSecureWireEnvelope({ version: 2, kind: "sealed", routeId: route, payload }),
    );
  }

  test("for a profile puts it together from its records, even when the socket closes right behind", async () => {
    const socket = new FakeSocket();
    const wait = waitForSecureProfile(socket, route, session(), 1000);
    // The 40,000 extra characters push the message past one record, which the count of two frames
    // confirms.
    const control = { type: "secure.profile", profile: { ...profile, more: "x".repeat(40_000) } };
    const frames = await sealedFrames(control);
    expect(frames).toHaveLength(2);
    for (const data of frames) socket.emit("message", { data });
    // Opening records is asynchronous, so this close arrives before the profile is complete.
    // Frames that came earlier must still be processed, or a peer that sends and hangs up would
    // lose its message.
    socket.emit("close", { code: 1000 });
    expect(await wait).toMatchObject(profile);
  });

  // Another message type and another protocol number end in the same error, even though both are
  // sealed and framed correctly.
  test.each<[string, object]>([
    ["invalid_secure_ready", { type: "secure.profile", profile }],
    ["invalid_secure_ready", { type: "secure.ready", protocol: 3 }],
  ])("for readiness fails with %s at %j", async (message, control) => {
    const socket = new FakeSocket();
    const wait = waitForSecureReady(socket, route, session(), 1000);
    for (const data of await sealedFrames(control)) socket.emit("message", { data });
    await expect(wait).rejects.toThrow(message);
  });
});
