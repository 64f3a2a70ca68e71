/*
 * Checks which values count as JSON and when a session closes itself. The channel underneath
 * passes records through unchanged and has a spy for `close`, so tests can edit a record as text
 * and count how often the channel was closed. The two directions differ: a bad value to send is
 * only refused, while a bad record that arrives ends the session for sending and receiving alike.
 */
import { assertJsonValue, SecureJsonSession } from "@vantorel/protocol/v2";
import { describe, expect, it, vi } from "vitest";
import { encodeUtf8 } from "../../../src/v2/strictText.js";

/**
 * One id serves for all messages, since each fits in one record and is complete before the next is
 * opened. It also makes the expected results exact.
 */
const createMessageId = () => "message_abcdefgh";

/**
 * A test can replace `open`, for example with one that never finishes, to keep records pending.
 */
const openSession = (open = async (record: Uint8Array) => record) => {
  const close = vi.fn(async () => {});
  const channel = { seal: async (bytes: Uint8Array) => bytes, open, close };
  return { close, session: new SecureJsonSession(channel, createMessageId) };
};

describe("JSON values", () => {
  // Used twice in one value below without forming a loop. That must pass, so a check for cycles
  // can't simply refuse an object it has seen before.
  const shared = { x: 1 };
  const cycle: Record<string, unknown> = {};
  cycle.self = [cycle];

  it.each([
    [null],
    [{ list: [1, "a", true, null], nested: { shared, again: shared } }],
    [Object.assign(Object.create(null), { x: 1 })],
  ])("%j is one", (value) => {
    expect(() => assertJsonValue(value)).not.toThrow();
  });

  // What these have in common is that JSON would drop, alter or fail on them: `undefined`
  // vanishes, NaN and the holes of `new Array(2)` turn into null, and a Date becomes a string.
  it.each([
    [undefined],
    [{ absent: undefined }],
    [Number.NaN],
    [1n],
    [() => 1],
    [new Date(0)],
    [new Uint8Array(1)],
    [new Array(2)],
    [cycle],
  ])("%s is none", async (value) => {
    const { session, close } = openSession();
    await expect(session.sealApplication(value)).rejects.toThrow(new TypeError("Invalid secure JSON value."));
    // The refusal comes before anything is sealed, so the sender's mistake costs neither the
    // session nor its channel.
    expect(await session.sealApplication("still open")).toHaveLength(1);
    expect(close).not.toHaveBeenCalled();
  });
});

describe("a session", () => {
  it("gives back each message with its kind, and what was sent", async () => {
    const { session } = openSession();
    const value = { type: "secure.ready" };
    const bytes = encodeUtf8('{"type":"secure.ready"}');
    // Same value, different bytes. It shows that text is sent as given and handed back as such,
    // not written anew from the parsed value.
    const spaced = encodeUtf8('{ "type": "secure.ready" }');
    for (const [records, message] of [
      [await session.sealControl(value), { kind: "control", value, bytes }],
      [await session.sealApplication(value), { kind: "application", value, bytes }],
      [await session.sealApplicationText(spaced), { kind: "application", value, bytes: spaced }],
      [await session.sealAttachment(bytes), { kind: "attachment", bytes }],
    ] as const)
      expect(await session.open(records[0]!)).toEqual({
        status: "complete",
        message: { ...message, messageId: createMessageId() },
      });
  });

  it("closes itself and its channel once, on the first fault in what arrives", async () => {
    const { session, close } = openSession();
    // An empty record is treated as a wrong call, not as a fault of the peer: it is refused with
    // an error of its own and leaves the session open.
    await expect(session.open(new Uint8Array(0))).rejects.toThrow("Invalid secure session record.");
    expect(close).not.toHaveBeenCalled();
    await expect(session.open(Uint8Array.of(1))).rejects.toThrow("invalid_secure_record");
    await expect(session.open(Uint8Array.of(1))).rejects.toThrow("secure_session_closed");
    await expect(session.sealApplication(1)).rejects.toThrow("secure_session_closed");
    // Byte 49 is the text "1", valid JSON, so only the closed state can be the reason for this
    // refusal.
    await expect(session.sealApplicationText(Uint8Array.of(49))).rejects.toThrow("secure_session_closed");
    await expect(session.sealAttachment(Uint8Array.of(1))).rejects.toThrow("secure_session_closed");
    await session.close();
    expect(close).toHaveBeenCalledTimes(1);
  });

  it("closes on a message that isn't JSON", async () => {
    const { session, close } = openSession();
    // Byte 255 occurs nowhere in UTF-8. It is fine in an attachment, but once the frame is
    // relabelled as "application" its payload has to be read as text and fails.
    const [attachment] = await session.sealAttachment(Uint8Array.of(255));
    const record = Buffer.from(Buffer.from(attachment!).toString().replace("attachment", "application"));
    await expect(session.open(record)).rejects.toThrow("invalid_secure_application_json");
    expect(close).toHaveBeenCalledTimes(1);
  });

  // Each row reaches one limit while staying below the other: 512 records of one byte are tiny,
  // and 384 records of 65,536 bytes make exactly 24 MiB.
  it.each([
    ["512 records", 512, 1],
    ["24 MiB", 384, 65_536],
  ])("closes when more than %s are opening at once", async (_, count, bytes) => {
    const { session, close } = openSession(() => new Promise(() => {}));
    const record = new Uint8Array(bytes);
    // None of these ever settle, so they aren't awaited. Reaching the limit exactly is allowed;
    // the one record after the loop goes beyond it.
    for (let index = 0; index < count; index++) void session.open(record);
    expect(close).not.toHaveBeenCalled();
    await expect(session.open(record)).rejects.toThrow("secure_session_backpressure_limit");
    expect(close).toHaveBeenCalledTimes(1);
  });
});
