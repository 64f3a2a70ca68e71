/*
 * Checks how the main window and the pin board, each with a document state of its own, hand
 * changes to each other through journals. The board opens from the main window's journal;
 * `takeOverBoard` brings the board's changes into the main window, which submits them, while
 * `followPrimary` and `leavePrimary` settle what the board holds afterwards. What matters
 * throughout is the base of a change: a wrong one makes the relay merge words twice or lose them.
 */
import type { NuvrelNote } from "@vantorel/protocol";
import { expect, test } from "vitest";
import { createJournal, type DocumentState, openDocument } from "../../../src/sync/document/documentState.js";
import { editDocument } from "../../../src/sync/document/editDocument.js";
import { followPrimary, leavePrimary, takeOverBoard } from "../../../src/sync/document/otherWindow.js";
import { receiveDocument, receiveSnapshot } from "../../../src/sync/document/receiveDocument.js";
import { submitDocument } from "../../../src/sync/document/submitDocument.js";
import { documentOf, note } from "../../support/notes.js";

test("the first letter on a board that has just opened stays, also when the relay hears of it after the board came in", () => {
  const room = documentOf(note("live"), [note("pin", "Mil")], { version: 5 });
  const journal = { schemaVersion: 1, state: "acknowledged", document: room, deletedPinIds: [] } as const;
  // The main window has its snapshot and may send, whereas the board starts from that window's
  // journal alone.
  let main = receiveSnapshot(openDocument({ role: "primary", journal }), { document: room });
  let board = openDocument({ role: "auxiliary", journal: null, primaryJournal: createJournal(main) });
  // Makes the journal at the time of the call, so each call shows the board what the main window
  // has by then.
  const followMain = () => followPrimary(board, createJournal(main)!);

  board = editDocument(board, { ...board.document, pins: [note("pin", "Milk", { updatedAt: 9 })] })!;
  main = submitDocument(takeOverBoard(main, createJournal(board), true, () => {}))!.state;
  board = followMain();
  // The board's own snapshot still has "Mil" from before the letter. It must not push out what the
  // main window has already sent on.
  board = receiveSnapshot(board, { document: room });
  expect(board.document.pins[0]?.text).toBe("Milk");

  // The relay confirms the letter as the main window's own change, at version 6.
  main = receiveDocument(main, { document: { ...main.document, version: 6 } }, true);
  board = followMain();
  // With that confirmed, the board no longer depends on the main window and still has the letter.
  expect(board).toMatchObject({ followsPrimary: false, document: { version: 6, pins: [{ text: "Milk" }] } });
});

test("of a change whose first half the main window had taken over, the board itself sends only the rest", () => {
  const document = documentOf(note("live"), [note("pin", "Milk")], { version: 5 });
  const journal = { schemaVersion: 1, state: "acknowledged", document, deletedPinIds: [] } as const;
  let main = openDocument({ role: "primary", journal });
  let board = openDocument({ role: "auxiliary", journal: null, primaryJournal: journal });
  const write = (text: string) => {
    board = editDocument(board, { ...board.document, pins: [note("pin", text, { updatedAt: 9 })] })!;
  };
  // The main window takes over this half; the next edit stays on the board alone.
  write("Milk, eggs");
  main = takeOverBoard(main, createJournal(board), true, () => {});
  write("Milk, eggs, rye");
  const { outbox } = leavePrimary(board, createJournal(main));
  // The base is the half that was handed over, not the confirmed "Milk". From "Milk", the board
  // would send ", eggs" a second time.
  const texts = [outbox?.baseDocument, outbox?.document].map((side) => side?.pins[0]?.text);
  expect(texts).toEqual(["Milk, eggs", "Milk, eggs, rye"]);
});

test("of a pin that the main window deletes while somebody writes there on the board, the relay hears what the board wrote it in", () => {
  const document = documentOf(note("live"), [note("pin", "Milk")], { version: 5 });
  const journal = { schemaVersion: 1, state: "acknowledged", document, deletedPinIds: [] } as const;
  const board = openDocument({ role: "auxiliary", journal: null, primaryJournal: journal });
  const written = editDocument(board, { ...document, pins: [note("pin", "Milk, eggs", { updatedAt: 9 })] })!;
  let main = receiveSnapshot(openDocument({ role: "primary", journal }), { document });
  // The main window first writes in the pin and then deletes it, submitting after each step. The
  // board's text, made from "Milk", knows of neither.
  for (const pins of [[note("pin", "Milk, rye", { updatedAt: 8 })], []])
    main = submitDocument(editDocument(main, { ...document, pins })!)!.state;
  const taken = takeOverBoard(main, createJournal(written), true, () => {});
  const { baseDocument, document: sent } = submitDocument(taken)!.submissions[0]!;
  // The base is "Milk", from which the board wrote, and not "Milk, rye" or the lack of a pin. So
  // the relay can see that ", eggs" was added and nothing else.
  expect([baseDocument, sent].map((side) => side?.pins[0]?.text)).toEqual(["Milk", "Milk, eggs"]);
});

// The same story with and without a connection. The board builds on "Milk, rye": if that was sent,
// it is the base; if not, the base stays "Milk", so that the main window's ", rye" still counts as
// new.
test.each([
  ["what this window has sent of it", true, "Milk, rye"],
  ["only what it has had: what was written without a connection is still to come", false, "Milk"],
])(
  "of such a pin that the board has from the main window, the relay counts as known %s",
  (_, isOnline, known) => {
    const document = documentOf(note("live"), [note("pin", "Milk")], { version: 5 });
    const journal = { schemaVersion: 1, state: "acknowledged", document, deletedPinIds: [] } as const;
    let main = openDocument({ role: "primary", journal });
    if (isOnline) main = receiveSnapshot(main, { document });
    // Edits and, where there is something to send, submits; otherwise the edit merely waits in the
    // state. Called without pins, it deletes them all.
    const write = (state: DocumentState, ...pins: NuvrelNote[]) => {
      const edited = editDocument(state, { ...state.document, pins })!;
      return submitDocument(edited)?.state ?? edited;
    };
    main = write(main, note("pin", "Milk, rye", { updatedAt: 8 }));
    // Opened after the main window has written, so the board starts from "Milk, rye".
    const board = openDocument({ role: "auxiliary", journal: null, primaryJournal: createJournal(main) });
    const written = write(board, note("pin", "Milk, rye, eggs", { updatedAt: 9 }));
    // The main window deletes the pin just before it takes over the board's text for it.
    const { outbox } = takeOverBoard(write(main), createJournal(written), isOnline, () => {});
    const texts = [outbox?.baseDocument, outbox?.document].map((side) => side?.pins[0]?.text);
    expect(texts).toEqual([known, "Milk, rye, eggs"]);
  },
);
