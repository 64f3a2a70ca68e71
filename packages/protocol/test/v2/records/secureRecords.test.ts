/*
 * Checks how a message is cut into record frames, how strictly one frame is encoded and decoded,
 * and how a reader puts frames together again within its limits. Since the channel changes
 * nothing, an encoded frame is already a record: tests can build one by hand and give it straight
 * to a reader. The writer and the id counter are shared by the whole file, so separate messages
 * don't collide. Time is passed in where expiry matters, so no test has to wait.
 */
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import {
  type CompleteSecureMessage,
  decodeSecureRecordFrame,
  encodeSecureRecordFrame,
  MAX_SECURE_APPLICATION_MESSAGE_BYTES,
  type SecureRecordFrame,
  SecureRecordReader,
  SecureRecordWriter,
} from "@vantorel/protocol/v2";
import { describe, expect, it } from "vitest";

/** Leaves records as they are: the rules of this layer are those of the frames inside. */
const channel = { seal: async (bytes: Uint8Array) => bytes, open: async (bytes: Uint8Array) => bytes };
/**
 * The payload size of each chunk but the last, which carries the rest. The record counts below
 * follow from it: CHUNK + 1 bytes make two records, the second with one byte.
 */
const CHUNK = 32_768;

let made = 0;
/**
 * Padding keeps the ids equally long, from "message_0000000000" on, so the size of a frame doesn't
 * depend on how many came before.
 */
const createMessageId = () => `message_${String(made++).padStart(10, "0")}`;
const writer = new SecureRecordWriter(channel, createMessageId);

/**
 * The period of 251 doesn't divide the chunk size, so chunks differ at their borders: the second
 * starts with 32768 % 251 = 138, not 0. Chunks joined in the wrong order would therefore show up.
 */
const bytesOf = (length: number) => Uint8Array.from({ length }, (_, index) => index % 251);

/**
 * By default the valid last chunk of a two-chunk message: CHUNK + 1 bytes in total leave one byte
 * for index 1. The cast lets tests put in values that the type forbids.
 */
const frameOf = (change: Partial<Record<keyof SecureRecordFrame, unknown>> = {}) =>
  ({
    kind: "application",
    messageId: "message_abcdefgh",
    chunkIndex: 1,
    chunkCount: 2,
    totalBytes: CHUNK + 1,
    payload: Uint8Array.of(0),
    ...change,
  }) as SecureRecordFrame;

/** As the frame travels. */
const textOf = ({ payload, ...frame }: SecureRecordFrame) =>
  JSON.stringify({ version: 2, ...frame, payloadBase64: Buffer.from(payload).toString("base64") });

/** The first chunk of a message that never ends. */
const firstChunk = (messageId: string, totalBytes: number, kind = "attachment") =>
  encodeSecureRecordFrame(
    frameOf({
      kind,
      messageId,
      chunkIndex: 0,
      totalBytes,
      chunkCount: Math.ceil(totalBytes / CHUNK),
      payload: new Uint8Array(CHUNK),
    }),
  );

describe("a message", () => {
  // An empty message still takes one record, and an exact multiple of the chunk size gets no empty
  // record at its end.
  it.each([
    [0, 1],
    [1, 1],
    [CHUNK, 1],
    [CHUNK + 1, 2],
    [5 * CHUNK, 5],
  ])("of %i bytes comes in %i records, which may arrive in any order", async (length, count) => {
    const records = await writer.sealBytes(bytesOf(length), "attachment");
    expect(records).toHaveLength(count);
    const reader = new SecureRecordReader(channel);
    const results = [];
    // Opened one at a time from the last chunk to the first, so the short chunk arrives before the
    // full ones and completion can't depend on index order.
    for (const record of records.reverse()) results.push(await reader.open(record));
    expect(results.map(({ status }) => status)).toEqual([...Array(count - 1).fill("incomplete"), "complete"]);
    const last = results.at(-1) as CompleteSecureMessage;
    expect(last.kind).toBe("attachment");
    // The matcher would compare byte by byte.
    expect(Buffer.compare(last.payload, bytesOf(length))).toBe(0);
  });

  it("of JSON may have 16 MiB and no byte more; raw bytes may", async () => {
    // The two quotation marks around a JSON string count as well, so this value encodes to exactly
    // the limit: 16 MiB / 32768 = 512 full records.
    const largest = "x".repeat(MAX_SECURE_APPLICATION_MESSAGE_BYTES - 2);
    expect(await writer.sealJson(largest)).toHaveLength(512);
    const refusal = new RangeError("Secure application message is too large.");
    await expect(writer.sealJson(`${largest}x`)).rejects.toThrow(refusal);
    // One byte above the limit. The same bytes are refused as "control" but go out as
    // "attachment", in 512 full records and one that holds a single byte.
    const bytes = new Uint8Array(MAX_SECURE_APPLICATION_MESSAGE_BYTES + 1);
    await expect(writer.sealBytes(bytes, "control")).rejects.toThrow(refusal);
    expect(await writer.sealBytes(bytes, "attachment")).toHaveLength(513);
  });
});

describe("a record frame", () => {
  it("has one form", () => {
    const text = Buffer.from(encodeSecureRecordFrame(frameOf())).toString();
    expect(text).toBe(textOf(frameOf()));
    expect(decodeSecureRecordFrame(Buffer.from(text))).toEqual(frameOf());
    // Each variant departs from the single accepted spelling: added white space, a byte order
    // mark, a repeated key, an unknown key, a cut-off string, short padding, and nothing at all.
    // "AB==" is the subtle one: a lenient decoder reads it as the same zero byte as "AA==", with
    // stray bits left over.
    const others = [
      text.replace(":", ": "),
      `\ufeff${text}`,
      text.replace("{", '{"version":2,'),
      text.replace("}", ',"more":1}'),
      text.replace('AA=="', ""),
      text.replace("AA==", "AA="),
      text.replace("AA==", "AB=="),
      "",
    ];
    for (const other of others) expect(decodeSecureRecordFrame(Buffer.from(other))).toBeNull();
  });

  // Each row breaks one relation of the default frame. Index 0 would need a full chunk instead of
  // one byte, CHUNK + 2 would need two bytes in the last chunk, and an empty message can't have a
  // second chunk. The last row is consistent in itself, with 513 chunks and one byte at the end,
  // and fails on the size limit alone.
  it.each([
    { kind: "other" },
    { messageId: "short" },
    { chunkIndex: 2 },
    { chunkIndex: 0 },
    { chunkCount: 3 },
    { chunkCount: 1, chunkIndex: 0 },
    { totalBytes: CHUNK + 2 },
    { totalBytes: 1, chunkCount: 100_000 },
    { totalBytes: 0, payload: new Uint8Array(0) },
    {
      totalBytes: MAX_SECURE_APPLICATION_MESSAGE_BYTES + 1,
      chunkIndex: 512,
      chunkCount: 513,
    },
  ])("is none with %j", (change) => {
    expect(() => encodeSecureRecordFrame(frameOf(change))).toThrow("Invalid secure record frame.");
    // The text is built without the encoder, which has just refused the frame, so the decoder has
    // to find the fault by itself.
    expect(decodeSecureRecordFrame(Buffer.from(textOf(frameOf(change))))).toBeNull();
  });
});

describe("a reader", () => {
  it("refuses what contradicts the message so far, and starts that message over", async () => {
    const [first, second] = await writer.sealBytes(bytesOf(CHUNK + 1), "application");
    const frame = decodeSecureRecordFrame(second!)!;
    const reader = new SecureRecordReader(channel);
    await reader.open(first!);
    await expect(reader.open(first!)).rejects.toThrow("secure_record_duplicate");
    // Accepted again although it was a duplicate a moment ago: the error dropped the unfinished
    // message along with its chunks.
    await reader.open(first!);
    const conflict = encodeSecureRecordFrame({ ...frame, kind: "control" });
    await expect(reader.open(conflict)).rejects.toThrow("secure_reassembly_conflict");
    // The conflict dropped the first chunk too, so the second one stands alone until the first is
    // sent once more.
    expect((await reader.open(second!)).status).toBe("incomplete");
    expect((await reader.open(first!)).status).toBe("complete");
    await expect(reader.open(Uint8Array.of(1))).rejects.toThrow("invalid_secure_record");
  });

  it("holds 16 unfinished messages of 24 MiB together, and gives each up 30 s after its latest chunk", async () => {
    let now = 0;
    const reader = new SecureRecordReader(channel, () => now);
    const [whole] = await writer.sealBytes(bytesOf(1), "application");
    const [first, second, third] = await writer.sealBytes(bytesOf(3 * CHUNK), "application");
    await reader.open(first!);
    // Together with the three-chunk message these fill all 16 places. Even a message that fits in
    // one record is then refused, as the next line shows.
    for (let index = 0; index < 15; index++) await reader.open(firstChunk(createMessageId(), 2 * CHUNK));
    await expect(reader.open(whole!)).rejects.toThrow("secure_reassembly_limit");
    now = 29_999;
    // Renews only the three-chunk message. At 30,000 the other fifteen are 30 s old and give up
    // their places, while this one is 1 ms old and can still be completed.
    await reader.open(second!);
    now = 30_000;
    await reader.open(whole!);
    expect((await reader.open(third!)).status).toBe("complete");

    // Just 32 KiB arrive, yet the whole budget is taken: what counts is the total a message
    // announces, not the bytes received so far. One more byte is then too much until `clear()`
    // gives the budget back.
    await reader.open(firstChunk(createMessageId(), 24 * 1024 * 1024));
    await expect(reader.open(whole!)).rejects.toThrow("secure_reassembly_memory_limit");
    reader.clear();
    expect((await reader.open(whole!)).status).toBe("complete");
  });

  it("keeps its memory bounded whatever a peer sends", async () => {
    setFlagsFromString("--expose_gc");
    // The flag affects only contexts created after it was set, so the collector is fetched from a
    // new one.
    const collect = runInNewContext("gc") as () => void;
    const held = () => {
      // Garbage must go before measuring, or refused chunks would count as held. Byte arrays keep
      // their contents outside the JavaScript heap, hence the sum of both figures.
      collect();
      const { heapUsed, arrayBuffers } = process.memoryUsage();
      return heapUsed + arrayBuffers;
    };
    const reader = new SecureRecordReader(channel);
    // A mix of announced sizes, from two chunks up to 2 ** 50 bytes, so that the reader meets
    // small messages, large ones and one that no budget could hold.
    const sizes = [2 * CHUNK, 1_500_000, 20_000_000, 2 ** 50];
    const before = held();
    // 128 MiB in pieces of messages that never end, each with an id of its own.
    for (let index = 0; index < 4096; index++)
      await reader.open(firstChunk(createMessageId(), sizes[index % sizes.length]!)).catch(() => {});
    // The bound is 24 MiB, the reader's own budget for unfinished messages. Refusals are swallowed
    // above because only the growth matters here.
    expect(held() - before).toBeLessThan(25_165_824);
  });

  it("accepts lifetimes from 1 s to 300 s", () => {
    const create = (lifetime: number) => () => new SecureRecordReader(channel, Date.now, lifetime);
    // 1000.5 lies inside the range and is refused for not being a whole number.
    for (const lifetime of [999, 300_001, 1000.5])
      expect(create(lifetime)).toThrow("Invalid secure reassembly lifetime.");
    for (const lifetime of [1000, 300_000]) expect(create(lifetime)).not.toThrow();
  });
});
