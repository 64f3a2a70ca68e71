/*
 * Pins the wire form of handshake frames and transcripts. Frames go through encode and decode, and
 * variants of the same JSON must come back as null, so that one value has exactly one accepted
 * text. Transcripts are compared as whole strings, which fixes their key order and their constant
 * fields as well.
 */
import {
  createSecurePairingTranscript,
  createSecureReconnectTranscript,
  decodeSecurePairingFrame,
  decodeSecureReconnectFrame,
  encodeSecurePairingFrame,
  encodeSecurePairingTranscript,
  encodeSecureReconnectFrame,
  encodeSecureReconnectTranscript,
  isSecurePairingFrame,
  type SecurePairingFrame,
  type SecureReconnectFrame,
} from "@vantorel/protocol/v2";
import { describe, expect, it } from "vitest";

/**
 * 22 characters and two equals signs decode to 16 bytes.
 */
const fingerprint = `${"A".repeat(22)}==`;

/**
 * The table of bad frames below picks from this list by index, so the order matters. The keys are
 * written in wire order too, since the encoded text is compared with JSON.stringify of the same
 * object. The last frame holds two fields of 8192 characters, a length that must still pass.
 */
const pairingFrames: SecurePairingFrame[] = [
  { type: "pairing.manual.approval.request", invitationId: "i", clientDeviceId: "c" },
  {
    type: "pairing.manual.approval.offer",
    invitationId: "i",
    serverDeviceId: "s",
    serverFingerprint: fingerprint,
    expiresAt: 1,
  },
  { type: "pairing.opaque.request", invitationId: "i", clientDeviceId: "c", payloadBase64: "AAAA" },
  { type: "pairing.opaque.response", invitationId: "i", payloadBase64: "AAAA" },
  {
    type: "pairing.opaque.finalization",
    invitationId: "i",
    finalizationBase64: "A".repeat(8192),
    noiseMessage1Base64: "A".repeat(8192),
  },
];

const reconnectFrame: SecureReconnectFrame = {
  type: "reconnect.noise.request",
  sessionId: "s",
  payloadBase64: "AAA=",
};

/** Texts that stand for the same value and yet aren't its one wire form. */
const otherTexts = (text: string) => ({
  "a space": text.replace(":", ": "),
  "another key order": JSON.stringify(Object.fromEntries(Object.entries(JSON.parse(text)).reverse())),
  "an escape": text.replace('"i"', '"\\u0069"').replace('"s"', '"\\u0073"'),
  "a repeated key": text.replace("{", '{"type":"x",'),
  "a further key": text.replace("}", ',"more":1}'),
  "a byte-order mark": `\ufeff${text}`,
});

describe("handshake frames", () => {
  // The decoder takes a string or bytes, and both must lead to an equal frame. The name of the
  // variant is passed to expect, so that a failure tells which one got through.
  it.each(pairingFrames)("$type passes as text and as bytes, in its one form alone", (frame) => {
    const text = encodeSecurePairingFrame(frame);
    expect(text).toBe(JSON.stringify(frame));
    expect(decodeSecurePairingFrame(text)).toEqual(frame);
    expect(decodeSecurePairingFrame(Buffer.from(text))).toEqual(frame);
    for (const [name, other] of Object.entries(otherTexts(text)))
      expect(decodeSecurePairingFrame(other), name).toBeNull();
  });

  it("of a reconnect pass in their one form alone", () => {
    const text = encodeSecureReconnectFrame(reconnectFrame);
    expect(decodeSecureReconnectFrame(text)).toEqual(reconnectFrame);
    for (const [name, other] of Object.entries(otherTexts(text)))
      expect(decodeSecureReconnectFrame(other), name).toBeNull();
    // A valid frame of the other handshake is no reconnect frame.
    expect(decodeSecureReconnectFrame(encodeSecurePairingFrame(pairingFrames[0]!))).toBeNull();
    // 12,288 is a multiple of four, so the payload is well-formed base64 and the refusal is about
    // size alone. Encoding throws here, whereas decoding answers bad input with null.
    expect(() =>
      encodeSecureReconnectFrame({ ...reconnectFrame, payloadBase64: "A".repeat(12_288) }),
    ).toThrow("Reconnect frame is too large.");
  });

  // Each row breaks one field of an otherwise valid frame. "AAA" lacks its padding, and 8196 is
  // the next base64 length after the 8192 that passes above. "constructor" is a name that plain
  // objects inherit, so looking up the type must not find it by accident.
  it.each([
    [0, { invitationId: "" }],
    [0, { invitationId: "a.b" }],
    [0, { clientDeviceId: "a".repeat(129) }],
    [1, { expiresAt: 0 }],
    [1, { expiresAt: "1" }],
    [1, { serverFingerprint: "AAAA" }],
    [2, { payloadBase64: "AAA" }],
    [2, { payloadBase64: "A".repeat(8196) }],
    [2, { type: "constructor" }],
  ])("frame %i with %j is none", (index, change) => {
    const frame = { ...pairingFrames[index], ...change };
    expect(isSecurePairingFrame(frame)).toBe(false);
    expect(() => encodeSecurePairingFrame(frame as SecurePairingFrame)).toThrow(
      "Invalid secure pairing frame.",
    );
  });
});

describe("transcripts", () => {
  it("are the same text for the same ends", () => {
    // Without a fourth argument the commitment is written as null and not left out.
    expect(encodeSecurePairingTranscript(createSecurePairingTranscript("i", "c", "s"))).toBe(
      '{"protocol":"vantorel.sync","version":2,"invitation_id":"i","client_device_id":"c",' +
        '"server_device_id":"s","noise_pattern":"Noise_XXpsk3_25519_ChaChaPoly_SHA256",' +
        '"capabilities":["attachment.aead","pairing.opaque","transport.noise"],"qr_commitment":null}',
    );
    const ends = { sessionId: "s", initiatorDeviceId: "a", responderDeviceId: "b", groupEpoch: 0 };
    expect(encodeSecureReconnectTranscript(createSecureReconnectTranscript(ends))).toBe(
      '{"protocol":"vantorel.sync","version":2,"session_id":"s","initiator_device_id":"a",' +
        '"responder_device_id":"b","noise_pattern":"Noise_XX_25519_ChaChaPoly_SHA256",' +
        '"capabilities":["attachment.aead","pairing.opaque","transport.noise"],"group_epoch":0}',
    );
    // A negative number, a fraction, and the first integer beyond the safe range; 0 is accepted
    // above.
    for (const groupEpoch of [-1, 1.5, 2 ** 53])
      expect(() => createSecureReconnectTranscript({ ...ends, groupEpoch })).toThrow("Invalid group epoch.");
  });
});
