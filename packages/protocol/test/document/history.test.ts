/*
 * Follows a note through its deletion history: the timer clears it into an entry, lists of entries
 * are merged down to ten, pins without a place are archived, and an entry is restored or deleted.
 * Entries are built by hand or come from the functions under test, whose results are then fed to
 * the next function, as when a homeless pin is restored and deleted again. Functions that may find
 * nothing to do answer null, which differs from an unchanged or empty list. Merging has to be
 * independent of the device it runs on, so ties are checked as closely as the normal order.
 */
import { describe, expect, test } from "vitest";
import { archiveHomelessNotes } from "../../src/editing/homelessNotes.js";
import {
  cloneNuvrelNote,
  createManualDeleteHistoryEntry,
  deleteAutoDeletedHistoryEntry,
  expireAutoClear,
  isValidAutoDeletedNoteForSync,
  isValidLiveDocument,
  mergeAutoDeletedNotes,
  restoreAutoDeletedHistory,
} from "../../src/index.js";
import { asset, note, path } from "../note/samples.js";
import { historyEntry, liveDocument } from "./samples.js";

describe("expiry", () => {
  // The explicit undefined for layout matters because toStrictEqual tells a missing key from an
  // undefined one, so clearing, archiving and cloning must all carry the key along.
  const written = note({
    id: "live",
    text: "a",
    createdByClientId: "me",
    drawings: [path()],
    layout: undefined,
  });
  const due = (fields: object = {}) =>
    liveDocument({
      live: written,
      defaultColor: "pink",
      autoClearSeconds: 15,
      autoClearDeadline: 100,
      ...fields,
    });

  // The columns after the name are the changed fields, the deadline the caller was waiting for,
  // and the present time. The caller's deadline must equal the document's, so a timer that was set
  // for an older deadline cannot clear a note that has been given a new one. Even a matching
  // deadline that has passed does nothing while the active note has an upload running.
  test.each<[string, object, number, number]>([
    ["one millisecond early", {}, 100, 99],
    ["for another deadline", {}, 101, 200],
    ["without a deadline", { autoClearDeadline: null }, null as never, 200],
    [
      "during an upload",
      { active: note({ text: "\uFFFC", attachments: [asset({ uploadingDeviceId: "phone" })] }) },
      100,
      200,
    ],
  ])("nothing happens %s", (_, fields, deadline, now) => {
    expect(expireAutoClear(due(fields), deadline, now)).toBeNull();
  });

  test("at its deadline the live note moves into the history and belongs to nobody", () => {
    const document = due();
    const before = cloneNuvrelNote(written);
    // The deadline itself already counts as due: both the deadline and the time are 100.
    const { document: cleared, historyEntry: entry } = expireAutoClear(document, 100, 100)!;
    // The creator is taken out here, and toStrictEqual then demands that the cleared note lacks
    // the key altogether rather than holding undefined.
    const { createdByClientId: _, ...kept } = written;
    expect(cleared).toStrictEqual({
      ...document,
      active: { ...kept, text: "", drawings: [], updatedAt: 100 },
      live: cleared.active,
      autoClearDeadline: null,
    });
    // The archived note is given the default colour "pink" because it has none of its own. It
    // keeps its creator, unlike the emptied live note.
    expect(entry).toStrictEqual({
      id: "auto-delete:live:100",
      note: { ...written, color: "pink" },
      deletedAt: 100,
      autoClearSeconds: 15,
      deletionReason: "timer",
    });
    // Removing a point from the archived drawing must leave the original as it was, which holds
    // only if drawings and their points were copied deeply.
    entry!.note.drawings[0]!.points.pop();
    expect(written).toStrictEqual(before);
  });

  test("an open saved pin is cleared in its place and keeps its creator", () => {
    const pin = note({ text: "a", createdByClientId: "me" });
    const { document } = expireAutoClear(due({ active: pin, pins: [note({ id: "b" }), pin] }), 100, 100)!;
    expect(document.pins.map(({ text }) => text)).toEqual(["", ""]);
    // Active note and pin must be one object after clearing, not two equal ones. The live note was
    // not open, so it is handed on untouched.
    expect(document.pins[1]).toBe(document.active);
    expect(document.active.createdByClientId).toBe("me");
    expect(document.live).toBe(written);
  });

  test("a note without content only loses its deadline", () => {
    // Blank text counts as no content. The document keeps that text, and no entry is made.
    const document = due({ live: note({ id: "live", text: " \n" }) });
    expect(expireAutoClear(document, 100, 100)).toEqual({
      document: { ...document, autoClearDeadline: null },
      historyEntry: null,
    });
  });

  test("a note under the longest id can be archived as well", () => {
    // Joined in the form seen above, the id would have 12 + 128 + 1 + 13 = 154 characters.
    const { historyEntry: entry } = expireAutoClear(
      due({ live: { ...written, id: "n".repeat(128) }, autoClearDeadline: 1_700_000_000_000 }),
      1_700_000_000_000,
      1_700_000_000_000,
    )!;
    expect(isValidAutoDeletedNoteForSync(entry)).toBe(true);
  });
});

test("merged history holds the ten newest, of one id the latest, of equally late ones the first", () => {
  const first = [historyEntry("a", 5), historyEntry("b", 1)];
  const second = [historyEntry("a", 5), historyEntry("b", 7)];
  expect(mergeAutoDeletedNotes(first, second)).toEqual([second[1], first[0]]);
  // The two entries "a" are equal in content, so the comparison above cannot tell which was kept.
  // Identity shows that it was the one from the first list.
  expect(mergeAutoDeletedNotes(first, second)[1]).toBe(first[0]);
  // Times run from 0 to 10. The oldest, h0, falls out and the others come newest first.
  const eleven = Array.from({ length: 11 }, (_, index) => historyEntry(`h${index}`, index));
  expect(mergeAutoDeletedNotes(eleven)).toEqual(eleven.slice(1).reverse());
});

test("of more entries of one time than the history keeps, every device keeps those that were written last", () => {
  // The deletion times are equal, so the notes' updatedAt decides, running from 20 down to 11. The
  // ids run from h9 down to h0, so sorting by ascending id would give a different result.
  const together = Array.from({ length: 10 }, (_, index) =>
    historyEntry(`h${9 - index}`, 1, note({ updatedAt: 20 - index })),
  );
  // One later entry leaves nine places, which go to updatedAt 20 to 12. The entry with 11 is
  // dropped.
  const kept = [historyEntry("later", 2), ...together.slice(0, 9)];
  expect(mergeAutoDeletedNotes([kept[0]!], together)).toEqual(kept);
  // Lists swapped and one of them reversed must give the same history, or two devices that merge
  // in different orders would drift apart.
  expect(mergeAutoDeletedNotes(together.toReversed(), [kept[0]!])).toEqual(kept);
});

test("whoever makes room on a full board pushes nothing out of the history that had no place there, and still finds what he has deleted", () => {
  const homeless = archiveHomelessNotes(
    [],
    Array.from({ length: 6 }, (_, index) => note({ id: `h${index}`, text: `${index}` })),
  );
  const deleted = Array.from({ length: 14 }, (_, index) => historyEntry(`d${index}`, 100 + index));
  // Archived homeless notes are shown by their text and the others by their id, which makes the
  // mixed order readable in one list.
  const texts = mergeAutoDeletedNotes(deleted, homeless).map(({ id, note }) =>
    homeless.some((entry) => entry.id === id) ? note.text : id,
  );
  // The ten places are split evenly here: five for the latest deletions, d13 to d9, and five for
  // the homeless notes, of which the first archived, "0", is dropped. Sorting by time alone could
  // let one kind push out the other.
  expect(texts).toEqual(["d13", "d12", "d11", "d10", "d9", "5", "4", "3", "2", "1"]);
});

test("a pin that came back from there and is then deleted by hand makes way for newer ones like any other", () => {
  const homeless = archiveHomelessNotes([], [note({ text: "old" })]);
  const { restoredNote } = restoreAutoDeletedHistory(liveDocument(), homeless, homeless[0]!.id)!;
  // Deletion by hand makes an ordinary entry at time 1. Ten entries at time 2 fill the history, so
  // it must not keep the protected place that it had as a homeless note.
  const deleted = createManualDeleteHistoryEntry(restoredNote, "default", 1);
  const later = Array.from({ length: 10 }, (_, index) => historyEntry(`${index}`, 2));
  expect(mergeAutoDeletedNotes([deleted], later)).not.toContain(deleted);
});

test("what had no place on a full board is taken by every device, also behind a deletion at the end of time", () => {
  // The existing entry already has the largest safe integer as its time, so a place behind it
  // cannot be had by simply counting on. Both entries must remain and pass the check for sync.
  const homeless = archiveHomelessNotes(
    [historyEntry("last", Number.MAX_SAFE_INTEGER)],
    [note({ text: "a" })],
  );
  expect(homeless).toHaveLength(2);
  expect(homeless.filter((entry) => !isValidAutoDeletedNoteForSync(entry))).toEqual([]);
});

describe("restoring", () => {
  const history = [historyEntry("h", 1, note({ id: "n", text: "back" })), historyEntry("other", 1)];

  test("puts the pin first and opens the live note", () => {
    const pin = note({ id: "p" });
    // The fourth argument is a wanted id and the fifth the time of restoring. With no wanted id,
    // the note's own id "n" is kept because it is free.
    const restored = restoreAutoDeletedHistory(
      liveDocument({ active: pin, pins: [pin] }),
      history,
      "h",
      undefined,
      9,
    )!;
    expect(restored.restoredNote).toEqual(note({ id: "n", text: "back", updatedAt: 9 }));
    // The expected document names no active note, so it opens the live note, although the pin "p"
    // was open before.
    expect(restored.document).toEqual(liveDocument({ pins: [restored.restoredNote, pin] }));
    expect(restored.autoDeletedNotes).toEqual([history[1]]);
  });

  // The wanted id is tried if there is one, otherwise the note's own. A fresh id starting with
  // "note-" replaces it when a pin already has it. In the last case "p" is taken but "w" is
  // wanted, so "w" stands.
  test.each([
    ["its own id", "n", undefined, /^note-/],
    ["the wanted id", "w", "w", /^note-/],
    ["another id", "p", "w", /^w$/],
  ])("gives a fresh id only where %s is taken", (_, taken, wanted, id) => {
    const document = liveDocument({ pins: [note({ id: taken })] });
    expect(restoreAutoDeletedHistory(document, history, "h", wanted)!.restoredNote.id).toMatch(id);
  });

  test("changes nothing for an unknown entry or a full board", () => {
    expect(restoreAutoDeletedHistory(liveDocument(), history, "gone")).toBeNull();
    const full = liveDocument({
      pins: Array.from({ length: 2000 }, (_, index) => note({ id: `p${index}` })),
    });
    // Shows that 2000 pins are still allowed, so the null below comes from the lack of room for
    // one more and not from an invalid document.
    expect(isValidLiveDocument(full)).toBe(true);
    expect(restoreAutoDeletedHistory(full, history, "h")).toBeNull();
  });
});

test("deleting from the history tells an unknown entry apart", () => {
  const history = [historyEntry("a", 2), historyEntry("b", 1)];
  expect(deleteAutoDeletedHistoryEntry(history, "a")).toEqual([history[1]]);
  // Null means that there was no such entry. Removing the last remaining one is a different
  // outcome and must stay distinguishable.
  expect(deleteAutoDeletedHistoryEntry(history, "c")).toBeNull();
});
