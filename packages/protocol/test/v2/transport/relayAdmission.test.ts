/*
 * Checks how the relay's room, access and peer tokens are derived from an invitation or a typed
 * code, and how they are laid out as socket protocols. The derivations are compared with one
 * another, not with stored results; only the digest is held against a published example. Malformed
 * input has to throw with a fixed message at every entry point tested.
 */
import { expect, test } from "vitest";
import { encodeNativeBase64 } from "../../../src/v2/base64.js";
import {
  createRelaySecret,
  deriveManualPairingRelayMaterial,
  derivePairingRelayAdmission,
  digestToken,
  relayAdmissionProtocols,
  secureRelayPeerFromFingerprint,
} from "../../../src/v2/transport/relayAdmission.js";

const fingerprint = (byte: number, length = 16) => encodeNativeBase64(new Uint8Array(length).fill(byte));
const invitation = { invitationId: "i".repeat(16), qrSecret: "q".repeat(43), rendezvous: "r".repeat(43) };

test("both ends of an invitation find the same room, each under its own name", () => {
  // The two ends differ only in their fingerprint, so session and access must not depend on it, or
  // the devices would wait in different rooms.
  const [one, two] = [251, 2].map((byte) =>
    derivePairingRelayAdmission({ ...invitation, peerFingerprintBase64: fingerprint(byte) }),
  ) as [ReturnType<typeof derivePairingRelayAdmission>, ReturnType<typeof derivePairingRelayAdmission>];
  expect(two).toEqual({ ...one, peer: two.peer });
  expect(one.peer).toBe(secureRelayPeerFromFingerprint(fingerprint(251)));
  // Byte 251 is 11111011, and three of them split into the six-bit values 62, 63, 47 and 59, in
  // URL-safe base64 "-_v7". Sixteen bytes give 22 characters without padding, here 8 + 14.
  expect(one.peer).toMatch(/^-_v7-_v7[\w-]{14}$/);
  expect(relayAdmissionProtocols(one)).toEqual([
    "vantorel.v2",
    `session.${one.session}`,
    `access.${one.access}`,
    `peer.${one.peer}`,
  ]);
});

test("every six-digit code names a place of its own, and none of its tokens gives another away", () => {
  const materials = ["012345", "012346"].map((code) =>
    deriveManualPairingRelayMaterial(code, fingerprint(1)),
  );
  const tokens = materials.flatMap(({ invitationId, admission }) => [
    invitationId,
    admission.session,
    admission.access,
  ]);
  // Two codes times three tokens make six, and any coincidence would shrink the set.
  expect(new Set(tokens).size).toBe(6);
});

// The leading bytes ba 78 16 become "ungW", and 32 bytes make 43 unpadded characters.
test("a digest is that of the standard, as a token", () => {
  // FIPS 180-4, the example "abc": ba7816bf…
  expect(digestToken("abc")).toBe("ungWv48Bz-pBQUDeXa4iI7ADYaOWF3qctBD_YfIAFa0");
});

// "12345 " has six characters, so counting them isn't enough; the other cases miss a required
// length by one.
test.each<[string, () => unknown]>([
  ["Invalid manual pairing code.", () => deriveManualPairingRelayMaterial("12345", fingerprint(1))],
  ["Invalid manual pairing code.", () => deriveManualPairingRelayMaterial("12345 ", fingerprint(1))],
  [
    "Invalid secure relay peer fingerprint.",
    () => deriveManualPairingRelayMaterial("123456", fingerprint(1, 17)),
  ],
  [
    "Invalid secure pairing relay material.",
    () =>
      derivePairingRelayAdmission({
        ...invitation,
        qrSecret: "q".repeat(42),
        peerFingerprintBase64: fingerprint(1),
      }),
  ],
  ["Invalid device fingerprint.", () => secureRelayPeerFromFingerprint(fingerprint(1, 17))],
  ["Secure random source failed.", () => createRelaySecret(() => new Uint8Array(31))],
  [
    "Invalid secure relay admission.",
    () => relayAdmissionProtocols({ session: "s".repeat(43), access: "a".repeat(43), peer: "p".repeat(21) }),
  ],
])("malformed material is refused with %s", (message, derive) => {
  expect(derive).toThrow(new TypeError(message));
});
