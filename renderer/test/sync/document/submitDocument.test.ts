import type { LiveDocument } from "@vantorel/protocol";
import { expect, test } from "vitest";
import { readDocumentJournal, writeDocumentJournal } from "../../../src/storage/journalRecord.js";
import { createJournal, type DocumentState, openDocument } from "../../../src/sync/document/documentState.js";
import { clearDueNote, editDocument } from "../../../src/sync/document/editDocument.js";
import { takeOverBoard } from "../../../src/sync/document/otherWindow.js";
import { receiveSnapshot } from "../../../src/sync/document/receiveDocument.js";
import { submitDocument } from "../../../src/sync/document/submitDocument.js";
import { MemoryStorage } from "../../support/memoryStorage.js";
import { documentOf, note } from "../../support/notes.js";

const room = documentOf(note("live", "Milk"), [], { version: 5, autoClearSeconds: 15, autoClearDeadline: 9 });
const edit = (state: DocumentState, changes: Partial<LiveDocument>) =>
  editDocument(state, { ...state.document, ...changes })!;
const save = (state: DocumentState) => {
  const live = note("next", "");
  return edit(state, { active: live, live, pins: [state.document.live], autoClearDeadline: null });
};

test.each<[string, (state: DocumentState) => DocumentState, string[]]>([
  ["saved as a pin that was deleted", (state) => edit(save(state), { pins: [] }), ["live"]],
  ["only saved", save, []],
  // Others may have saved it meanwhile.
  ["cleared by the timer", (state) => clearDueNote(state, 9, 9)!.state, []],
])("after a restart, a live note that was %s without a connection is named as such", (_, change, deleted) => {
  const storage = new MemoryStorage();
  const journal = { schemaVersion: 1, state: "acknowledged", document: room, deletedPinIds: [] } as const;
  writeDocumentJournal(storage, "key", createJournal(change(openDocument({ role: "primary", journal })))!);
  const reopened = openDocument({ role: "primary", journal: readDocumentJournal(storage, "key") });
  const connected = receiveSnapshot(reopened, { document: room, deletedPinIds: [] });
  expect(submitDocument(connected)?.submission.deletedPinIds).toEqual(deleted);
});

test.each<[string, (state: DocumentState) => DocumentState, (state: DocumentState) => DocumentState]>([
  ["saved in the main window", save, (board) => edit(board, { pins: [] })],
  ["saved on the pin board", (main) => main, (board) => edit(save(board), { pins: [] })],
])(
  "a live note that was %s and deleted on the pin board without a connection is named as deleted",
  (_, change, changeOnBoard) => {
    const journal = { schemaVersion: 1, state: "acknowledged", document: room, deletedPinIds: [] } as const;
    const main = change(openDocument({ role: "primary", journal }));
    const board = openDocument({ role: "auxiliary", journal: null, primaryJournal: createJournal(main) });
    const taken = takeOverBoard(main, createJournal(changeOnBoard(board)), false, () => {});
    const connected = receiveSnapshot(taken, { document: room, deletedPinIds: [] });
    expect(submitDocument(connected)?.submission.deletedPinIds).toEqual(["live"]);
  },
);
