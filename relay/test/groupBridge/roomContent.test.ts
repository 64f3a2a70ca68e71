/*
 * Checks how a room's content is joined with its group's when both may have changed, and how notes
 * are found again after their ids have changed. The joins take the group's content, the room's and
 * the base, which is the state both started from, or null if there is none. What differs from the
 * base counts as written or deleted since. The later tests build group replicas, import them into
 * one another and ask which id a note has now.
 */
import {
  createManualDeleteHistoryEntry,
  EMPTY_DOCUMENT,
  findNewNoteId,
  findSeen,
  mergeAutoDeletedNotes,
  type RichText,
  Runs,
} from "@vantorel/protocol";
import {
  createGroupDocumentReplica,
  forkGroupDocumentReplica,
  type GroupDocumentImportMapping,
  importGroupDocumentReplicas,
  mapGroupDocumentImportedId,
  materializeGroupDocumentReplica,
} from "@vantorel/protocol/group";
import { expect, test } from "vitest";
import {
  findPresentIds,
  joinRoomContent,
  type RoomContent,
  renameContent,
} from "../../src/groupBridge/roomContent.js";

test("words that have no space beside the group's, nor on a full board, come first in the history, once", () => {
  const empty = EMPTY_DOCUMENT(1);
  const pins = Array.from({ length: 2000 }, (_, index) => ({ ...empty.live, id: `p${index}`, text: "Milk" }));
  const write = (text: string, updatedAt: number): RoomContent => {
    const live = { ...empty.live, text, updatedAt };
    return { document: { ...empty, active: live, live, pins }, history: [], deletedPinIds: [] };
  };
  // Both grew from the base "Milk", one behind it and one before it. Put together they would have
  // 1,000,004 letters, and the 2000 pins leave no place for a note of its own.
  const [ours, theirs] = [`Milk${"b".repeat(500_000)}`, `${"c".repeat(500_000)}Milk`];
  const [base, room] = [write("Milk", 1), write(ours, 8)];
  // Whatever others have deleted since, by whatever clock.
  const history = Array.from({ length: 10 }, (_, index) =>
    createManualDeleteHistoryEntry({ ...empty.live, id: `${index}` }, "default", 2000),
  );
  const joined = joinRoomContent({ ...write(theirs, 9), history }, room, base)!;
  expect(joined.document.live.text).toBe(theirs);
  // Compared to a boolean, so that a failure doesn't print half a million letters. The second list
  // is what comes out when the ten deletions of others are merged in again.
  for (const entries of [joined.history, mergeAutoDeletedNotes(history, joined.history)])
    expect(entries[0]!.note.text === ours).toBe(true);
  // Joining the same room and base once more must not add a second entry.
  expect(joinRoomContent(joined, room, base)!.history).toEqual(joined.history);
});

/**
 * Active and live are one object in the result, so a change to the live note's fields shows in
 * both.
 */
const write = (id: string, text: string, deletedPinIds: string[] = []): RoomContent => {
  const { live, ...document } = EMPTY_DOCUMENT(1);
  const note = { ...live, id, text };
  return { document: { ...document, active: note, live: note }, history: [], deletedPinIds };
};

test("what was begun in an empty live note is a pin beside another group's live note, however far it has come", () => {
  // The first join finds "T" written since the empty base and has to keep it beside "Milk". The
  // second one has "T" as its base and must let that pin grow to "Tea", not add another.
  const first = joinRoomContent(write("theirs", "Milk"), write("ours", "T"), write("ours", ""))!;
  const { document } = joinRoomContent(first, write("ours", "Tea"), write("ours", "T"))!;
  expect([document.live, ...document.pins].map(({ id, text }) => [id, text])).toEqual([
    ["theirs", "Milk"],
    ["ours", "Tea"],
  ]);
});

test("a word that had reached the group before a kill is there once, whatever letters it has in common with others", () => {
  type Part = [author: string, first: number, text: string];
  const writeParts = (...parts: Part[]): RoomContent => {
    // A letter is known by its author and number, and a run numbers its letters upwards from
    // first.
    const runs = Runs.of(parts.map(([author, first, { length }]) => ({ author, first, length })));
    const letters = new Map([["live", { ground: "", runs, seen: findSeen(runs) }]]);
    return { ...write("live", parts.map(([, , text]) => text).join("")), letters };
  };
  const base = writeParts(["a", 0, "x to "]);
  const room = writeParts(["a", 0, "x to "], ["b", 0, "two "]);
  // The text "x to " has the letters 0 to 4 of a. Here "milk " stands after letter 1, so "to "
  // goes on at 2. The word of b has the same letters as in the room and must not come twice,
  // although "to " and "two " look alike.
  const group = writeParts(["a", 0, "x "], ["c", 0, "milk "], ["a", 2, "to "], ["b", 0, "two "]);
  expect(joinRoomContent(group, room, base)!.document.live.text).toBe("x milk to two ");
});

test.each(["group", "room"])(
  "bold that is taken away in the %s alone is gone, whatever both have typed",
  (plain) => {
    const bold: RichText = {
      version: 1,
      ranges: [{ start: 0, end: 4, marks: { bold: true } }],
      paragraphs: [],
    };
    // The bold covers the four letters of "Milk" and never the author's sign. The base is bold,
    // and so is one of the two sides.
    const type = (author: string, isPlain: boolean): RoomContent => {
      const { document, ...content } = write("live", `Milk${author}`);
      const live = { ...document.live, ...(!isPlain && { richText: bold }) };
      const runs = Runs.of([
        { author: "live", first: 0, length: 4 },
        { author, first: 0, length: author.length },
      ]);
      const letters = new Map([["live", { ground: "live", runs, seen: findSeen(runs) }]]);
      return { ...content, document: { ...document, active: live, live }, letters };
    };
    const joined = joinRoomContent(
      type("!", plain === "group"),
      type("?", plain === "room"),
      type("", false),
    )!;
    // Either order of the two signs will do, as both were typed at the same place.
    expect(joined.document.live).toMatchObject({ text: expect.stringMatching(/^Milk(!\?|\?!)$/) });
    expect(joined.document.live.richText).toBeUndefined();
  },
);

test("a note that the group has deleted while somebody wrote in it stays as a pin", () => {
  // The group has gone on to another live note and lists "ours" as deleted.
  const group = write("next", "", ["ours"]);
  const join = (text: string) => joinRoomContent(group, write("ours", text), write("ours", "Milk"))!;
  const { document, history } = join("Milk, bread");
  expect([document.live.text, document.pins.map(({ text }) => text), history]).toEqual([
    "",
    ["Milk, bread"],
    [],
  ]);
  // Unchanged since the base, so the deletion holds and nothing is kept.
  expect(join("Milk")).toMatchObject({ document: { pins: [] }, history: [] });
});

test("so does one that the room has deleted without having seen what others wrote in it", () => {
  const room = write("next", "", ["ours"]);
  // The same with the sides exchanged: here the group's text is what has grown past the base.
  const join = (text: string) => joinRoomContent(write("ours", text), room, write("ours", "Milk"))!.document;
  expect(join("Milk, bread").pins.map(({ text }) => text)).toEqual(["Milk, bread"]);
  expect(join("Milk").pins).toEqual([]);
});

test("nor does it go where another note has its next id already", () => {
  const group = write("ours", "Milk, bread");
  // Gives "Tea" the very id that is proposed for "ours" when the callback says yes to everything.
  // The kept note has to get yet another one, or one of the two would be lost.
  const other = { ...group.document.live, id: findNewNoteId("ours", () => true), text: "Tea" };
  const joined = joinRoomContent(
    { ...group, document: { ...group.document, pins: [other] } },
    write("next", "", ["ours"]),
    write("ours", "Milk"),
  )!;
  expect(joined.document.pins.map(({ text }) => text).sort()).toEqual(["Milk, bread", "Tea"]);
});

test("a note that somebody began anew under its former id stays beside the one that has another by now", () => {
  const { document, ...content } = write("live", "");
  const pins = [
    { ...document.live, id: "present", text: "Milk" },
    { ...document.live, id: "former", text: "Tea" },
  ];
  // Leads "former" to "present", but both are pins here. Renaming would leave two notes with one
  // id.
  const findId = (id: string) => (id === "former" ? "present" : id);
  const ids = { noteId: findId, entryId: findId };
  const renamed = renameContent({ ...content, document: { ...document, pins } }, ids);
  expect(renamed.document.pins).toEqual(pins);
});

test("a former id leads to the note that people see, not to the empty one that another group had under that id", () => {
  const importFrom = (sourceGroupId: string): GroupDocumentImportMapping => ({
    sourceGroupId,
    targetGroupId: "now",
    steps: [{ sourceGroupId, targetGroupId: "now", remap: true }],
  });
  // Both groups had a note with the id "note", and each import turns it into a different id in the
  // present group.
  const imports = [importFrom("second"), importFrom("first")];
  const [shown, hidden] = imports.map((mapping) => mapGroupDocumentImportedId(mapping, "note")) as [
    string,
    string,
  ];
  const group = write(shown, "Milk");
  const replica = createGroupDocumentReplica("now", write(hidden, "").document);
  expect(findPresentIds(group, replica, imports).noteId("note")).toBe(shown);
  // When the group's content shows neither of the two, the one that the replica holds is the
  // answer.
  expect(findPresentIds(write("live", ""), replica, imports).noteId("note")).toBe(hidden);
});

test("a note is found by its first id when somebody comes back who had taken it along under another one", () => {
  const stayed = createGroupDocumentReplica("now", write("live", "Milk").document);
  const { state: taken } = forkGroupDocumentReplica(stayed, "other");
  // The same note comes in twice, from the group and from its fork. The text must still be "Milk"
  // once, under a new id.
  const { state: replica } = importGroupDocumentReplicas("now", [stayed, taken]);
  const group = materializeGroupDocumentReplica(replica);
  expect(group.document.live).toMatchObject({ id: expect.not.stringMatching("live"), text: "Milk" });
  // No imports are given, so the way from the first id to the present one must come from the
  // replica itself.
  expect(findPresentIds(group, replica, []).noteId("live")).toBe(group.document.live.id);
});

test("who wrote on in the middle of a note while a group removed this computer goes on in that note", () => {
  const group = write("live", "Oat and rye");
  const room = write("live", "Oat, barley and rye");
  room.document.live.updatedAt = 9;
  // Without a base nothing tells who wrote what. The room's text has to go on in the same note and
  // not become a pin beside it.
  const { live, pins } = joinRoomContent(group, room, null)!.document;
  expect([live.text, pins]).toEqual(["Oat, barley and rye", []]);
});
