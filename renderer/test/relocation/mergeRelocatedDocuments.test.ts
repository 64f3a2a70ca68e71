/*
 * Checks how two documents become one when rooms are joined. The merge takes the canonical
 * document first and the other second, and decides which note stays live and which text becomes a
 * pin. Several cases merge again or swap the sides, since a repeated merge must not pile up
 * copies. The last test fixes the form of a conflict copy's id.
 */
import { MAX_SYNC_PINS, type NuvrelNote } from "@vantorel/protocol";
import { describe, expect, it } from "vitest";
import { mergeRelocatedDocuments } from "../../src/relocation/mergeRelocatedDocuments.js";
import { relocatedConflictCopy, relocationConflictHash } from "../../src/relocation/relocatedNotes.js";
import { documentOf, note } from "../support/notes.js";

describe("documents of two rooms in one", () => {
  const green = { color: "green" } as const;
  // `live` is the text expected in the live note after the merge, and `copies` are the texts of
  // the pins beside it.
  const cases: [rule: string, canonical: NuvrelNote, shadow: NuvrelNote, live: string, copies: string[]][] = [
    ["a continued note wins", note("a", "one"), note("a", "one two"), "one two", []],
    ["an earlier state adds nothing", note("a", "one two"), note("a", "one"), "one two", []],
    ["another colour is kept beside it", note("a", "one"), note("a", "one two", green), "one", ["one two"]],
    ["different texts are both kept", note("a", "one"), note("b", "two"), "one", ["two"]],
    ["an empty note gives way", note("a"), note("b", "two"), "two", []],
  ];
  it.each(cases)("%s", (_rule, canonical, shadow, live, copies) => {
    const other = documentOf(shadow, [], { defaultColor: "blue" });
    const merged = mergeRelocatedDocuments(documentOf(canonical), other);
    expect(merged.live.text).toBe(live);
    expect(merged.pins.map(({ text }) => text)).toEqual(copies);
    // A move that is cut off may merge the same document again. The second pass has to find its
    // own earlier result and add nothing.
    expect(mergeRelocatedDocuments(merged, other)).toEqual(merged);
  });

  it("goes on writing in the pin that a live note has become on the other side", () => {
    const saved = documentOf(note("new", "next"), [note("a", "one", green)]);
    const written = documentOf(note("a", "one and more", { updatedAt: 2 }));
    // Both orders have to give the same result: the longer text and later time from the live side,
    // the green from the pin.
    for (const merged of [mergeRelocatedDocuments(saved, written), mergeRelocatedDocuments(written, saved)]) {
      expect(merged.live.text).toBe("next");
      expect(merged.pins).toEqual([note("a", "one and more", { ...green, updatedAt: 2 })]);
    }
  });

  it("keeps both notes when each side has saved the other's live note", () => {
    const left = documentOf(note("a", "one"), [note("b", "two")]);
    const right = documentOf(note("b", "two"), [note("a", "one")]);
    const merged = mergeRelocatedDocuments(left, right);
    // Each note is live on one side and a pin on the other. The first document's live note stays
    // live, so "b" has to remain as a pin.
    expect(merged.live.id).toBe("a");
    expect(merged.pins.map(({ text }) => text).sort()).toEqual(["one", "two"]);
  });

  it("keeps the earlier copy of a conflict that someone has rewritten, and the new one too", () => {
    const canonical = documentOf(note("a", "one"));
    const shadow = documentOf(note("b", "two"));
    const first = mergeRelocatedDocuments(canonical, shadow);
    // The copy keeps its id but no longer holds the shadow's text. Merging the shadow again must
    // neither overwrite "rewritten" nor take it for "two", so a second copy appears.
    const rewritten = { ...first, pins: [{ ...first.pins[0]!, text: "rewritten" }] };
    const merged = mergeRelocatedDocuments(rewritten, shadow);
    expect(merged.pins.map(({ text }) => text)).toEqual(["rewritten", "two"]);
  });

  it("turns the timer off where one side has, and refuses more pins than a document holds", () => {
    const running = { autoClearSeconds: 30, autoClearDeadline: 5 } as const;
    const off = { autoClearSeconds: 0, autoClearDeadline: null } as const;
    const canonical = documentOf(note("a", "one"), [], running);
    // Off wins although the canonical side has a running timer, and the deadline goes with it.
    expect(mergeRelocatedDocuments(canonical, documentOf(note("a"), [], off))).toMatchObject(off);

    const pins = Array.from({ length: MAX_SYNC_PINS }, (_, index) => note(`pin-${index}`, "full"));
    // Without a third argument there is nowhere to put a surplus note, so one pin above the limit
    // makes the merge throw.
    expect(() =>
      mergeRelocatedDocuments(documentOf(note("a"), pins), documentOf(note("a"), [note("one more", "x")])),
    ).toThrow("Relocated document exceeds the safe Pin limit.");
  });

  it("keeps a conflict elsewhere when the board is full", () => {
    const pins = Array.from({ length: MAX_SYNC_PINS }, (_, index) => note(`pin-${index}`, "full"));
    const elsewhere: string[] = [];
    const [here, there] = [documentOf(note("a", "one"), pins), documentOf(note("b", "two"))];
    // With a callback the note that doesn't fit is handed over instead, and the full board keeps
    // its pins as they were.
    const merged = mergeRelocatedDocuments(here, there, ({ text }) => elsewhere.push(text));
    expect([merged.live.text, merged.pins, elsewhere]).toEqual(["one", pins, ["two"]]);
  });
});

it("derives a conflict copy's id from the note", () => {
  // The id has to come out the same on each run, so the hash is held to fixed results, the empty
  // text included.
  expect(relocationConflictHash("")).toBe("811c9dc5");
  expect(relocationConflictHash("a")).toBe("e40c292c");
  const copy = relocatedConflictCopy(note("x".repeat(100), "text"), "pink");
  expect(copy).toMatchObject({ text: "text", color: "pink" });
  // Only 80 of the note id's 100 characters go into the new id, followed by eight hex digits.
  expect(copy.id).toMatch(/^relocated-conflict:x{80}:[0-9a-f]{8}$/);
});
