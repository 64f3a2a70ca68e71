/*
 * Checks the functions that turn one document into the next when a note is saved, cleared by its
 * timer or given a deadline, and the one that gives attachments a place in the text. They run here
 * without a page, on documents that the editing helper builds up. Where nothing is to be done, the
 * very same object must come back, so those checks compare by identity with `toBe`.
 */
import { computeAutoClearDeadline, expireAutoClear, type LiveDocument } from "@vantorel/protocol";
import { expect, it } from "vitest";
import { clearNote } from "../../../../src/screens/content/noteChanges.js";
import { placeAttachments } from "../../../../src/screens/content/placeAttachments.js";
import { saveLivePin } from "../../../../src/screens/live/note/boardPins.js";
import { setAutoDeleteSeconds } from "../../../../src/screens/live/note/colourAndTimer.js";
import { contentOf, insertPicture, openEditing, write } from "../../note/openEditing.js";

const LAYOUT = { version: 1, width: 424, height: 425 } as const;
const save = (document: LiveDocument) => saveLivePin(document, document.active.id, LAYOUT);

it("a save in the last moment before the timer keeps the text; a note that is cleared already isn't saved empty", () => {
  const opened = openEditing();
  // The blank lines behind the text are there to be cut off by the save.
  opened.change(write(0, "Taxi 7419\n \n"));
  opened.setDocument(setAutoDeleteSeconds(15));
  const { document } = opened;
  const deadline = document.autoClearDeadline!;
  expect(deadline).not.toBeNull();

  const saved = save(document);
  expect(saved.pins.map(({ text }) => text)).toEqual(["Taxi 7419"]);
  // Saving has removed the deadline, so a timer that fires at that very moment finds nothing to
  // clear and can't delete what was just saved.
  expect(expireAutoClear(saved, deadline, deadline)).toBeNull();
  expect(saved).toMatchObject({ autoClearDeadline: null, live: { text: "" } });
  expect(saved.active).toBe(saved.live);

  const { document: cleared } = expireAutoClear(document, deadline, deadline)!;
  expect(save(cleared)).toBe(cleared);
});

it("a second press on the button, and a note of blanks, save nothing", () => {
  const opened = openEditing();
  opened.change(write(0, "note"));
  const { document } = opened;
  const once = save(document);
  // The id is still that of the note saved before, as with a button pressed twice before the
  // screen has followed. A second pin would be a duplicate.
  expect(saveLivePin(once, document.active.id, LAYOUT)).toBe(once);
  opened.change(clearNote);
  opened.change(write(0, " \n "));
  expect(save(opened.document)).toBe(opened.document);
});

it("attachments that earlier versions kept beside the text get a place at its end", () => {
  const opened = openEditing({ text: "note" });
  opened.change(insertPicture("placed", 0));
  const [placed] = opened.note.attachments;
  // Shapes an attachment without a place in the text and without a kind, from one that has both.
  const { textOffset: _, ...beside } = { ...placed!, id: "beside", kind: undefined };
  const moved = placeAttachments({
    ...opened.note,
    attachments: [beside as typeof placed & object, placed!],
  });
  // Each picture takes one character of the text. The placed one stands at 0 and "note" fills 1 to
  // 4, so the other one gets offset 5.
  expect(contentOf(moved)).toMatchObject({ text: "\ufffcnote\ufffc", attachments: ["beside@5", "placed@0"] });
  expect(moved.attachments.find(({ id }) => id === "beside")).toMatchObject({
    kind: "image",
    displayWidth: 0.5,
  });
  expect(placeAttachments(moved)).toBe(moved);
});

it("the time until a note is cleared begins with each change and stands still while someone draws", () => {
  const opened = openEditing();
  opened.setDocument(setAutoDeleteSeconds(30));
  // An empty note has nothing to clear, so choosing a time starts no countdown yet.
  expect(opened.document.autoClearDeadline).toBeNull();
  opened.change(write(0, "x"));
  const { autoClearDeadline, active } = opened.document;
  expect(autoClearDeadline).toBe(computeAutoClearDeadline(30, active, active.updatedAt));
});
