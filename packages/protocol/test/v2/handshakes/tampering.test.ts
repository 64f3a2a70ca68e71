/*
 * Changes messages on their way and checks that the receiving side refuses them. Handshakes run
 * over a linked pair whose messages pass through a function that can alter one of them. Records
 * are sealed into a list, changed as a whole, and read until the first refusal; what was read must
 * be exactly the part before the change. All record runs share one channel pair, so each run has
 * to leave sender and receiver in step.
 */
import {
  decodeSecureWireEnvelope,
  encodeSecureWireEnvelope,
  type NativeSecureChannel,
  SecureJsonSession,
} from "@vantorel/protocol/v2";
import { startTestDevice, type TestDevice } from "@vantorel/testing/nativeCrypto";
import fc from "fast-check";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { answerAgain, callAgain, createMessageId, invite, join, ROUTE } from "../support/device.js";
import { createLinkPair } from "../support/link.js";

let desktop: TestDevice;
let phone: TestDevice;

beforeAll(async () => {
  [desktop, phone] = await Promise.all([startTestDevice(), startTestDevice()]);
});
afterAll(() => {
  desktop.close();
  phone.close();
});

const SECRET = "A".repeat(43);

/** Runs one handshake whose n-th message is changed on its way. */
function run(kind: "pairing" | "reconnect", changed: number, change: (message: Uint8Array) => Uint8Array) {
  // Counting starts at zero and the comparison uses the number before it grows, so 0 changes the
  // first message and -1 changes none.
  let sent = 0;
  const [a, b] = createLinkPair((message) => (sent++ === changed ? change(message) : message));
  return kind === "pairing"
    ? Promise.all([join(phone, a, SECRET), invite(desktop, b, SECRET)])
    : Promise.all([
        callAgain(phone, a, desktop.fingerprintBase64),
        answerAgain(desktop, b, phone.fingerprintBase64),
      ]);
}

/**
 * Works on a copy, as the original is still needed. The position wraps around: 10 in a message of
 * 4 bytes is index 2, and bit 3 flips the value 8 there. Flipping a bit always gives another byte,
 * so the message never stays the same.
 */
function flip(message: Uint8Array, position: number, bit: number): Uint8Array {
  const changed = message.slice();
  changed[position % changed.length]! ^= 1 << bit;
  return changed;
}

describe("handshakes", () => {
  it.each([
    ["pairing", 5],
    ["reconnect", 3],
  ] as const)("of the %s kind are refused after any change to any frame", async (kind, frames) => {
    // An untouched run must succeed first; otherwise the refusals below would prove nothing. The
    // numbers 5 and 3 are the messages to choose from, as indexes 0 to 4 and 0 to 2.
    await expect(run(kind, -1, (message) => message)).resolves.toHaveLength(2);
    await fc.assert(
      fc.asyncProperty(fc.nat(frames - 1), fc.nat(), fc.nat(7), async (frame, position, bit) => {
        await expect(run(kind, frame, (message) => flip(message, position, bit))).rejects.toThrow();
      }),
      { numRuns: 500 },
    );
  });

  it("are refused for another secret, another epoch and another device", async () => {
    const [a, b] = createLinkPair();
    await expect(Promise.all([join(phone, a, SECRET), invite(desktop, b, "B".repeat(43))])).rejects.toThrow(
      "opaque_failed",
    );
    const [c, d] = createLinkPair();
    const peers = [desktop.fingerprintBase64, phone.fingerprintBase64] as const;
    // The caller names epoch 1 and the other end names none, so the two don't agree on the
    // handshake.
    await expect(
      Promise.all([callAgain(phone, c, peers[0], 1), answerAgain(desktop, d, peers[1])]),
    ).rejects.toThrow("handshake_failed");
    const [e, f] = createLinkPair();
    // The phone expects its own fingerprint here, but the desktop answers.
    await expect(
      Promise.all([callAgain(phone, e, peers[1]), answerAgain(desktop, f, peers[1])]),
    ).rejects.toThrow("unexpected_peer");
  });
});

/** What an attacker may do to the messages of a socket; each gives a stream that differs from the one sent. */
const changes = {
  flipped: (stream: Uint8Array[], at: number, position: number, bit: number) =>
    stream.with(at, flip(stream[at]!, position, bit)),
  // The remainder is smaller than the length, so at least one byte goes, and the message may even
  // become empty.
  cut: (stream: Uint8Array[], at: number, position: number) =>
    stream.with(at, stream[at]!.subarray(0, position % stream[at]!.length)),
  lengthened: (stream: Uint8Array[], at: number) => stream.with(at, new Uint8Array([...stream[at]!, 0])),
  // The copy follows the original, so the first one is still read and only the second is refused.
  repeated: (stream: Uint8Array[], at: number) => stream.toSpliced(at, 0, stream[at]!),
  "left out": (stream: Uint8Array[], at: number) => stream.toSpliced(at, 1),
  reordered: (stream: Uint8Array[], at: number) =>
    stream.toSpliced(at, 2, ...stream.slice(at, at + 2).reverse()),
};

describe("records", () => {
  const MESSAGES = 4;
  let sender: NativeSecureChannel;
  let receiver: NativeSecureChannel;

  // This handshake is unchanged and gives one channel for each end, the caller's first.
  beforeAll(async () => {
    [sender, receiver] = await run("reconnect", -1, (message) => message);
  });

  it.each(Object.entries(changes))(
    "that were %s are refused, and nothing after them is read",
    async (_, change) => {
      // The index goes from 0 to 2 and never reaches the last message: swapping needs a next one,
      // and a missing last record would look like a stream that just ended.
      await fc.assert(
        fc.asyncProperty(fc.nat(MESSAGES - 2), fc.nat(), fc.nat(7), async (at, position, bit) => {
          const writer = new SecureJsonSession(sender, createMessageId);
          const stream: Uint8Array[] = [];
          // Positions in the stream are used as message numbers below, so each of these small
          // messages has to fit into one payload.
          for (let message = 0; message < MESSAGES; message++)
            for (const payload of await writer.sealApplication({ message }))
              stream.push(encodeSecureWireEnvelope({ version: 2, kind: "sealed", routeId: ROUTE, payload }));

          // The channel outlives the session, so that one handshake serves every run.
          const channel = {
            open: (record: Uint8Array) => receiver.open(record),
            seal: async () => new Uint8Array(),
          };
          // Closing does nothing here, because a session that refuses a record must not end the
          // shared channel.
          const session = new SecureJsonSession({ ...channel, close: async () => {} }, createMessageId);
          const read: unknown[] = [];
          for (const bytes of change(stream, at, position, bit)) {
            const envelope = decodeSecureWireEnvelope(bytes);
            if (envelope?.kind !== "sealed" || envelope.routeId !== ROUTE) break;
            // A refusal becomes null and ends the loop, just like an envelope that can't be
            // decoded.
            const result = await session.open(envelope.payload).catch(() => null);
            if (result?.status !== "complete") break;
            read.push("value" in result.message && result.message.value);
          }
          // With at = 1, a repeated record lets messages 0 and 1 through, while the other changes
          // let only message 0 through.
          const intact = change === changes.repeated ? at + 1 : at;
          expect(read).toEqual(Array.from({ length: intact }, (_, message) => ({ message })));

          // A refused record changes nothing: what was really sent still opens.
          for (const bytes of stream.slice(intact)) {
            const envelope = decodeSecureWireEnvelope(bytes);
            // Opening the rest also brings the receiver level with the sender, so that the next
            // run can start. If one of these failed, the run would fail.
            await receiver.open(envelope?.payload as Uint8Array);
          }
        }),
        { numRuns: 500 },
      );
    },
  );
});
