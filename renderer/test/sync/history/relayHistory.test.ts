/*
 * Checks what becomes of the relay's deleted pins once they lie in a window's storage. A first
 * TestWindow connects and closes, and later windows are built on the same storage with the
 * connection disabled, so whatever they show must come from there. One test instead compares two
 * connected windows that restore the same entry.
 */
import { createManualDeleteHistoryEntry } from "@vantorel/protocol";
import { expect, test, vi } from "vitest";
import { joinDocuments } from "../../../src/sync/document/joinDocuments.js";
import { documentOf, note } from "../../support/notes.js";
import { TestWindow } from "../session/testWindow.js";

vi.spyOn(console, "debug").mockImplementation(() => {});

test("deleted pins can be brought back after a restart without a connection, on the board too", async () => {
  const entries = ["Milk", "Eggs"].map((text, at) =>
    createManualDeleteHistoryEntry(note(`deleted-${at}`, text), "default", at + 1),
  );
  const before = new TestWindow();
  await before.connect({ document: documentOf(note("live")), autoDeletedNotes: entries });
  before.close();

  const main = new TestWindow({ enabled: false }, before.storage);
  const board = new TestWindow({ enabled: false, auxiliary: true }, before.storage);
  const textsOf = ({ state }: TestWindow) => state.autoDeletedNotes.map((entry) => entry.note.text);
  expect([textsOf(main), textsOf(board)]).toEqual([
    ["Eggs", "Milk"],
    ["Eggs", "Milk"],
  ]);
  expect(board.session.operations.restoreAutoDeletedNote(entries[0]!.id)?.text).toBe("Milk");
  expect(textsOf(board)).toEqual(["Eggs"]);
  // Opening the board must not bring "Milk" back into the list, although the relay was never told
  // of the restore.
  board.open();
  expect(textsOf(board)).toEqual(["Eggs"]);
  main.close();
  board.close();
});

test("a deleted pin that two devices bring back at once is one pin, with what either wrote in it by then", async () => {
  const entry = createManualDeleteHistoryEntry(note("deleted", "Milk"), "default", 1);
  const room = { document: documentOf(note("live")), autoDeletedNotes: [entry] };
  const [one, two] = [new TestWindow(), new TestWindow()];
  for (const window of [one, two]) await window.connect(room);
  // One clock runs a millisecond ahead, so the two restores differ in time. The join can still
  // yield one pin only if both windows give the restored note an identity that matches.
  one.clock.advance(1);
  for (const window of [one, two]) window.session.operations.restoreAutoDeletedNote(entry.id);
  one.session.operations.setDocument((document) => {
    const pins = document.pins.map((pin) => ({ ...pin, text: `${pin.text} and honey` }));
    return { ...document, pins };
  });
  const joined = joinDocuments(room.document, one.state.document, two.state.document);
  expect(joined.pins.map(({ text }) => text)).toEqual(["Milk and honey"]);
  for (const window of [one, two]) window.close();
});

test("a full storage gives up the relay's deleted pins for what is typed", async () => {
  const entry = createManualDeleteHistoryEntry(note("deleted", "x".repeat(20_000)), "default", 1);
  const before = new TestWindow();
  await before.connect({ document: documentOf(note("live")), autoDeletedNotes: [entry] });
  before.close();

  const { storage } = before;
  // Leaves 1000 characters of room for a text of 2000 (five letters, 400 times). It fits only when
  // something stored makes way, and the deleted note holds 20,000.
  storage.capacity = [...storage.values()].join("").length + 1000;
  const window = new TestWindow({ enabled: false }, storage);
  window.write("typed".repeat(400));
  expect(window.state.error).toBeNull();
  window.open();
  expect(window.state.document.live.text).toBe("typed".repeat(400));
  window.close();
});
