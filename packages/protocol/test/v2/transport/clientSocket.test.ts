/*
 * Follows one client socket from dialling to its end, with a phone calling a `TestHost` whose
 * relay address leads nowhere, so that only the LAN can connect them. The caller notes opens,
 * messages, errors and closes as strings in order, and the tests compare that list. Most failures
 * are expected as one error followed by one close with code 4403.
 */
import { type SecureReconnectProfile, secureRelayPeerFromFingerprint } from "@vantorel/protocol/v2";
import { startTestDevice, type TestDevice } from "@vantorel/testing/nativeCrypto";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Caller } from "../support/caller.js";
import { FakeSocket } from "../support/fakeSocket.js";
import { PHONE_ID, TestHost } from "../support/host.js";

/** Nobody listens there. */
const NOWHERE = "ws://127.0.0.1:1/v2/connect";
let desktop: TestDevice;
let phone: TestDevice;
let host: TestHost;

beforeEach(async () => {
  [desktop, phone] = await Promise.all([startTestDevice(), startTestDevice()]);
  host = await TestHost.start(desktop, NOWHERE);
});
// The real timers come back first, so that neither the clean-up nor the next test runs on a faked
// clock.
afterEach(() => {
  vi.useRealTimers();
  host.close();
  desktop.close();
  phone.close();
});

/**
 * Builds the target when called, because `host` and `phone` are new for each test.
 */
const call = (options: ConstructorParameters<typeof Caller>[2] = {}) =>
  new Caller(
    phone,
    { mode: "pairing", invitation: host.invitation, localDeviceId: PHONE_ID, relayUrl: NOWHERE },
    options,
  );

test("a socket that is closed while it connects ends at once, and says nothing more", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const raw = new FakeSocket();
  // 0 is the state of a WebSocket that is still connecting.
  raw.readyState = 0;
  const caller = call({ createRawSocket: () => raw });
  // The raw socket must already have its open listener; closing earlier would not interrupt a
  // connection attempt.
  await expect.poll(() => raw.listeners.open.size).toBe(1);
  caller.socket.close(4000, "Changed my mind");
  // The owner sees its own code and reason at once, in state 3 (closed), while the raw socket
  // below is closed with different ones.
  expect([caller.events, caller.socket.readyState]).toEqual([["close 4000 Changed my mind"], 3]);
  expect(raw.closedWith).toEqual([1000, "Secure route superseded"]);
  // The raw socket's late close and the timers of the next 500 ms must not add a second event.
  raw.emit("close", { code: 1000 });
  await vi.advanceTimersByTimeAsync(500);
  expect(caller.events).toHaveLength(1);
});

test("only JSON is sent, and only while the socket is open", async () => {
  const caller = call();
  expect(() => caller.socket.send("{}")).toThrow("secure_socket_not_open");
  await caller.happened(1);
  // A text that isn't JSON throws at the sender and leaves the socket open, as the next send
  // shows.
  expect(() => caller.socket.send("{")).toThrow("Secure application messages must be valid JSON.");
  caller.socket.send("1");
  await caller.socket.flush();
  // The host sends messages back. Index 0 holds the open event, so the echo is at index 1.
  expect((await caller.happened(2))[1]).toBe("1");
  caller.socket.close();
  expect(() => caller.socket.send("{}")).toThrow("secure_socket_not_open");
});

test("a message comes with its value and its text, also one whose writer vouches for it", async () => {
  const caller = call();
  await caller.happened(1);
  const received: unknown[] = [];
  caller.socket.addEventListener("message", ({ data, value }) => received.push([data, value]));
  // `JSON.stringify` leaves out a field that is undefined, so `color` is missing from the expected
  // text.
  const note = { text: "📌", pins: [], color: undefined };
  caller.socket.send(JSON.stringify(note), note);
  await caller.happened(2);
  expect(received).toEqual([['{"text":"📌","pins":[]}', { text: "📌", pins: [] }]]);
});

test("a number too large for any JSON value ends the socket instead of arriving as infinity", async () => {
  const caller = call();
  await caller.happened(1);
  // `1e999` follows the JSON grammar, but `JSON.parse` makes `Infinity` of it, so a check of the
  // syntax alone would let it pass.
  caller.socket.send("[1e999]");
  expect((await caller.happened(3)).slice(1)).toEqual([
    "error Invalid secure JSON value.",
    "close 4403 Secure transport failed",
  ]);
});

test("the last message before a close arrives before it, and the close keeps its code", async () => {
  const caller = call();
  await caller.happened(1);
  // The `close` field makes the host close with that code after its echo. The long text gives the
  // close something it could overtake.
  const last = `{"text":"${"x".repeat(100_000)}","close":4002}`;
  caller.socket.send(last);
  expect(await caller.happened(3)).toEqual(["open lan", last, "close 4002 As asked"]);
});

test("a message handler that throws ends the socket once", async () => {
  const caller = call();
  await caller.happened(1);
  caller.socket.onmessage = () => {
    throw new Error("handler");
  };
  caller.socket.send("1");
  // The second message must not cause a second error: after the open event, the list holds one
  // error and one close.
  caller.socket.send("2");
  expect((await caller.happened(3)).slice(1)).toEqual([
    "error handler",
    "close 4403 Secure transport failed",
  ]);
});

test("a profile that can't be saved ends the socket before it opens", async () => {
  const saveProfile = () => Promise.reject(new Error("disk full"));
  // The error is the first event, so no open was reported before the save failed.
  expect(await call({ saveProfile }).happened(2)).toEqual([
    "error disk full",
    "close 4403 Secure transport failed",
  ]);
});

test("a time limit out of range fails every route", async () => {
  // 500 ms is refused here, while the last test connects with 1000 ms.
  const [error] = await call({ handshakeTimeoutMs: 500 }).happened(2);
  expect(error).toMatch(/^error secure_transport_all_routes_failed: Invalid secure handshake timeout\./);
});

test("without a key nothing is dialled", async () => {
  // Only `status` is replaced; the empty `dialled` below shows that it is asked before any route
  // is tried.
  const native = { ...phone.native, status: async () => ({ available: false, reason: "none" }) as const };
  const caller = call({ native });
  expect(await caller.happened(2)).toEqual([
    "error native_crypto_unavailable",
    "close 4403 Secure transport failed",
  ]);
  expect(caller.dialled).toEqual([]);
});

test("an accepted socket is for members of a group only, and ends with its owner", async () => {
  const acceptedPeerSocket = new FakeSocket();
  // The pairing mode is refused by the constructor itself, so this is a thrown error and not an
  // event.
  expect(() => call({ acceptedPeerSocket })).toThrow("Invalid accepted peer transport.");
  const session = "s".repeat(43);
  const profile: SecureReconnectProfile = {
    version: 2,
    roomCode: "123456",
    localDeviceId: "z",
    remoteDeviceId: "a",
    remoteFingerprintBase64: desktop.fingerprintBase64,
    sessionId: session,
    groupEpoch: 0,
    relayUrl: NOWHERE,
    relayAdmission: {
      session,
      access: session,
      peer: secureRelayPeerFromFingerprint(phone.fingerprintBase64),
    },
    lanUrls: [],
  };
  // The fake socket never answers, so the handshake runs into its limit of 1000 ms. The caller
  // must then close the socket it was handed, although it didn't open it.
  const caller = new Caller(
    phone,
    { mode: "peer", profile },
    { acceptedPeerSocket, handshakeTimeoutMs: 1000 },
  );
  expect(await caller.happened(2)).toEqual([
    "error secure_handshake_timeout",
    "close 4403 Secure transport failed",
  ]);
  expect(acceptedPeerSocket.closedWith).toEqual([4403, "Reconnect failed"]);
});
