/*
 * Checks that a window keeps following a note whose id or place changes under it: when its group
 * joins another one, when a phone restores, saves or deletes a note, and when the pin board still
 * writes under a former id. Each test starts from a connected window that shows one live note and
 * one pin, and then plays the relay's messages. The window's renamedNotes map leads from a former
 * id to the present one. Whether somebody is writing decides if the window stays in the note or
 * shows the shared live one.
 */
import { createManualDeleteHistoryEntry, newNoteIds, type PairingGroupState } from "@vantorel/protocol";
import { mapGroupDocumentImportedId } from "@vantorel/protocol/group";
import { beforeEach, expect, test, vi } from "vitest";
import { writeDocumentJournal } from "../../../src/storage/journalRecord.js";
import {
  documentJournalKey,
  PIN_BOARD_CLIENT_ID_KEY,
  pinBoardPositionsKey,
} from "../../../src/storage/storageKeys.js";
import { documentOf, note } from "../../support/notes.js";
import { TestWindow } from "./testWindow.js";

vi.spyOn(console, "debug").mockImplementation(() => {});

const steps = [{ sourceGroupId: "ours", targetGroupId: "theirs", remap: true }];
/**
 * Expected ids come from the protocol's own mapping, so the tests hold no copy of its format.
 */
const renamed = (id: string) =>
  mapGroupDocumentImportedId({ sourceGroupId: "ours", targetGroupId: "theirs", steps }, id);
const before = documentOf(note("live", "Bread"), [note("pin", "Milk")], { version: 5 });
/** The room's group has become part of another one, whose live note is everybody's now. */
const after = documentOf(
  note("their live", "Tea"),
  [note(renamed("pin"), "Milk"), note(renamed("live"), "Bread")],
  { version: 6 },
);

let window: TestWindow;
/**
 * Announces the new group without a document. The renamed notes come in a separate update
 * afterwards, so there is a moment in which the group is new and the ids are still the former
 * ones.
 */
const enterGroup = (groupId: string) =>
  window.receive({
    type: "group:updated",
    group: { ...window.state.group, groupId },
    updatedBy: "group:mesh",
  });
beforeEach(async () => {
  window = new TestWindow();
  // The group must be called "ours" before the first document arrives, as the mapping in steps
  // starts from that id.
  const group: PairingGroupState = { ...window.state.group, groupId: "ours" };
  await window.connect({ document: before, group });
});

test("whoever is writing stays in the note, whatever its id and place; others see the shared live note", () => {
  const { setEditing } = window.session.operations;
  setEditing(true);
  enterGroup("theirs");
  window.update(after, { updatedBy: "group:mesh" });
  // "Bread" was the live note and is now a pin with another id. Because of setEditing it stays
  // active, although the room's live note is "Tea".
  expect(window.state.document.active).toMatchObject({ id: renamed("live"), text: "Bread" });
  expect(window.state.renamedNotes.get("pin")).toBe(renamed("pin"));
});

test("a pin that a phone restores in the same moment is there once, and whoever writes in it stays there", () => {
  const entry = createManualDeleteHistoryEntry(note("deleted", "Tea"), "default", 1);
  window.receive({ type: "history:updated", autoDeletedNotes: [entry] });
  // The window restores the entry under an id of its own before it hears that the phone has
  // restored it as "theirs".
  const { id } = window.session.operations.restoreAutoDeletedNote(entry.id)!;
  const pins = [note("theirs", "Tea"), ...before.pins];
  window.receive({
    type: "history:restored",
    historyId: entry.id,
    restoredNoteId: "theirs",
    document: { ...before, pins, version: 6 },
    autoDeletedNotes: [],
    updatedBy: "phone",
  });
  expect(window.state.renamedNotes.get(id)).toBe("theirs");
  // The update sent to the relay is checked along with the screen. If it still held the window's
  // own copy, the pin would come back twice for everybody.
  const submitted = window.take("document:update").at(-1)!.document;
  for (const document of [window.state.document, submitted])
    expect(document.pins).toMatchObject(pins.map((pin) => ({ id: pin.id })));
});

/**
 * Plays two relay updates in a row: version 6 turns the live note into a pin and begins "next",
 * and version 7 deletes that pin. The callback runs between them, while the pin still exists and
 * is still the active note.
 */
const saveThenDelete = (betweenBoth = () => {}) => {
  window.session.operations.setEditing(true);
  window.update(documentOf(note("next"), [note("live", "Bread")], { version: 6 }), { updatedBy: "phone" });
  expect(window.state.document.active).toMatchObject({ id: "live", text: "Bread" });
  betweenBoth();
  const deletion = { updatedBy: "phone", deletedPinIds: ["live"] };
  window.update(documentOf(note("next"), [], { version: 7 }), deletion);
};

test("who is in the middle of a word when somebody else saves or deletes the note ends it there, and not in the next one", () => {
  saveThenDelete();
  const { active, pins } = window.state.document;
  // The deletion meets a note that is being written in, so its text goes on as a pin under a new
  // id. That id is recorded in renamedNotes, and the pin is sent to the relay once.
  expect(active).toMatchObject({ id: window.state.renamedNotes.get("live"), text: "Bread" });
  expect(pins).toEqual([active]);
  expect(window.take("document:update")).toMatchObject([{ document: { pins: [{ text: "Bread" }] } }]);
});

test("a saved note that somebody deletes soon after its last letter stays deleted", () => {
  saveThenDelete(() => window.session.operations.setEditing(false));
  // isWriting is still true for the rest of the five seconds, but editing has ended. The deletion
  // therefore holds, and no copy is made.
  expect(window.state.isWriting).toBe(true);
  expect(window.state.document).toMatchObject({ active: { id: "next" }, pins: [] });
});

test("whoever is writing in a pin that somebody deletes doesn't go on in another one that has its next id", () => {
  // This is the id that a copy of "pin" would get first. It already belongs to "Tea", so a rename
  // to it would put the writer into somebody else's note.
  const nextId = newNoteIds("pin").next().value;
  const pins = [...before.pins, note(nextId, "Tea")];
  window.update({ ...before, pins, version: 6 }, { updatedBy: "phone" });
  const deletion = { updatedBy: "phone", deletedPinIds: ["pin"] };
  window.update({ ...before, pins: pins.slice(1), version: 7 }, deletion);
  expect(window.state.renamedNotes.has("pin")).toBe(false);
});

test("a sentence ends five seconds after its last letter, also for who leaves the text in between", () => {
  const { setEditing } = window.session.operations;
  setEditing(true);
  window.clock.advance(4000);
  expect(window.state.isWriting).toBe(true);
  setEditing(false);
  // 4000 and 1000 ms make five seconds from the start of editing. Leaving the text neither ends
  // the sentence at once nor starts the time anew.
  window.clock.advance(1000);
  expect(window.state.isWriting).toBe(false);
});

test("who isn't writing sees the shared live note", () => {
  enterGroup("theirs");
  window.update(after, { updatedBy: "group:mesh" });
  expect(window.state.document.active.text).toBe("Tea");
});

test("the live note that a computer has cleared too early is still the same one", () => {
  // The new live note goes on from the old text, "Bread" to "Bread, eggs", and so counts as the
  // same note. The one after it doesn't continue that text, so "next" gets no successor.
  window.update(documentOf(note("next", "Bread, eggs"), before.pins, { version: 6 }), {
    updatedBy: "group:mesh",
  });
  expect(window.state.renamedNotes.get("live")).toBe("next");
  window.update(documentOf(note("last"), before.pins, { version: 7 }), { updatedBy: "group:mesh" });
  expect(window.state.renamedNotes.has("next")).toBe(false);
});

test("an open pin stays open, also where the new ids come with the next connection", async () => {
  const { setDocument } = window.session.operations;
  // The result of setDocument is returned as the relay's update, so the opened pin is confirmed
  // before the connection is lost.
  window.update(setDocument((document) => ({ ...document, active: document.pins[0]! })));
  window.lose();
  await window.connect({ document: after, group: { ...window.state.group, groupId: "theirs" } });
  expect(window.state.document.active).toMatchObject({ id: renamed("pin"), text: "Milk" });
});

// In the second case the group id stays "ours" while the pin's id changes, so the positions can't
// depend on a change of group alone.
test.each([
  ["the group has become part of another one", "theirs"],
  ["a removed computer has come back to it", "ours"],
])("the closed board finds its pins where they were when %s", (_, groupId) => {
  const key = pinBoardPositionsKey(window.state.code);
  window.storage.setItem(key, JSON.stringify({ pin: { left: 5, top: 6 }, gone: { left: 1, top: 2 } }));
  enterGroup(groupId);
  window.update(after, { updatedBy: "group:mesh" });
  expect(JSON.parse(window.storage.getItem(key)!)[renamed("pin")]).toEqual({ left: 5, top: 6 });
});

test("what the board wrote in a pin under its former id is joined with that pin", () => {
  enterGroup("theirs");
  window.update(after, { updatedBy: "group:mesh" });
  const boardId = window.storage.getItem(PIN_BOARD_CLIENT_ID_KEY)!;
  const write = (text: string, revision: number) => {
    // Writes the board's journal straight into the shared storage, based on the document with the
    // former ids. The second entry continues the first with a higher revision, and both must end
    // up in the renamed pin instead of adding another one.
    writeDocumentJournal(window.storage, documentJournalKey(window.state.code, boardId), {
      schemaVersion: 1,
      state: "pending",
      outbox: { baseDocument: before, document: { ...before, pins: [note("pin", text, { updatedAt: 9 })] } },
      deletedPinIds: [],
      revision,
      firstRevision: 1,
      awaitsPrimary: true,
    });
    window.clock.advance(200);
  };
  write("Milk and", 1);
  write("Milk and honey", 2);
  expect(window.state.document.pins.map(({ text }) => text)).toEqual(["Milk and honey", "Bread"]);
});
