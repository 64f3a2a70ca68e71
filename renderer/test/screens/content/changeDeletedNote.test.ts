/*
 * Checks what becomes of a change that arrives for a note already deleted. Both tests run a small
 * changer through changeDeletedNote on a TestRoom and then compare the texts left in room.history.
 * Those are sorted wherever the place of an entry isn't what is being tested.
 */
import { createManualDeleteHistoryEntry } from "@vantorel/protocol";
import { expect, test } from "vitest";
import { changeDeletedNote } from "../../../src/screens/content/changeDeletedNote.js";
import { note } from "../../support/notes.js";
import { TestRoom } from "../board/TestRoom.js";

test("a deleted note is in the history once, with what came late; what came for one that is gone isn't lost", () => {
  const room = new TestRoom();
  room.history = [createManualDeleteHistoryEntry(note("pin", "Milk"), "default", 1)];
  const add = (noteId: string, longest = Infinity) =>
    changeDeletedNote(room.host, noteId, (found) =>
      found.text.length > longest ? null : { ...found, text: `${found.text} and eggs` },
    );
  add("pin");
  const listTexts = () => room.history.map((entry) => entry.note.text);
  expect(listTexts()).toEqual(["Milk and eggs"]);
  // No entry has this id, so the changer starts from an empty text and its result becomes an entry
  // of its own.
  add("gone");
  expect(listTexts().sort()).toEqual([" and eggs", "Milk and eggs"]);
  room.history = [createManualDeleteHistoryEntry(note("pin", "full"), "default", 1)];
  // "full" has 4 characters, over the limit of 3, so the changer answers null. The entry must keep
  // its text, and the late words land in a separate entry.
  add("pin", 3);
  expect(listTexts().sort()).toEqual([" and eggs", "full"]);
});

test("what comes late for any note of a full history costs no other one its place", () => {
  const room = new TestRoom();
  const texts = Array.from({ length: 10 }, (_, index) => `pin ${index}`);
  room.history = texts.map((text, index) =>
    createManualDeleteHistoryEntry(note(text, text), "default", 100 - index),
  );
  for (const id of ["pin 5", "pin 9"])
    changeDeletedNote(room.host, id, (found) => ({ ...found, text: `${found.text}!` }));
  const listed = room.history.map((entry) => entry.note.text.replace("!", ""));
  expect(listed.sort()).toEqual(texts);
});
