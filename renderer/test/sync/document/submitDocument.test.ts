/*
 * Checks what a window sends the relay after it has worked without a connection, restarted, or
 * taken over the pin board's changes. Most tests open a state from an acknowledged journal, change
 * it, give it a snapshot and look at what `submitDocument` returns; before the snapshot, changes
 * are only gathered. State functions return a new state, so their result has to be carried on.
 * Some tests send the journal through storage to show that what it must remember survives a
 * restart.
 */
import { type LiveDocument, SharedDocuments } from "@vantorel/protocol";
import { expect, test } from "vitest";
import { readDocumentJournal, writeDocumentJournal } from "../../../src/storage/journalRecord.js";
import { createJournal, type DocumentState, openDocument } from "../../../src/sync/document/documentState.js";
import { clearDueNote, editDocument } from "../../../src/sync/document/editDocument.js";
import { takeOverBoard } from "../../../src/sync/document/otherWindow.js";
import { receiveDocument, receiveSnapshot } from "../../../src/sync/document/receiveDocument.js";
import { submitDocument } from "../../../src/sync/document/submitDocument.js";
import { MemoryStorage } from "../../support/memoryStorage.js";
import { documentOf, note } from "../../support/notes.js";

/**
 * What the relay has confirmed at the start: version 5, the live note "Milk" and a timer that is
 * due at 9.
 */
const room = documentOf(note("live", "Milk"), [], { version: 5, autoClearSeconds: 15, autoClearDeadline: 9 });
const edit = (state: DocumentState, changes: Partial<LiveDocument>) =>
  editDocument(state, { ...state.document, ...changes })!;
/**
 * The live note becomes a pin under its old id, and an empty note takes its place. That is why
 * deleting the pin later concerns the id "live".
 */
const save = (state: DocumentState) => {
  const live = note("next", "");
  return edit(state, { active: live, live, pins: [state.document.live], autoClearDeadline: null });
};

// Only the note that was saved and then deleted is named. One that is merely missing from the live
// place isn't: it is a pin now, or the timer cleared it.
test.each<[string, (state: DocumentState) => DocumentState, string[]]>([
  ["saved as a pin that was deleted", (state) => edit(save(state), { pins: [] }), ["live"]],
  ["only saved", save, []],
  // Others may have saved it meanwhile.
  ["cleared by the timer", (state) => clearDueNote(state, 9, 9)!.state, []],
])("after a restart, a live note that was %s without a connection is named as such", (_, change, deleted) => {
  const storage = new MemoryStorage();
  const journal = { schemaVersion: 1, state: "acknowledged", document: room, deletedPinIds: [] } as const;
  // Writing and reading the journal stands for the restart: the deletion can be told afterwards
  // only if the journal holds it.
  writeDocumentJournal(storage, "key", createJournal(change(openDocument({ role: "primary", journal })))!);
  const reopened = openDocument({ role: "primary", journal: readDocumentJournal(storage, "key") });
  // The relay still has "Milk" as its live note, so without the named id the deletion would look
  // like something the window hadn't heard of.
  const connected = receiveSnapshot(reopened, { document: room, deletedPinIds: [] });
  expect(submitDocument(connected)?.submissions[0]?.deletedPinIds).toEqual(deleted);
});

// Saving and deleting happen in different windows, or both on the board. The main window has to
// put the two together from the board's journal.
test.each<[string, (state: DocumentState) => DocumentState, (state: DocumentState) => DocumentState]>([
  ["saved in the main window", save, (board) => edit(board, { pins: [] })],
  ["saved on the pin board", (main) => main, (board) => edit(save(board), { pins: [] })],
])(
  "a live note that was %s and deleted on the pin board without a connection is named as deleted",
  (_, change, changeOnBoard) => {
    const journal = { schemaVersion: 1, state: "acknowledged", document: room, deletedPinIds: [] } as const;
    const main = change(openDocument({ role: "primary", journal }));
    // The board begins with the main window's journal, so in the first case it already has the
    // saved pin.
    const board = openDocument({ role: "auxiliary", journal: null, primaryJournal: createJournal(main) });
    const taken = takeOverBoard(main, createJournal(changeOnBoard(board)), false, () => {});
    const connected = receiveSnapshot(taken, { document: room, deletedPinIds: [] });
    expect(submitDocument(connected)?.submissions[0]?.deletedPinIds).toEqual(["live"]);
  },
);

test("a live note that was saved and deleted isn't named as deleted any more when somebody has written in it on the pin board", () => {
  const journal = { schemaVersion: 1, state: "acknowledged", document: room, deletedPinIds: [] } as const;
  const main = save(openDocument({ role: "primary", journal }));
  const board = openDocument({ role: "auxiliary", journal: null, primaryJournal: createJournal(main) });
  const written = edit(board, { pins: [{ ...room.live, text: "Milk, rye" }] });
  // The main window deletes the pin while the board writes in it. The words win: the pin comes
  // back, and its id must leave the deleted ones or the relay would drop it again.
  const taken = takeOverBoard(edit(main, { pins: [] }), createJournal(written), false, () => {});
  const connected = receiveSnapshot(taken, { document: room, deletedPinIds: [] });
  const { document, deletedPinIds } = submitDocument(connected)!.submissions[0]!;
  expect([document.pins[0]?.text, deletedPinIds]).toEqual(["Milk, rye", []]);
});

test("each letter is sent with what it was made from: the relay may refuse the one before it", () => {
  const journal = { schemaVersion: 1, state: "acknowledged", document: room, deletedPinIds: [] } as const;
  const changed = documentOf(note("live", "Milk"), [note("pin", "Bread")], { version: 8 });
  let state = openDocument({ role: "primary", journal });
  for (const text of ["Milk a", "Milk an"]) {
    const live = { ...state.document.live, text };
    state = edit(state, { active: live, live });
    // The snapshot comes after the first letter; the second is then written on a ready state while
    // the first is still without an answer.
    if (!state.isReady) state = receiveSnapshot(state, { document: changed, deletedPinIds: [] });
    const submitted = submitDocument(state)!;
    // Both times the base is the confirmed room at version 5, not the letter sent before. The
    // array pattern also demands exactly one submission.
    expect(submitted.submissions).toMatchObject([{ document: { live: { text } }, baseDocument: room }]);
    state = submitted.state;
  }
});

test("what was written in several places without a connection is told step by step where others wrote too", () => {
  const journal = { schemaVersion: 1, state: "acknowledged", document: room, deletedPinIds: [] } as const;
  // The last letter is deleted and typed again, more words follow behind it, then the front
  // changes and a letter is added at the end.
  const texts = ["Mil", "Milk", "Milky", "Milky ", "Milky w", "Milky wa", "my wa", "my way"];
  const written = texts.reduce(
    (state, text, at) => {
      // The times run from 2 to 9, one for each text.
      const live = { ...state.document.live, text, updatedAt: at + 2 };
      return edit(state, { active: live, live });
    },
    openDocument({ role: "primary", journal }),
  );
  const storage = new MemoryStorage();
  writeDocumentJournal(storage, "key", createJournal(written)!);
  const reopened = openDocument({ role: "primary", journal: readDocumentJournal(storage, "key") });

  // Gives the reopened state a room with this text and lists the texts that are then sent. Each
  // call begins with the same `reopened`, which no call changes.
  const listWay = (text: string, deletedPinIds: string[] = [], updatedAt = room.live.updatedAt) => {
    const document = documentOf(note("live", text, { updatedAt }), [], { version: 8 });
    const { submissions: messages, state } = submitDocument(
      receiveSnapshot(reopened, { document, deletedPinIds }),
    )!;
    // The relay can merge a step only if it knows what the step was made from, so none may go
    // without its base.
    expect(messages.every(({ baseDocument }) => baseDocument !== undefined)).toBe(true);
    // Each step but the last is marked as transient; on the last the mark is missing, as that is
    // the text meant to stay.
    expect(messages.map(({ transient }) => transient)).toEqual(
      messages.map((_, index) => (index < messages.length - 1 ? true : undefined)),
    );
    // The steps wait for their answers in the order in which they were sent.
    expect(state.inFlight.map(({ document }) => document)).toEqual(messages.map(({ document }) => document));
    return messages.map(({ document }) => document.live.text);
  };
  // Others have written, so four of the eight texts go out: "Mil" ends the deletion, "Milky wa"
  // the typing behind it, "my wa" the change at the front, and "my way" is the result.
  expect(listWay("Milk and eggs")).toEqual(["Mil", "Milky wa", "my wa", "my way"]);
  // Sent before the connection was lost, cleared by the timer, or nothing at all.
  expect(listWay("Milky w")).toEqual(["my way"]);
  expect(listWay("", ["live"])).toEqual(["my way"]);
  // The relay has just what the window began with, so there is nothing to merge and the result is
  // enough.
  expect(listWay("Milk")).toEqual(["my way"]);
  // Somebody has deleted the last letter and typed it anew.
  expect(listWay("Milk", [], 5)).toEqual(["Mil", "Milky wa", "my wa", "my way"]);
});

test("on a board of nearly any size, what a change was made from is in the message, and so is what it came by", () => {
  // Each of the four pins holds 750,000 characters, so a message below a million has no room for
  // two of them, let alone for the board and its base.
  const pins = ["a", "b", "c", "d"].map((id) => note(id, "長".repeat(750_000)));
  const journal = {
    schemaVersion: 1,
    state: "acknowledged",
    document: { ...room, pins },
    deletedPinIds: [],
  } as const;
  // The way leads through a text of about 600,000 characters back to "Milk". That text fits into a
  // message once but not twice, though it is both the active and the live note.
  const written = [`Milk${"長".repeat(600_000)}`, "Milk", "Oat milk"].reduce(
    (state, text) => {
      const live = { ...state.document.live, text };
      return edit(state, { active: live, live });
    },
    openDocument({ role: "primary", journal }),
  );
  // The cloned pins are equal to the journal's but are other objects, as they would be in a
  // message that was parsed.
  const document = documentOf(note("live", "Milk and eggs"), structuredClone(pins), { version: 8 });
  const shared = new SharedDocuments();
  // The relay's document is made known before anything is written, so that a submission needn't
  // repeat what is in it.
  shared.add({ document });
  const { submissions } = submitDocument(receiveSnapshot(written, { document, deletedPinIds: [] }))!;
  // All three steps name version 5, from which the window wrote, and not the relay's version 8.
  expect(submissions.map(({ baseDocument }) => baseDocument?.version)).toEqual([5, 5, 5]);
  for (const submission of submissions)
    expect(JSON.stringify(shared.write(submission)).length).toBeLessThan(1_000_000);
});

test("a relay that has lost what it once confirmed gets that again, though it tells what it has before the snapshot", () => {
  const journal = { schemaVersion: 1, state: "acknowledged", document: room, deletedPinIds: [] } as const;
  const lost = { document: documentOf(note("live", "Mil"), [], { version: 4 }), deletedPinIds: [] };
  // The older room, at version 4, comes as a plain message before the snapshot. It must not make
  // the window forget that "Milk" was confirmed at version 5.
  const told = receiveDocument(openDocument({ role: "primary", journal }), lost, false);
  // Nothing was edited here, and still the window sends: the relay's "Mil" is an older state, not
  // a deletion by somebody.
  expect(submitDocument(receiveSnapshot(told, lost))?.submissions[0]?.document.live.text).toBe("Milk");
});
