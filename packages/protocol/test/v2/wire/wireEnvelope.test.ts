/*
 * Checks the binary and JSON forms of a wire envelope in both directions. Valid envelopes must
 * survive encoding and decoding. Invalid ones make the encoder throw, while the decoder answers
 * null to bytes the encoder would not produce, so each envelope has a single accepted spelling.
 */
import {
  decodeSecureWireEnvelope,
  encodeSecureWireEnvelope,
  MAX_SECURE_WIRE_FRAME_BYTES,
  type SecureWireEnvelope,
} from "@vantorel/protocol/v2";
import { describe, expect, it } from "vitest";

const routeId = "route_0123456789";

const sealed = (bytes: number, route = routeId): SecureWireEnvelope => ({
  version: 2,
  kind: "sealed",
  routeId: route,
  payload: new Uint8Array(bytes).fill(9),
});

const handshake: SecureWireEnvelope = {
  version: 2,
  kind: "reconnect",
  routeId,
  payload: { type: "reconnect.noise.request", sessionId: "s", payloadBase64: "AAAA" },
};

const encoded = (text: string) => new Uint8Array(Buffer.from(text));

describe("an envelope", () => {
  // The header takes 4 bytes and this route 16, so the largest record is the frame limit less 20.
  it.each([
    ["a record", sealed(1)],
    ["the longest route", sealed(1, "r".repeat(128))],
    ["the largest record", sealed(MAX_SECURE_WIRE_FRAME_BYTES - 4 - routeId.length)],
    ["a reconnect frame", handshake],
    [
      "a pairing frame",
      {
        version: 2,
        kind: "pairing",
        routeId,
        payload: { type: "pairing.noise.response", invitationId: "i", payloadBase64: "AAAA" },
      } satisfies SecureWireEnvelope,
    ],
  ])("carries %s", (_, envelope) => {
    const bytes = encodeSecureWireEnvelope(envelope);
    const decoded = decodeSecureWireEnvelope(Buffer.from(bytes));
    expect(decoded).toEqual(envelope);
    expect(Object.isFrozen(decoded)).toBe(true);
  });

  it("has its fixed header, and keeps its record when the socket uses its buffer again", () => {
    const bytes = encodeSecureWireEnvelope(sealed(1));
    // The last two bytes are the route's length, high byte first: 0 and 16 for the 16 characters
    // of the route.
    expect([...bytes.subarray(0, 4)]).toEqual([2, 3, 0, 16]);
    const decoded = decodeSecureWireEnvelope(bytes);
    // Wiping the input shows that the payload was copied; a mere view of it would now read 0.
    bytes.fill(0);
    expect(decoded?.payload).toEqual(Uint8Array.of(9));
  });

  // The first record is one byte longer than the largest allowed: 4 + 16 + (limit − 19) is the
  // limit plus 1.
  it.each([
    ["Secure wire frame is too large.", sealed(MAX_SECURE_WIRE_FRAME_BYTES - 3 - routeId.length)],
    ["Invalid sealed wire payload.", sealed(0)],
    ["Invalid secure wire route.", sealed(1, "r".repeat(129))],
    ["Unsupported secure wire version.", { ...sealed(1), version: 3 }],
    ["Invalid reconnect frame.", { ...handshake, payload: {} }],
  ])("that breaks a rule can't be written: %s", (message, envelope) => {
    expect(() => encodeSecureWireEnvelope(envelope as SecureWireEnvelope)).toThrow(message);
  });
});

describe("bytes that the encoder would not write", () => {
  // A handshake is written as JSON, so the cases below can edit its text. A string replacement
  // changes only the first match, which leaves the payload's type as it was when the kind is
  // swapped.
  const text = Buffer.from(encodeSecureWireEnvelope(handshake)).toString();
  const bytes = encodeSecureWireEnvelope(sealed(1));

  // The short route declares 15 and also drops one character, so the lengths agree and only the
  // minimum is broken. Byte 46 is a full stop, which a route may not contain. Spaces, key order
  // and further keys are refused even though the JSON would parse.
  it.each([
    ["nothing", new Uint8Array(0)],
    ["no record", bytes.subarray(0, -1)],
    ["a route that is too short", Uint8Array.of(2, 3, 0, 15, ...bytes.subarray(5))],
    ["a route past the end", bytes.with(2, 255)],
    ["a foreign character in the route", bytes.with(4, 46)],
    ["one byte too many", new Uint8Array(MAX_SECURE_WIRE_FRAME_BYTES + 1).fill(9).with(0, 2).with(1, 3)],
    ["a space", encoded(text.replace(":", ": "))],
    ["another order", encoded(text.replace(/("version":2),("kind":"reconnect")/, "$2,$1"))],
    ["another order in the frame", encoded(text.replace(/("type":[^,]*),("sessionId":"s")/, "$2,$1"))],
    ["the version as text", encoded(text.replace("2", '"2"'))],
    ["a further key", encoded(text.replace(/}$/, ',"more":1}'))],
    ["another kind", encoded(text.replace("reconnect", "pairing"))],
    ["the kind of records", encoded(text.replace("reconnect", "sealed"))],
    ["a text", text as unknown as Uint8Array],
  ])("are null: %s", (_, input) => {
    expect(decodeSecureWireEnvelope(input)).toBeNull();
  });
});
