/*
 * Tests merging when no common earlier version is known, on three levels: two versions of one
 * note, the pin that saves a losing version, and whole documents. Without a base it can't be seen
 * who changed what, so the expected results rest on content: a version that contains the other
 * wins quietly, and one that differs otherwise is kept as a conflict pin. The ids of these pins
 * come from a hash of the content, which lets a repeated merge find them again. Deleted ids and
 * the history decide whether old text may come back.
 */
import { createHash } from "node:crypto";
import { describe, expect, test } from "vitest";
import {
  type AutoDeletedNote,
  allocateUnknownConflictPin,
  isValidLiveDocument,
  type LiveDocument,
  type NuvrelNote,
  reconcileUnknownStaleDocument,
  resolveUnknownNote,
} from "../../src/index.js";
import { historyEntry, liveDocument } from "../document/samples.js";
import { asset, note, path } from "../note/samples.js";

const written = note({ text: "note", drawings: [path()] });

// Each row changes the same written note on both sides and names the winner and whether the loser
// needs a pin. Incoming wins if it contains all of ours and adds to it, as "note more" does with
// "note" and one more drawing. A moved drawing or another colour beside the longer text makes it a
// conflict, and then the current note stays.
test.each<[string, Partial<NuvrelNote>, Partial<NuvrelNote>, string, boolean]>([
  ["neither has content", { text: " ", drawings: [] }, { text: "", drawings: [] }, "current", false],
  ["only the incoming has content", { text: " ", drawings: [] }, {}, "incoming", false],
  ["the incoming is empty", {}, { text: "\n", drawings: [], color: "pink" }, "current", false],
  ["only the colour differs", {}, { color: "pink" }, "current", true],
  ["the incoming was only touched", {}, { updatedAt: 9 }, "current", false],
  [
    "the incoming adds text and a drawing",
    {},
    { text: "note more", drawings: [path(), path({ id: "e" })] },
    "incoming",
    false,
  ],
  ["the current adds text", { text: "note more" }, {}, "current", false],
  [
    "the incoming adds text but moved a drawing",
    {},
    { text: "note more", drawings: [path({ points: [{ x: 1, y: 1 }] })] },
    "current",
    true,
  ],
  ["the incoming adds text under another colour", {}, { text: "note more", color: "pink" }, "current", true],
  [
    "only an upload has ended",
    { text: "\uFFFC", attachments: [asset({ uploadingDeviceId: "phone" })] },
    { text: "\uFFFC", attachments: [asset()] },
    "current",
    false,
  ],
  ["both changed the text", { text: "note a" }, { text: "note b" }, "current", true],
  ["they are two notes", {}, { id: "other", text: "note more" }, "current", true],
])("without a base, when %s", (_, ours, theirs, winner, isConflict) => {
  const [current, incoming] = [
    { ...written, ...ours },
    { ...written, ...theirs },
  ];
  // The winner is taken whole, and no row expects a blend of both.
  expect(resolveUnknownNote(current, incoming)).toStrictEqual({
    note: winner === "current" ? current : incoming,
    winner,
    preserveIncomingConflict: isConflict,
  });
});

describe("conflict pins", () => {
  // The quote, the accent, the line break and the control character are there to fix how the text
  // is escaped before it is hashed.
  const lost = note({
    id: "n",
    text: 'a"é\n\u0001',
    attachments: [asset()],
    createdAt: 4,
    createdByClientId: "me",
  });
  // The exact string that is hashed: the order of the keys, the escapes and the unescaped é all
  // count, for another spelling gives another id. The colour is the note's own null, not the pink
  // handed over, and the creation data are left out.
  const payload = (id: string) =>
    `{"id":"${id}","text":"a\\"é\\n\\u0001","attachments":[{"id":"a","name":"a.png","mimeType":"image/png","size":1,"kind":"image","textOffset":0,"assetId":"asset-1"}],"drawings":[],"color":null}`;
  const sha256 = (text: string) => createHash("sha256").update(text).digest("hex");
  // The first choice of id has 16 digits of the hash; after a collision the full 64 digits are
  // used, with the attempt number hashed as well.
  const short = `legacy-conflict:n:${sha256(payload("n")).slice(0, 16)}`;
  const long = (attempt: number) => `legacy-conflict:n:${sha256(`${payload("n")}:${attempt}`)}`;

  test("carry the note under an id made of its content", () => {
    expect(allocateUnknownConflictPin(lost, "pink", [])).toStrictEqual({ ...lost, id: short, color: "pink" });
  });

  // The prefix has 16 characters, so 16 + 95 + 1 + 16 = 128 just fits. With 96 it would be 129, so
  // the id is cut to 47 and the long hash is used: 16 + 47 + 1 + 64 = 128.
  test.each([95, 96])("of an id of %i characters fit into an identifier", (length) => {
    const id = "x".repeat(length);
    const hash = length === 95 ? sha256(payload(id)).slice(0, 16) : sha256(`${payload(id)}:0`);
    const kept = length === 95 ? id : id.slice(0, 47);
    const pin = allocateUnknownConflictPin({ ...lost, id }, "pink", [])!;
    expect(pin.id).toBe(`legacy-conflict:${kept}:${hash}`);
    expect(pin.id).toHaveLength(128);
  });

  test("are found again, move on from a taken id, and stay deleted", () => {
    // Another updatedAt or client doesn't make it another pin, so the existing object itself is
    // returned.
    const same = { ...lost, id: short, color: "pink" as const, updatedAt: 9, createdByClientId: "other" };
    expect(allocateUnknownConflictPin(lost, "pink", [same])).toBe(same);
    // The first has the short id but other text, the second the next id but another createdAt.
    // Both count as taken, which leads to attempt 1.
    const taken = [
      { ...same, text: "b" },
      { ...same, id: long(0), createdAt: 5 },
    ];
    expect(allocateUnknownConflictPin(lost, "pink", taken)!.id).toBe(long(1));
    // A deletion of the original note or of its conflict pin is enough to keep the pin from being
    // made again.
    for (const deleted of ["n", short]) {
      expect(allocateUnknownConflictPin(lost, "pink", [], new Set([deleted]))).toBeNull();
    }
    // The short id and attempts 0 to 2000 are all taken, 2002 ids together; the search has to end
    // with an error and not run on.
    const all = [short, ...Array.from({ length: 2001 }, (_, attempt) => long(attempt))];
    expect(() =>
      allocateUnknownConflictPin(
        lost,
        "pink",
        all.map((id) => ({ ...same, id, text: "b" })),
      ),
    ).toThrow("Could not allocate a collision-free conflict Pin identity.");
  });
});

describe("documents without a base", () => {
  const live = note({ id: "live", text: "note" });
  const pin = note({ id: "p", text: "pin" });
  const current = liveDocument({ live, pins: [pin], version: 5 });
  // Runs the merge with ours as the current side and checks on each call that the result is valid
  // and keeps our version number. The incoming document starts with the same live note unless a
  // test replaces it.
  const merge = (
    incoming: Partial<LiveDocument>,
    deleted: string[] = [],
    ours = current,
    history?: AutoDeletedNote[],
  ) => {
    const theirs = liveDocument({ live, ...incoming });
    const merged = reconcileUnknownStaleDocument(ours, theirs, new Set(deleted), history);
    expect(isValidLiveDocument(merged)).toBe(true);
    expect(merged.version).toBe(ours.version);
    return merged;
  };
  // The live note comes first, then the pins in their order.
  const texts = ({ live: { text }, pins }: LiveDocument) => [text, ...pins.map((each) => each.text)];

  test("each conflict pin follows its pin, then what only the incoming side has, then the live note's", () => {
    const incoming = {
      live: { ...live, text: "other" },
      pins: [note({ id: "new", text: "new" }), { ...pin, text: "rewritten" }],
    };
    const second = note({ id: "q", text: "q" });
    const merged = merge(incoming, [], { ...current, pins: [pin, second] });
    expect(texts(merged)).toEqual(["note", "pin", "rewritten", "q", "new", "other"]);
    // Merging the same document again adds nothing, since the conflict pins are found under their
    // ids.
    expect(merge(incoming, [], merged)).toStrictEqual(merged);
  });

  test("a live note saved on the other side gives way, and its typing reaches the pin", () => {
    const next = note({ id: "next", text: "next" });
    const longer = { ...live, text: "note typed" };
    // Our live note is a pin on the other side, so it becomes one here with the longer text, and
    // theirs goes live. Our own pin stays although the incoming document lacks it: absence alone
    // is no deletion.
    expect(texts(merge({ live: next, pins: [longer] }))).toEqual(["next", "pin", "note typed"]);
    const ours = { ...current, live: next, active: next, pins: [live] };
    // The other way round: ours has already moved on, so the incoming live note only brings its
    // typing to our pin.
    expect(texts(merge({ live: longer }, [], ours))).toEqual(["next", "note typed"]);
  });

  // Each side has as live what the other has as a pin. Ours decides the places, while the longer
  // text is taken over.
  test("live notes that lie on each other's board stay where the room has them", () => {
    const merged = merge({ live: { ...pin, text: "pin typed" }, pins: [live] });
    expect(texts(merged)).toEqual(["note", "pin typed"]);
  });

  test("a live note that went to the history doesn't come back", () => {
    const gone = note({ id: "gone", text: "gone" });
    expect(texts(merge({ live: gone }, ["gone"]))).toEqual(["note", "pin"]);
    // Here our side is already empty, and the incoming copy of the deleted note must not fill it
    // again.
    const cleared = liveDocument({ live: { ...live, text: "" } });
    expect(texts(merge({}, ["live"], cleared))).toEqual([""]);
    // Saved on the other side before: it can't be live and a pin at once.
    const merged = merge({ live: gone, pins: [{ ...live, text: "note typed" }] }, ["gone"]);
    expect(merged.live.text).toBe("note typed");
  });

  // The entry has time 20 and our live note 25, so the rows use 10 for incoming text from before
  // both and 30 for text from after.
  const milk = [historyEntry("h", 20, { ...live, text: "Milk, bread" })];
  test.each<[string, string, string, number, AutoDeletedNote[], string[]]>([
    ["new text beside other new text", "Ours", "Theirs", 30, milk, ["Ours", "Theirs"]],
    ["the same after the history forgot the cleared text", "Ours", "Theirs", 10, [], ["Ours", "Theirs"]],
    ["an old copy beside new text", "Ours", "Milk", 10, milk, ["Ours"]],
    ["text added before the clearing arrived", "", "Milk, bread, eggs", 10, milk, ["Milk, bread, eggs"]],
    ["an old copy", "", "Milk", 10, milk, [""]],
    ["new text that the old one began with", "", "Milk", 30, milk, ["Milk"]],
    ["new text after the history forgot the cleared one", "", "Eggs", 30, [], ["Eggs"]],
    ["an old copy of text that the history forgot", "", "Eggs", 10, [], [""]],
  ])("in a live note that the timer had cleared: %s", (_, ours, theirs, updatedAt, history, kept) => {
    const cleared = liveDocument({ live: { ...live, text: ours, updatedAt: 25 } });
    // "Milk" from 10 is contained in the cleared "Milk, bread" and is dropped; from 30 it counts
    // as new. "Milk, bread, eggs" from 10 goes beyond the cleared text and is kept. Without a
    // history entry "Eggs" stays if it is newer than 25, but beside our own text even the older
    // "Theirs" is kept, as a pin.
    const merged = merge({ live: { ...live, text: theirs, updatedAt } }, ["live"], cleared, history);
    expect(texts(merged)).toEqual(kept);
  });

  test.each([
    ["ahead", 6, ["note", "pin"], "pink", "blue"],
    ["behind", 4, ["note", "pin", "note"], null, "default"],
  ] as const)(
    "a new look of the live note from a client that is %s",
    (_, version, kept, color, defaultColor) => {
      // Our version is 5. An incoming 6 brings its colour and default colour over; an incoming 4
      // changes neither, and its look of the note is kept as a third note.
      const merged = merge({ live: { ...live, color: "pink" }, version, defaultColor: "blue" });
      expect(texts(merged)).toEqual(kept);
      expect([merged.live.color, merged.defaultColor]).toEqual([color, defaultColor]);
    },
  );

  test("the timer runs on only where both have it on", () => {
    const on = { ...current, autoClearSeconds: 15, autoClearDeadline: 5 } as const;
    // With both timers on, the result is 15 and 5, as on our side, and not the incoming 60 and 9.
    expect(merge({ autoClearSeconds: 60, autoClearDeadline: 9 }, [], on)).toMatchObject({
      autoClearSeconds: 15,
      autoClearDeadline: 5,
    });
    // The incoming document has no timer set here, so ours is switched off and its deadline goes
    // with it.
    expect(merge({}, [], on)).toMatchObject({ autoClearSeconds: 0, autoClearDeadline: null });
  });
});
