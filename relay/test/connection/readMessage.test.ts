import { EMPTY_DOCUMENT, EMPTY_NOTE, type LiveDocument } from "@vantorel/protocol";
import { drawStroke } from "@vantorel/testing/drawStroke";
import { expect, test } from "vitest";
import { readMessage } from "../../src/connection/readMessage.js";
import { writeDocument } from "../../src/model/encodedDocument.js";

const text = `"live":{} 📌 \\","pins":[],"drawings":[] `.repeat(300);
const live = { ...EMPTY_NOTE(1), id: "live", text, drawings: [drawStroke("line", 100)] };
const pins = ["a", "b"].map((id) => ({ ...EMPTY_NOTE(1), id, text: `Pin ${id}` }));
const room: LiveDocument = { ...EMPTY_DOCUMENT(1), active: live, live, pins, version: 4 };
const typed = { ...live, text: `${live.text}!` };

const parse = (text: Buffer): unknown => JSON.parse(text.toString());
const read = (text: string) => readMessage(Buffer.from(text), parse, writeDocument(room));
const write = (document: object, baseDocument?: object) =>
  JSON.stringify({ type: "document:update", document, deletedPinIds: [], baseDocument });

test("what a message repeats, or has from the room, is read as it stands there, and is the same object", () => {
  const text = write({ ...room, active: typed, live: typed }, room);
  let readBytes = 0;
  const message = readMessage(
    Buffer.from(text),
    (rest) => {
      readBytes += rest.length;
      return parse(rest);
    },
    writeDocument(room),
  ) as Record<"document" | "baseDocument", LiveDocument>;
  expect(message).toEqual(JSON.parse(text));
  expect(readBytes).toBeLessThan(text.length / 3);
  expect(message.document.live.drawings).toBe(live.drawings);
  expect(message.document.live).toBe(message.document.active);
  expect(message.document.pins).toBe(pins);
  expect(message.baseDocument.live).toBe(live);
});

const [liveText, typedText] = [live, typed].map((note) => JSON.stringify(note)) as [string, string];
test.each([
  ["other notes than the room's", write({ ...room, active: pins[0], live: typed, pins: [typed] }, room)],
  ["no base", write({ ...room, live: typed })],
  ["the base first", `{"baseDocument":${JSON.stringify(room)},"document":${JSON.stringify(room)}}`],
  ["a part that another one follows", `{"document":{"active":1,"live":${liveText},"live":2,"pins":[]}}`],
  ["a part in a part", `{"document":{"active":{"live":${liveText},"pins":[]},"live":3,"pins":0}}`],
  [
    "half a note twice",
    `{"document":{"active":{"a":${typedText},"live":{"a":${typedText},"b":1},"pins":1}}}`,
  ],
  ["numbers in place of notes", `{"document":{"active":0,"live":0,"pins":1,"more":${typedText}}}`],
  [
    "drawings elsewhere in a note",
    `{"document":{"active":{"more":{"drawings":${JSON.stringify(live.drawings)}},"drawings":[]},"live":1}}`,
  ],
  ["no document", `{"document":{"more":${liveText}}}`],
])("a message with %s is read as any JSON", (_, text) => {
  expect(read(text)).toEqual(JSON.parse(text));
});

test.each([
  `{"document":{"active":${liveText},"live":${liveText}5,"pins":[]}}`,
  `{"document":{"active":${liveText},"live":${liveText},"pins":[]}`,
  `{"document":{"active":${liveText},"live":${liveText},}}`,
])("what is no JSON isn't read", (text) => {
  expect(() => read(text)).toThrow(SyntaxError);
});
