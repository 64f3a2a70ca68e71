/*
 * Replays published Noise vectors through both ends of a handshake and compares messages,
 * transcript hash and channel records byte for byte, once with each cipher implementation. Two
 * further tests feed a handshake bad input and expect it to throw.
 */
import { describe, expect, it } from "vitest";
import { nobleAead, nodeAead } from "../src/noise/aead.js";
import { HandshakeState } from "../src/noise/handshakeState.js";
import { keyPairOf } from "../src/noise/keyPair.js";
// From the folder tests/vectors of github.com/mcginty/snow, commit 8ac60f51 (MIT or Apache-2.0).
import { vectors } from "./vectors/noise.json";

/** Vectors leave out what is empty. */
const fromHex = (hex = "") => new Uint8Array(Buffer.from(hex, "hex"));
const toHex = (bytes: Uint8Array) => Buffer.from(bytes).toString("hex");

type Vector = (typeof vectors)[number] & { handshake_hash?: string; init_psks?: string[] };

/**
 * Builds one end from the vector's fixed keys. The ephemeral key is given as well, since a random
 * one would change every message. The cast only satisfies the type; the vector's own protocol name
 * is what runs.
 */
const side = (vector: Vector, initiator: boolean, aead = nodeAead) =>
  new HandshakeState({
    pattern: vector.protocol_name as "Noise_XX_25519_ChaChaPoly_SHA256",
    initiator,
    prologue: fromHex(initiator ? vector.init_prologue : vector.resp_prologue),
    s: keyPairOf(fromHex(initiator ? vector.init_static : vector.resp_static)),
    e: keyPairOf(fromHex(initiator ? vector.init_ephemeral : vector.resp_ephemeral)),
    psk: vector.init_psks?.[0] ? fromHex(vector.init_psks[0]) : undefined,
    aead,
  });

describe.each([
  ["the runtime's cipher", nodeAead],
  ["its stand-in", nobleAead],
])("the published vectors with %s", (_, aead) => {
  it.each(vectors as Vector[])("$source $protocol_name, byte for byte", (vector) => {
    const initiator = side(vector, true, aead);
    const responder = side(vector, false, aead);
    vector.messages.slice(0, 3).forEach(({ payload, ciphertext }, index) => {
      // The initiator writes messages 0 and 2, the responder message 1.
      const [writer, reader] = index % 2 === 0 ? [initiator, responder] : [responder, initiator];
      const message = writer.writeMessage(fromHex(payload));
      expect(toHex(message)).toBe(ciphertext);
      expect(toHex(reader.readMessage(message))).toBe(payload);
    });
    if (vector.handshake_hash) expect(toHex(initiator.handshakeHash)).toBe(vector.handshake_hash);
    expect(responder.handshakeHash).toEqual(initiator.handshakeHash);

    // The responder stands first because the initiator wrote the last handshake message: the
    // vector's message 3 has index 0 after the slice and is the responder's to send.
    const ends = [responder.split(), initiator.split()];
    const ad = new Uint8Array(0);
    vector.messages.slice(3).forEach(({ payload, ciphertext }, index) => {
      const record = ends[index % 2]!.send.encryptWithAd(ad, fromHex(payload));
      expect(toHex(record)).toBe(ciphertext);
      expect(toHex(ends[(index + 1) % 2]!.receive.decryptWithAd(ad, record))).toBe(payload);
    });
  });
});

describe("a handshake", () => {
  const vector = vectors[0] as Vector;

  it("refuses a key that would make the result known to everybody", () => {
    const responder = side(vector, false);
    // Reading succeeds, as the first message brings an ephemeral key but needs no key agreement
    // yet. That comes with the answer, so writing it is what must throw.
    responder.readMessage(new Uint8Array(32));
    expect(() => responder.writeMessage()).toThrow();
  });

  it("refuses a message that was cut", () => {
    const initiator = side(vector, true);
    const responder = side(vector, false);
    responder.readMessage(initiator.writeMessage());
    // In an XX pattern the second message opens with a 32-byte ephemeral key and a 48-byte
    // encrypted static key, 80 bytes together; 79 cut the latter short.
    expect(() => initiator.readMessage(responder.writeMessage().subarray(0, 79))).toThrow();
  });
});
