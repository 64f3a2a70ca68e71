/*
 * Tests merging against a known base with picked cases: first single notes through
 * reconcileStaleNote, then whole documents through reconcileStaleDocument. The arguments differ in
 * order: the note function takes the base first, the document function takes it last, after the
 * current and the incoming side. Rows of the tables list just the fields that a side changed, and
 * all else comes from the base. A separate table at the end covers normalizeTimerOff.
 */
import { describe, expect, test } from "vitest";
import {
  type LiveDocument,
  type NuvrelNote,
  normalizeTimerOff,
  reconcileStaleDocument,
  reconcileStaleNote,
} from "../../src/index.js";
import { liveDocument } from "../document/samples.js";
import { asset, note, path } from "../note/samples.js";

describe("one note changed on both sides", () => {
  const layout = { version: 1, width: 9, height: 9 } as const;
  const base = note({ text: "base", createdAt: 5, updatedAt: 5, drawings: [path()], layout });
  const bold = {
    version: 1 as const,
    ranges: [{ start: 0, end: 1, marks: { bold: true as const } }],
    paragraphs: [],
  };

  test.each<[string, Partial<NuvrelNote>, Partial<NuvrelNote>, Partial<NuvrelNote>]>([
    ["text before none, though older", { text: "ours" }, { text: "", updatedAt: 9 }, { text: "ours" }],
    ["the later text", { text: "ours", updatedAt: 8 }, { text: "theirs", updatedAt: 7 }, { text: "ours" }],
    ["of equally late texts the incoming", { text: "ours" }, { text: "theirs" }, { text: "theirs" }],
    [
      "the text's own formatting and attachments",
      { text: "ours", richText: bold, updatedAt: 8 },
      { text: "\uFFFC", attachments: [asset()], updatedAt: 7 },
      { text: "ours", richText: bold, attachments: [] },
    ],
    [
      "text of one side, drawings of the other",
      { text: "ours" },
      { drawings: [] },
      { text: "ours", drawings: [] },
    ],
    [
      "drawings before none",
      { drawings: [path({ id: "ours" })] },
      { drawings: [], updatedAt: 9 },
      { drawings: [path({ id: "ours" })] },
    ],
    ["the incoming colour", { color: "pink", updatedAt: 9 }, { color: "blue" }, { color: "blue" }],
    ["a layout that the incoming side took away", { text: "ours" }, { layout: undefined }, { text: "ours" }],
  ])("keeps %s", (_, ours, theirs, merged) => {
    // Going through JSON drops keys whose value is undefined. The row with layout: undefined thus
    // gives a note that has no layout key at all, which a plain spread wouldn't do.
    const without = (fields: Partial<NuvrelNote>) => JSON.parse(JSON.stringify({ ...base, ...fields }));
    const result = reconcileStaleNote(base, without(ours), without(theirs));
    expect(result).toMatchObject(merged);
    // toMatchObject ignores surplus fields, so formatting left over from the losing text would
    // slip through without this check.
    expect("richText" in result).toBe("richText" in merged);
    // Only the row in which the incoming side removes the layout names it, and there the key
    // itself must be gone.
    expect("layout" in result).toBe(!("layout" in theirs));
    // The later time is kept whichever text wins. In the first row "ours" from time 5 stays, yet
    // the result carries 9.
    expect(result.updatedAt).toBe(Math.max(ours.updatedAt ?? 5, theirs.updatedAt ?? 5));
  });
});

const texts = ({ live, pins }: LiveDocument) => [live.text, ...pins.map((pin) => pin.text)];

describe("documents", () => {
  const pin = note({ id: "p", text: "pin" });
  const live = note({ id: "live", text: "note" });
  const base = liveDocument({ live, pins: [pin], version: 3 });

  test("a submission equal to its base gives the current content under the submitted version", () => {
    const current = liveDocument({
      live: { ...live, text: "more" },
      pins: [],
      defaultColor: "pink",
      version: 7,
    });
    // The clone makes the submission equal to the base without being the same object. The result
    // takes the version 3 of the submission, although the current document is already at 7.
    expect(reconcileStaleDocument(current, structuredClone(base), base)).toStrictEqual({
      ...current,
      version: 3,
    });
  });

  // Has the id of the base's pin, so a merge sees an edit of that pin and not a new one.
  const edited = { ...pin, text: "pin edited" };
  test.each<[string, NuvrelNote[], NuvrelNote[], string[]]>([
    ["deleted on one side, untouched on the other: gone", [pin], [], []],
    ["deleted on one side, edited on the other: stays", [edited], [], ["pin edited"]],
    ["the same with the sides exchanged", [], [edited], ["pin edited"]],
    [
      "new on either side: both, in the current order",
      [note({ id: "a", text: "a" }), pin],
      [pin, note({ id: "b", text: "b" })],
      ["a", "pin", "b"],
    ],
  ])("a pin %s", (_, ours, theirs, kept) => {
    // The live note is the same on all sides, and the slice leaves it out of the comparison.
    const merged = reconcileStaleDocument({ ...base, pins: ours }, { ...base, pins: theirs }, base);
    expect(texts(merged).slice(1)).toEqual(kept);
  });

  test("typing goes on in the pin that the other device made of the live note", () => {
    const next = note({ id: "next", text: "next" });
    const typing = liveDocument({ live: { ...live, text: "note typed" }, pins: [pin] });
    const saving = liveDocument({ live: next, pins: [pin, { ...live, color: "blue" }] });
    const merged = reconcileStaleDocument(typing, saving, base);
    // toBe asks for the very same object: an active note that is merely equal to the live one
    // isn't enough.
    expect(merged.active).toBe(merged.live);
    expect(texts(merged)).toEqual(["next", "pin", "note typed"]);
    expect(merged.pins[1]!.color).toBe("blue");

    // The same event with the sides exchanged: now the document that saved the note is the current
    // one and the typed text comes in.
    const plain = liveDocument({ live: next, pins: [pin, live] });
    expect(texts(reconcileStaleDocument(plain, typing, base))).toEqual(["next", "pin", "note typed"]);
  });

  test("two devices that write in one note at once leave one conflict pin each, which grows", () => {
    let room = liveDocument({ live: note({ id: "live" }) });
    // Each device goes on from its own last document and never takes in what the room made of it,
    // so every submission is based on stale content.
    let [desktop, phone] = [room, room];
    const type = (before: LiveDocument, text: string, updatedAt: number) => {
      const after = liveDocument({ live: { ...before.live, text, updatedAt } });
      room = reconcileStaleDocument(room, after, before);
      return after;
    };
    for (let typed = 1; typed <= 5; typed++) {
      desktop = type(desktop, "abcde".slice(0, typed), typed);
      phone = type(phone, "12345".slice(0, typed), typed);
    }
    // In the last round "abcde" from time 5 beats the phone's "1234" from time 4, which stays in
    // the phone's pin. Then "12345" comes in, also from time 5, and wins the tie as the incoming
    // text, so "abcde" goes to the desktop's pin. The earlier stages "a" to "abcd" have left no
    // pins of their own.
    expect(texts(room)).toEqual(["12345", "abcde", "1234"]);
  });

  test("a full board takes no conflict pin, or the whole submission would be refused", () => {
    const pins = Array.from({ length: 2000 }, (_, index) => note({ id: `p${index}` }));
    const [start, ours, theirs] = ["", "ours", "theirs"].map((text) =>
      liveDocument({ live: note({ id: "live", text }), pins }),
    );
    // Both sides rewrote the same empty text, which would normally leave a conflict pin. Here that
    // would be number 2001.
    expect(reconcileStaleDocument(ours!, theirs!, start!).pins).toHaveLength(2000);
  });

  test("an edit survives that the other device made while the note changed places with the live one", () => {
    // The incoming side only swaps the two notes, and the current side only edits the pin. The
    // result needs the places of the one and the text of the other, matched by note id.
    const exchanged = { ...base, live: pin, pins: [live] };
    const merged = reconcileStaleDocument({ ...base, pins: [edited] }, exchanged, base);
    expect(texts(merged)).toEqual(["pin edited", "note"]);

    // Here the edit is made in the live place, while the incoming side has the same note among its
    // pins again and a new live note.
    const editing = liveDocument({ live: edited, pins: [live] });
    const next = liveDocument({ live: note({ id: "next", text: "next" }), pins: [live, pin] });
    expect(texts(reconcileStaleDocument(editing, next, base))).toEqual(["next", "note", "pin edited"]);
  });

  // Seconds and deadline, which belong together: a merge takes both from one side and never mixes
  // them.
  type Timer = [LiveDocument["autoClearSeconds"], number | null];
  test.each<[string, Timer, Timer, Timer]>([
    ["the current side's change", [30, 9], [15, 5], [30, 9]],
    ["the incoming side's change", [15, 5], [15, 8], [15, 8]],
    ["off by the incoming side", [30, 9], [0, null], [0, null]],
    ["off by the current side", [0, null], [30, 9], [0, null]],
    ["the incoming of two changes", [30, 9], [60, 8], [60, 8]],
  ])("timer: %s", (_, ours, theirs, merged) => {
    // The base is 15 seconds with deadline 5. A new deadline alone, as in 15 and 8, counts as a
    // change, and switching off wins over a change on either side.
    const timed = ([autoClearSeconds, autoClearDeadline]: Timer) => ({
      ...base,
      autoClearSeconds,
      autoClearDeadline,
    });
    expect(reconcileStaleDocument(timed(ours), timed(theirs), timed([15, 5]))).toMatchObject(timed(merged));
  });
});

test.each<[number, number | null, number, number | null]>([
  [0, 5, 0, null],
  [20, 5, 0, null],
  [30, Number.POSITIVE_INFINITY, 30, null],
  [30, 5, 30, 5],
])("timer of %s seconds with deadline %s", (seconds, deadline, normalSeconds, normalDeadline) => {
  // The cast is needed for seconds that the type doesn't allow. With 20 the timer goes off
  // altogether, whereas an infinite deadline costs only the deadline and leaves the 30 seconds.
  const timed = (autoClearSeconds: number, autoClearDeadline: number | null) =>
    ({ ...liveDocument({ live: note() }), autoClearSeconds, autoClearDeadline }) as LiveDocument;
  expect(normalizeTimerOff(timed(seconds, deadline))).toStrictEqual(timed(normalSeconds, normalDeadline));
});
