import { beforeEach, expect, test } from "vitest";
import type { DocumentJournal } from "../../src/storage/documentJournal.js";
import { readDocumentJournal, writeDocumentJournal } from "../../src/storage/journalRecord.js";
import { loadDocumentJournal, readRoomClientJournal } from "../../src/storage/loadDocumentJournal.js";
import { unionTombstones } from "../../src/storage/tombstones.js";
import { MemoryStorage } from "../support/memoryStorage.js";
import { documentOf, note } from "../support/notes.js";

const KEY = "nuvrel.documentJournal.123456.main";
const pins = Array.from({ length: 50 }, (_, index) => note(`pin-${index}`, "pinned ".repeat(100)));
const base = documentOf(note("live", "old"), pins);
const document = documentOf(note("live", "new"), pins);
const pending = (changes = {}): DocumentJournal => ({
  schemaVersion: 1,
  state: "pending",
  outbox: { baseDocument: base, document },
  deletedPinIds: ["gone"],
  revision: 7,
  ...changes,
});

let storage: MemoryStorage;
beforeEach(() => {
  storage = new MemoryStorage();
});
/** The storage as another page finds it, which remembers nothing of what was read or written before. */
const reopened = () => new MemoryStorage(storage);

test("a journal is read back whole, also by the other window, after each kind of change to the pins", () => {
  const edited = pins.with(3, note("pin-3", "edited"));
  const lists = [pins, edited, edited.slice(1), [note("first"), ...edited], [...pins].reverse(), []];
  for (const list of lists) {
    const journal = pending({ outbox: { baseDocument: base, document: { ...document, pins: list } } });
    expect(writeDocumentJournal(storage, KEY, journal)).toBe(true);
    expect(readDocumentJournal(storage, KEY)).toEqual(journal);
    expect(readDocumentJournal(reopened(), KEY)).toEqual(journal);
  }
});

test("a letter is stored without the pins, and of these only one list stays", () => {
  writeDocumentJournal(storage, KEY, pending());
  expect(storage.get(KEY)!.length).toBeLessThan(2000);
  for (let round = 0; round < 5; round++) {
    const other = pins.map((pin) => note(pin.id, `${round}`.repeat(500)));
    writeDocumentJournal(
      storage,
      KEY,
      pending({ outbox: { baseDocument: null, document: { ...document, pins: other } } }),
    );
  }
  expect(storage.size).toBe(2);
});

test("what doesn't fit together with its base is stored alone; what doesn't fit at all leaves the old record", () => {
  writeDocumentJournal(storage, KEY, pending());
  const long = pending({
    outbox: {
      baseDocument: { ...base, live: note("live", "a".repeat(5000)) },
      document: documentOf(note("live", "b"), pins),
    },
  });
  storage.capacity = [...storage.values()].join("").length + 2000;
  expect(writeDocumentJournal(storage, KEY, long)).toBe(true);
  expect(readDocumentJournal(storage, KEY)).toMatchObject({
    outbox: { baseDocument: null, unknownBase: true, document: { live: { text: "b" } } },
  });
  storage.capacity = 10;
  expect(writeDocumentJournal(storage, KEY, pending())).toBe(false);
  expect(readDocumentJournal(storage, KEY)).toMatchObject({ outbox: { document: { live: { text: "b" } } } });
});

test.each([
  ["no JSON", "{"],
  ["another version", { ...pending(), schemaVersion: 2 }],
  [
    "a document beyond the limits",
    { ...pending(), outbox: { baseDocument: null, document: { ...document, version: -1 } } },
  ],
  [
    "pins that are gone",
    { schemaVersion: 1, state: "acknowledged", document: { ...document, pins: { key: "x.y", parts: [] } } },
  ],
])("%s counts as no journal", (_name, record) => {
  storage.set(KEY, typeof record === "string" ? record : JSON.stringify(record));
  expect(readDocumentJournal(storage, KEY)).toBeNull();
});

test("an empty live note with the id of a saved pin gets the same other id in both windows", () => {
  const damaged = { ...documentOf(note("pin-1"), pins), active: pins[1]! };
  storage.set(
    KEY,
    JSON.stringify({ schemaVersion: 1, state: "acknowledged", document: damaged, deletedPinIds: [] }),
  );
  const [first, second] = [readDocumentJournal(storage, KEY), readDocumentJournal(reopened(), KEY)];
  expect(first).toEqual(second);
  expect(first).toMatchObject({
    document: {
      live: { id: expect.stringMatching(/^recovered-live:[0-9a-f]{64}$/) },
      active: { id: "pin-1" },
    },
  });
});

test("known deletions are the newest 2000, and what makes no sense beside them is dropped", () => {
  const ids = Array.from({ length: 2500 }, (_, index) => `pin-${index}`);
  const deletedPinIds = ["", "x".repeat(129), 5, ...ids, "pin-1"];
  storage.set(
    KEY,
    JSON.stringify({
      schemaVersion: 1,
      state: "acknowledged",
      document: base,
      deletedPinIds,
      sandboxDocumentImport: {},
    }),
  );
  expect(readDocumentJournal(storage, KEY)).toEqual({
    schemaVersion: 1,
    state: "acknowledged",
    document: base,
    deletedPinIds: ids.slice(500),
  });
  expect(unionTombstones(ids, ["new", "pin-7"])).toEqual([...ids.slice(501), "new"]);
});

test("records of earlier versions are taken over once, an unsent document before a confirmed one", () => {
  storage.set("nuvrel.documentCache.123456.main", JSON.stringify(base));
  storage.set("nuvrel.documentOutbox.123456.main", JSON.stringify({ baseDocument: base, document }));
  const taken = {
    schemaVersion: 1,
    state: "pending",
    outbox: { baseDocument: base, document },
    deletedPinIds: [],
  };
  expect(readRoomClientJournal(storage, "123456", "main")).toEqual(taken);
  expect(storage.size).toBe(2);
  expect(loadDocumentJournal(storage, "123456", "main")).toEqual(taken);
  expect([...storage.keys()].filter((key) => /Cache|Outbox/.test(key))).toEqual([]);
  expect(loadDocumentJournal(reopened(), "123456", "main")).toEqual(taken);

  storage.set("nuvrel.documentOutbox.123456.board", JSON.stringify(document));
  expect(loadDocumentJournal(storage, "123456", "board")).toMatchObject({
    outbox: { baseDocument: null, document, unknownBase: true },
  });
});
