/*
 * Runs document journals through writing, reading, shrinking room and interrupted changes, against
 * a MemoryStorage that is renewed before each test. Most cases write a journal built by pending()
 * and compare it with what is read back, either from the same storage or through reopened(), a
 * copy that is a new object. Others put raw records under a key to see how a reader treats them,
 * or wrap setItem to measure how much a small change writes. Counting the entries left shows
 * whether parts that nothing refers to any more are cleared away.
 */
import { isDeepStrictEqual } from "node:util";
import { beforeEach, expect, test } from "vitest";
import type { DocumentJournal } from "../../src/storage/documentJournal.js";
import { removeJournalParts } from "../../src/storage/journalParts.js";
import {
  readDocumentJournal,
  removeDocumentJournal,
  writeDocumentJournal,
} from "../../src/storage/journalRecord.js";
import { loadDocumentJournal, readRoomClientJournal } from "../../src/storage/loadDocumentJournal.js";
import { LIES_ELSEWHERE } from "../../src/storage/storageOverflow.js";
import { unpackNote } from "../../src/storage/storedNotes.js";
import { unionTombstones } from "../../src/storage/tombstones.js";
import { MemoryStorage } from "../support/memoryStorage.js";
import { documentOf, note, stroke } from "../support/notes.js";

const KEY = "nuvrel.documentJournal.123456.main";
/**
 * 50 texts of 700 characters make 35,000 in total, so a record shorter than 2000 can't contain
 * them.
 */
const pins = Array.from({ length: 50 }, (_, index) => note(`pin-${index}`, "pinned ".repeat(100)));
const base = documentOf(note("live", "old"), pins);
const document = documentOf(note("live", "new"), pins);
/**
 * The changes are laid over the top level, not merged deeply: whoever passes an outbox replaces
 * the whole of it and has to give base and document together.
 */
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
  // with() returns a copy, so the list that base and document share stays as it was.
  const edited = pins.with(3, note("pin-3", "edited"));
  // An edit, a removal and an insertion at the front that move the index of the pins behind them,
  // a reversal, and no pins. Each is written over the journal before it, while the base keeps the
  // original list.
  const lists = [pins, edited, edited.slice(1), [note("first"), ...edited], [...pins].reverse(), []];
  for (const list of lists) {
    const journal = pending({ outbox: { baseDocument: base, document: { ...document, pins: list } } });
    expect(writeDocumentJournal(storage, KEY, journal)).toBe(true);
    expect(readDocumentJournal(storage, KEY)).toEqual(journal);
    // The copy is another object, so whatever was remembered for the first storage can't help
    // here: the stored texts alone must be enough.
    expect(readDocumentJournal(reopened(), KEY)).toEqual(journal);
  }
});

test("a letter is stored without the pins, and of these only one list stays", () => {
  writeDocumentJournal(storage, KEY, pending());
  expect(storage.get(KEY)!.length).toBeLessThan(2000);
  // Each round gives the pins new texts under the same ids and has no base, so nothing refers to
  // the lists before it. Kept, they would add up to six lists beside the record.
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

/**
 * 31 UTF-16 units: the pin sign takes two of them, at 27 and 28, and the line break is the last
 * one.
 */
const LINE = "An ordinary line of a note 📌.\n";
/**
 * The shift moves whatever lies behind an edit near the start. With 1, the range from 3 to 12
 * becomes 3 to 13, because the edit falls inside it, and the one from 40 to 49 becomes 41 to 50.
 * The paragraph begins at 29,016, which is 936 lines of 31, and ends before its line break.
 */
const longNote = (text: string, shift = 0) =>
  note("live", text, {
    richText: {
      version: 1,
      ranges: [3, 40, 30_000].map((at) => ({
        start: at + (at > 20 ? shift : 0),
        end: at + shift + 9,
        marks: { bold: true },
      })),
      paragraphs: [{ start: 29_016 + shift, end: 29_046 + shift, alignment: "right" }],
    },
    drawings: [first, second],
  });
/**
 * longNote reads these two when it is called, not when it is defined, so they have to stand before
 * its first call below.
 */
const [first, second] = [stroke("first", [0, 1]), stroke("second", [1])];
const text = LINE.repeat(1000);
/**
 * The live note after each kind of change to the 31,000 units of text. "half a sign" drops unit 28
 * and so leaves a lone surrogate, which must come back unharmed. "far places" inserts at the start
 * and behind unit 20,000, so that one changed stretch would span most of the text.
 */
const changes = {
  "a letter": longNote(`${text.slice(0, 10)}x${text.slice(10)}`, 1),
  "half a sign": longNote(`${text.slice(0, 28)}${text.slice(29)}`, -1),
  "another stroke": { ...longNote(text), drawings: [first!, stroke("third", [1, 0.5]), second!] },
  "no marks": note("live", `${text}end`),
  "far places": longNote(`x${text.slice(0, 20_000)}x${text.slice(20_000)}`, 2),
  "hardly anything left": note("live", "short"),
  "another note": note("other", text.replaceAll("o", "u")),
};

test.each(Object.entries(changes))(
  "a long note with %s: whenever the window dies, its journal is there, before or after the change",
  (_name, live) => {
    const before = pending({ outbox: { baseDocument: documentOf(longNote(text), pins), document } });
    const after = pending({
      outbox: { baseDocument: documentOf(longNote(text), pins), document: documentOf(live, pins) },
    });
    // It has neither an outbox nor pins nor a revision, so going from the pending journal to this
    // one changes the state and drops stored parts at once.
    const confirmed = {
      schemaVersion: 1,
      state: "acknowledged",
      document: documentOf(live),
      deletedPinIds: [],
    };
    writeDocumentJournal(storage, KEY, before);
    // The distinct journals that a page opened at that moment would find, in order.
    const seen: unknown[] = [before];
    // A result is added when it differs from the last one, so a null or a mix of old and new
    // between two writes would show up as an entry of its own.
    const look = () => {
      const found = readDocumentJournal(reopened(), KEY);
      if (!isDeepStrictEqual(found, seen.at(-1))) seen.push(found);
    };
    // Both are arrow functions held in fields, so they still work on this storage when called on
    // their own.
    const { setItem, removeItem } = storage;
    // The array is evaluated from left to right: first the real write, then the look at what it
    // left behind.
    storage.setItem = (key, value) => [setItem(key, value), look()];
    storage.removeItem = (key) => [removeItem(key), look()];
    writeDocumentJournal(storage, KEY, after);
    writeDocumentJournal(storage, KEY, confirmed as DocumentJournal);
    // Exactly three entries mean that each journal gave way to the next in a single step, although
    // several keys may be written and removed on the way.
    expect(seen).toEqual([before, after, confirmed]);
  },
);

// In the second case the long note occurs twice, as a saved pin and as the active note, while the
// live one is short.
test.each([
  ["the live note", (text: string) => documentOf(longNote(text), pins)],
  [
    "a saved pin",
    (text: string) => ({ ...documentOf(note("other"), [...pins, longNote(text)]), active: longNote(text) }),
  ],
])(
  "each letter in %s writes little where that is long, and nothing stays for longer than needed",
  (_name, create) => {
    // The base is made once and keeps the original text, so the document moves further away from
    // it with each write.
    const baseDocument = create(text);
    let written = 0;
    const { setItem } = storage;
    // Counts the characters of the values; keys aren't included.
    storage.setItem = (key, value) => {
      written += value.length;
      setItem(key, value);
    };
    const write = (changed: string) =>
      writeDocumentJournal(storage, KEY, pending({ outbox: { baseDocument, document: create(changed) } }));
    // The first write has to store the long note in full. Setting the count to zero afterwards
    // leaves the 20 letters alone to be measured.
    write(text);
    written = 0;
    for (let letters = 1; letters <= 20; letters++) write(`${"x".repeat(letters)}${text}`);
    // The note has 31,000 characters, so an average below 4000 rules out that it is written whole
    // for each letter.
    expect(written / 20).toBeLessThan(4000);
    // This changes all 1000 lines at once, so little in the text can be shared between two rounds.
    // Notes left behind by earlier rounds would pile up here.
    for (let letters = 1; letters <= 20; letters++) write(text.replaceAll("line", "x".repeat(letters)));
    expect(storage.size).toBeLessThanOrEqual(4); // the journal, its pins, and the note before and after
  },
);

test("in a room that was tidied up after a move, the window can begin again", () => {
  const journal = pending({ outbox: { baseDocument: base, document: documentOf(longNote(text), pins) } });
  writeDocumentJournal(storage, KEY, journal);
  removeDocumentJournal(storage, KEY);
  removeJournalParts(storage, KEY);
  expect(storage.size).toBe(0);
  // The same journal goes to the same storage object again. If that were still taken to hold the
  // parts removed above, the record would refer to nothing, which the read through a copy would
  // show.
  writeDocumentJournal(storage, KEY, journal);
  expect(readDocumentJournal(reopened(), KEY)).toEqual(journal);
});

test("what doesn't fit together with its base is stored alone; what doesn't fit at all leaves the old record", () => {
  writeDocumentJournal(storage, KEY, pending());
  // The live note of the base, 5000 letters long, isn't stored yet; that of the document is a
  // single letter, and the pins are already there.
  const long = pending({
    outbox: {
      baseDocument: { ...base, live: note("live", "a".repeat(5000)) },
      document: documentOf(note("live", "b"), pins),
    },
  });
  // Capacity counts characters of values, so this leaves room for 2000 more: too little for the
  // base, enough for the document.
  storage.capacity = [...storage.values()].join("").length + 2000;
  // Giving up the base still counts as success, because the unsent document is stored. The reader
  // learns of the loss from unknownBase.
  expect(writeDocumentJournal(storage, KEY, long)).toBe(true);
  expect(readDocumentJournal(storage, KEY)).toMatchObject({
    outbox: { baseDocument: null, unknownBase: true, document: { live: { text: "b" } } },
  });
  // A lower capacity removes nothing that is stored, but each further setItem throws. The write
  // then has to answer false and leave the readable record in place.
  storage.capacity = 10;
  expect(writeDocumentJournal(storage, KEY, pending())).toBe(false);
  expect(readDocumentJournal(storage, KEY)).toMatchObject({ outbox: { document: { live: { text: "b" } } } });
});

// Broken text, an unexpected schema version, a negative document version, and a reference to a key
// that the storage doesn't have. Each must give null and not throw.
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
  // A string is stored as it is, since stringifying "{" would turn it into valid JSON.
  storage.set(KEY, typeof record === "string" ? record : JSON.stringify(record));
  expect(readDocumentJournal(storage, KEY)).toBeNull();
});

test("a letter in a long note that an earlier version has left unsent is read as it was written then", () => {
  const [before, after] = [longNote(text), longNote(`${text.slice(0, 10)}x${text.slice(10)}`, 1)];
  storage.set("note", JSON.stringify(before));
  // Start and end mark the stretch of the earlier value that is replaced. The text gets an x at
  // 10, and the first range is exchanged for the one from 3 to 13. The other ranges and the
  // paragraph aren't mentioned although they lie behind the letter, so reading has to move them by
  // one, as from 40 to 41.
  const changed = {
    ...after,
    text: { start: 10, end: 10, text: "x" },
    drawings: { start: 2, end: 2, items: [] },
    richText: {
      version: 1,
      ranges: { start: 0, end: 1, items: [after.richText!.ranges[0]] },
      paragraphs: { start: 0, end: 0, items: [] },
    },
  };
  expect(unpackNote(storage, { key: "note", changed })).toEqual(after);
});

test("each piece of a long stroke writes little more than itself", () => {
  const points = Array.from({ length: 5000 }, (_, index) => index / 5000);
  const whole = stroke("long", points);
  // The stroke as it looks after its first points, alone in an otherwise empty live note.
  const draw = (count: number) =>
    documentOf(note("live", "", { drawings: [{ ...whole, points: whole.points.slice(0, count) }] }), pins);
  let written = 0;
  const { setItem } = storage;
  storage.setItem = (key, value) => {
    written += value.length;
    setItem(key, value);
  };
  const pieces = 50;
  // Piece -1 stores the first 3990 points and isn't counted. The 50 pieces after it add ten points
  // each, from 4000 up to 4490.
  for (let piece = -1; piece < pieces; piece++) {
    if (piece === 0) written = 0;
    const journal = pending({ outbox: { baseDocument: base, document: draw(4000 + piece * 10) } });
    writeDocumentJournal(storage, KEY, journal);
    // Checked at pieces 0, 10, 20, 30 and 40, so that ten additions in a row have to fit together.
    if (piece % 10 === 0) expect(readDocumentJournal(reopened(), KEY)).toEqual(journal);
  }
  expect(written / pieces).toBeLessThan(JSON.stringify(whole).length / 8);
});

test("an empty live note with the id of a saved pin gets the same other id in both windows", () => {
  // The live note is empty but has the id of a saved pin, and the active note is that pin.
  const damaged = { ...documentOf(note("pin-1"), pins), active: pins[1]! };
  storage.set(
    KEY,
    JSON.stringify({ schemaVersion: 1, state: "acknowledged", document: damaged, deletedPinIds: [] }),
  );
  // Two storage objects read the same text independently, so an id drawn at random would differ.
  // It has to follow from what is stored.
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
  // The empty id, the one of 129 characters and the number are dropped. The repeated "pin-1"
  // doesn't become the newest: it keeps its early place and goes with the oldest 500.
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
  // 2501 different ids are one more than remains after cutting 500, so pin-500 goes too. "pin-7"
  // was known already and isn't moved to the end.
  expect(unionTombstones(ids, ["new", "pin-7"])).toEqual([...ids.slice(501), "new"]);
  const known = ["old", "new"];
  // toBe compares identity: when nothing is added, the very same array has to come back.
  expect(unionTombstones(known, ["new"], []), "A list that grows is stored and compared again").toBe(known);
});

test("a letter is stored without the room's many deletions, and only the newest list of them stays", () => {
  const ids = Array.from({ length: 2000 }, (_, index) => `pin-${index}`);
  // The names take up nearly 15,000 characters. The second list lacks the first id and so replaces
  // the stored one.
  for (const deletedPinIds of [ids, ids.slice(1)]) {
    const journal = pending({ deletedPinIds });
    writeDocumentJournal(storage, KEY, journal);
    expect(storage.get(KEY)!.length).toBeLessThan(2000);
    expect(readDocumentJournal(reopened(), KEY)).toEqual(journal);
  }
  expect(storage.size).toBe(3); // the journal, its pins and the deletions
});

test("a journal waits for deletions that are on their way from the other window, and not for lost ones", () => {
  const journal = pending({ deletedPinIds: Array.from({ length: 200 }, (_, index) => `pin-${index}`) });
  writeDocumentJournal(storage, KEY, journal);
  const other = reopened();
  // Finds the entry by its name; the 200 ids have to be stored apart from the journal for there to
  // be one.
  const key = [...storage.keys()].find((name) => name.includes("deleted"))!;
  // The sign says that another window holds the text. Reading on without the deletions would take
  // them for an empty list, so there is no journal for now.
  other.set(key, LIES_ELSEWHERE);
  expect(readDocumentJournal(other, KEY)).toBeNull();
  // With no entry and no sign there is nothing to wait for: the journal is read with an empty
  // list.
  other.delete(key);
  expect(readDocumentJournal(other, KEY)).toEqual({ ...journal, deletedPinIds: [] });
  // Once the text arrives, the same storage object must give the full journal, so neither of the
  // earlier answers may stick.
  other.set(key, storage.get(key)!);
  expect(readDocumentJournal(other, KEY)).toEqual(journal);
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
  // Reading alone leaves both old records in place; loadDocumentJournal below moves them.
  expect(storage.size).toBe(2);
  expect(loadDocumentJournal(storage, "123456", "main")).toEqual(taken);
  expect([...storage.keys()].filter((key) => /Cache|Outbox/.test(key))).toEqual([]);
  // The old records are gone by now, so this can come from the new ones alone.
  expect(loadDocumentJournal(reopened(), "123456", "main")).toEqual(taken);

  // Here the record is the bare document without a wrapper that names a base, so the base is
  // reported as unknown.
  storage.set("nuvrel.documentOutbox.123456.board", JSON.stringify(document));
  expect(loadDocumentJournal(storage, "123456", "board")).toMatchObject({
    outbox: { baseDocument: null, document, unknownBase: true },
  });
});
