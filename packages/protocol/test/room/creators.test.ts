/*
 * Checks that a note's creator is settled from what the room knows or from the sending client,
 * "me", and not from what the incoming document claims. The tables give the note before and after
 * a change and the creator that must come out, where undefined stands for none. Live notes, pins,
 * the open note and archived notes follow rules of their own.
 */
import { describe, expect, test } from "vitest";
import {
  applyArchivedNoteCreatorOwnership,
  applyCreatorOwnership,
  type NuvrelNote,
  withCreator,
} from "../../src/index.js";
import { historyEntry, liveDocument } from "../document/samples.js";
import { note } from "../note/samples.js";

const live = (text: string, creator?: string) => withCreator(note({ id: "live", text }), creator);
const pin = (text: string, creator?: string, id = "p") => withCreator(note({ id, text }), creator);

describe("whatever a client claims, the creator", () => {
  // A creator known before stays even if the text was empty, so the second row expects "first"
  // although "me" sends the change. Only without a known one does the sender count, and a note
  // that ends up empty has no creator.
  test.each<[string, NuvrelNote, NuvrelNote, string | undefined]>([
    ["of a live note stays", live("a", "first"), live("ab", "forged"), "first"],
    ["of a live note that was empty is who fills it", live("", "first"), live("a"), "first"],
    ["of an untouched live note is who fills it", live(""), live("a", "forged"), "me"],
    ["of an emptied live note is nobody", live("a", "first"), live("", "first"), undefined],
    ["of an old live note without one is who sends it", live("a"), live("a"), "me"],
  ])("%s", (_, before, next, creator) => {
    const settled = applyCreatorOwnership(liveDocument({ live: before }), liveDocument({ live: next }), "me");
    // The strict comparison also tells an absent field from one that is undefined, so having no
    // creator must look just as withCreator leaves it.
    expect(settled.live).toStrictEqual(withCreator(next, creator));
    expect(settled.active).toBe(settled.live);
  });

  // A known pin without a creator isn't credited to whoever edits it next. The last pin bears the
  // id "live", which was the live note's in the known document, and so takes over "author".
  test.each<[string, NuvrelNote[], NuvrelNote, string | undefined]>([
    ["of a pin stays", [pin("a", "first")], pin("", "forged"), "first"],
    ["of a pin without one stays unknown", [pin("")], pin("a", "forged"), undefined],
    ["of a new pin is who wrote it", [], pin("a", "forged"), "me"],
    ["of a new empty pin is nobody", [], pin("", "forged"), undefined],
    ["of a pin saved from the live note is the live note's", [], pin("a", undefined, "live"), "author"],
  ])("%s", (_, before, next, creator) => {
    const known = liveDocument({ live: live("a", "author"), pins: before });
    const changed = liveDocument({ live: note({ id: "next" }), active: next, pins: [next] });
    const settled = applyCreatorOwnership(known, changed, "me");
    expect(settled.pins).toStrictEqual([withCreator(next, creator)]);
    expect(settled.active).toBe(settled.pins[0]);
  });

  // The incoming document gives the note as the open one, so its creator has to be found among the
  // pins that the room knew before.
  test.each<[string, NuvrelNote, string | undefined]>([
    ["an open note that the room knows", pin("a", "forged"), "first"],
    ["an open note that the room knows without a creator", pin("a", "forged", "plain"), undefined],
    ["an open note that is new", pin("a", "forged", "new"), "me"],
  ])("of %s", (_, active, creator) => {
    const before = liveDocument({ pins: [pin("a", "first"), pin("a", undefined, "plain")] });
    const settled = applyCreatorOwnership(before, liveDocument({ active }), "me");
    expect(settled.active).toStrictEqual(withCreator(active, creator));
  });
});

test("an archived note keeps the creator that the room knows", () => {
  const room = { document: liveDocument({ pins: [pin("a", "author")] }), autoDeletedNotes: [] };
  const archive = (archived: NuvrelNote) =>
    applyArchivedNoteCreatorOwnership(room, historyEntry("h", 1, archived), "me").note.createdByClientId;
  // A note that the room doesn't know goes to the sender if it has content, and to nobody if it is
  // empty.
  expect(archive(pin("a", "forged"))).toBe("author");
  expect(archive(pin("a", "forged", "new"))).toBe("me");
  expect(archive(pin("", "forged", "new"))).toBeUndefined();
  // Now the room knows the note "p" twice, as a pin by "author" and in an archived entry by
  // "earlier". The entry wins over the pin.
  const known = historyEntry("h", 1, pin("a", "earlier"));
  expect(
    applyArchivedNoteCreatorOwnership(
      { ...room, autoDeletedNotes: [known] },
      historyEntry("h", 2, pin("a")),
      "me",
    ).note.createdByClientId,
  ).toBe("earlier");
});
