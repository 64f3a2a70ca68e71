/*
 * Checks that pack and unpack carry nested values and raw bytes unchanged, and that unpack refuses
 * marks that point outside the message.
 */
import { expect, test } from "vitest";
import { pack, unpack } from "../src/wire.js";

const bytes = (...values: number[]) => new Uint8Array(values);

test.each([
  ["plain values", [1, "channel", [null, true, { a: [1.5, "ü €"] }]]],
  ["bytes anywhere", [bytes(1, 2, 3), { deep: [bytes(), bytes(255)] }]],
  ["strings that look like bytes", ["\u00010,1", "\u0001\u0001", { key: "\u0001" }]],
  ["no message", null],
])("a message arrives as it was sent: %s", (_name, message) => {
  expect(unpack(pack(message))).toEqual(message);
});

test("bytes of a Buffer arrive as bytes, also from inside a larger buffer", () => {
  const toJSON = () => expect.fail("A list of numbers takes seconds, and there may be too many for one.");
  const packed = pack([Object.assign(Buffer.from("abc"), { toJSON })]);
  const larger = new Uint8Array(packed.length + 20);
  // At an offset of 7, unpack must go by the view it gets and not read from the start of the
  // buffer behind it.
  larger.set(packed, 7);
  expect(unpack(larger.subarray(7, 7 + packed.length))).toEqual([bytes(97, 98, 99)]);
});

test.each(["\u00010,9", "\u0001-4,2", "\u0001x,1", "\u00010"])(
  "bytes beyond the message are refused: %j",
  (mark) => {
    const json = new TextEncoder().encode(JSON.stringify([mark]));
    // Built by hand: the JSON's length in four bytes, the JSON, then 8 bytes of data. The mark
    // with 0,9 asks for one more than there are.
    const message = Buffer.alloc(4 + json.length + 8);
    message.writeUInt32LE(json.length);
    message.set(json, 4);
    expect(() => unpack(message)).toThrow();
  },
);
