/*
 * Checks undo and redo of a note that is changed here and by others at once. Each test opens a
 * note, makes its own changes with change or type and lets those of others in with receive, then
 * goes back and forth and compares what is left. A change is a function from one note to the next.
 * Those with fixed offsets fit only the text they were written for, so changes at the end of a
 * text that has grown read its length from the note they are given.
 */
import { caretAt, MEDIA_PLACEHOLDER, setRichTextScale } from "@vantorel/protocol";
import { expect, it } from "vitest";
import { pasteIntoNote } from "../../../src/editors/index.js";
import { clearNote } from "../../../src/screens/content/noteChanges.js";
import { contentOf, draw, insertPicture, line, mark, openEditing, write } from "./openEditing.js";

// The arguments of write are the offset, the new letters and how many old ones they replace:
// write(4, "", 6) leaves "bold" of "bold plain".
it.each([
  {
    name: "plain text deleted behind a bold word comes back plain",
    start: [write(0, "bold plain"), mark(0, 4, { bold: true })],
    change: write(4, "", 6),
  },
  {
    name: "deleted blank lines come back",
    start: [write(0, "Milk\n\n\n\n\n\nhoney")],
    change: write(5, "", 4),
  },
  {
    name: "a bold word deleted within plain text comes back bold",
    start: [write(0, "a bold b"), mark(2, 6, { bold: true })],
    change: write(2, "", 4),
  },
  {
    name: "two pictures side by side come back in their own places",
    start: [insertPicture("first", 0), insertPicture("second", 1)],
    change: write(0, "", 2),
  },
  {
    name: "the first of two pictures comes back before the second",
    start: [insertPicture("first", 0), insertPicture("second", 1)],
    change: write(0, "", 1),
  },
])("$name, also while others write", ({ start, change }) => {
  for (const others of [null, "others\n"]) {
    const opened = openEditing();
    for (const first of start) opened.change(first);
    // The line break moves the words by one while the change keeps its offsets. Of "\nbold plain"
    // it takes "d plai", so this round also cuts across the edge of the bold word.
    if (others) opened.change(write(0, "\n"));
    const before = contentOf(opened.note);
    opened.change(change);
    const after = contentOf(opened.note);
    // The others write at the very end, so their text must simply stand behind both the earlier
    // and the later content.
    if (others) opened.receive((note) => write(note.text.length, others)(note));
    const keptText = others ?? "";
    opened.editing.undo();
    // Marks and attachments are compared along with the text, since words that come back without
    // their formatting would have the right text.
    expect(contentOf(opened.note)).toEqual({ ...before, text: before.text + keptText });
    opened.editing.redo();
    expect(contentOf(opened.note)).toEqual({ ...after, text: after.text + keptText });
  }
});

// Bullets and line breaks repeat in a list, so the same difference can be read at several places.
// In the second case tea was deleted here and ham by others; bringing tea back must give "• jam\n•
// tea", with no half item or empty line.
it.each([
  ["• jam\n• tea", "• jam\n• ham\n• tea", "• jam\n• oil\n• ham\n• tea", "• jam\n• oil\n• tea"],
  ["• jam\n• tea\n• ham", "• jam\n• ham", "• jam", "• jam\n• tea"],
])(
  "of the list %j, made %j here and then %j by others, an undo leaves whole items: %j",
  (start, own, others, left) => {
    const opened = openEditing({ text: start });
    // The whole new text is handed over without the place of the edit, which has to be found by
    // comparison.
    opened.change((note) => ({ ...note, text: own }));
    opened.receive((note) => ({ ...note, text: others }));
    opened.editing.undo();
    expect(opened.note.text).toBe(left);
    opened.editing.redo();
    expect(opened.note.text).toBe(others);
  },
);

it("what others have typed is taken back by words, as one's own is", () => {
  const opened = openEditing({ text: "Milk." });
  for (const letter of [..." and", " ", "wh", "ite tea"])
    opened.receive((note) => write(note.text.length - 1, letter)(note));
  // The pieces together are " and white tea", and the steps follow its words and not the arrivals:
  // "white tea" goes first, then "and ", then the space.
  for (const text of ["Milk and .", "Milk .", "Milk."]) {
    opened.editing.undo();
    expect(opened.note.text).toBe(text);
  }
  for (let step = 0; step < 3; step++) opened.editing.redo();
  expect(opened.note.text).toBe("Milk and white tea.");
});

it("a cleared text comes back whole, and others go on behind it, also with what isn't shown yet", () => {
  const opened = openEditing({ text: "Milk, te" });
  opened.change(insertPicture("picture", 4));
  opened.change(clearNote);
  opened.receive((note) => write(0, "a an")(note));
  // This has reached the session but not the window when the undo begins, so the undo has to take
  // it in first or it would be lost.
  opened.receiveUnseen(write(4, "d jam"));
  opened.editing.undo();
  expect(opened.note.text).toBe("Milk\uFFFC, tea and jam");
  expect(contentOf(opened.note).attachments).toEqual(["picture@4"]);
  opened.editing.redo();
  expect(opened.note.text).toBe("a and jam");
});

it("a cleared text that others have brought back isn't there twice after an undo", () => {
  // With a drawing the clearing still has something to bring back after the others restored the
  // words; without one it has nothing, and the undo must not add the words again for want of
  // anything else.
  for (const drawings of [[], [line("line")]]) {
    const opened = openEditing({ drawings });
    opened.change(write(0, "Milk and honey"));
    // The note is kept from before the clearing, because the others' change below builds on it.
    const { note } = opened;
    opened.change(clearNote);
    opened.receive(() => write(4, ", tea")({ ...note, drawings: [] }));
    opened.editing.undo();
    expect(opened.note).toMatchObject({ text: "Milk, tea and honey", drawings });
  }
});

it("an undo after others have cleared the note again brings back what stood there last", () => {
  const opened = openEditing();
  opened.change(write(0, "Ben's first"));
  opened.receive(write(0, "Anna's first, "));
  opened.receive(clearNote);
  opened.receive(write(0, "Anna's second, "));
  // "Anna's second, " has 15 letters, so this goes right behind it.
  opened.change(write(15, "Ben's second"));
  opened.receive(clearNote);
  opened.editing.undo();
  // There have been two clearings. The undo belongs to the last one, and nothing of the first
  // texts may be mixed in.
  expect(opened.note.text).toBe("Anna's second, Ben's second");
});

it("once others' clearing is taken back, so can be every word that was typed before it", () => {
  const opened = openEditing();
  // Sixty letters make twenty words and so twenty steps, which the loop below counts one by one
  // after the clearing itself is undone.
  for (const letter of "ab ".repeat(20)) opened.type(letter);
  opened.receive(clearNote);
  opened.editing.undo();
  expect(opened.note.text).toBe("ab ".repeat(20));
  for (let word = 0; word < 20; word++) opened.editing.undo();
  expect(opened.note.text).toBe("");
});

it("what is typed in the place of a word that others have deleted is a step of its own, and so stays that word", () => {
  const opened = openEditing({ text: "Buy milk" });
  for (const letter of " and tea") opened.type(letter);
  // The deleted " and tea" began at 8, just where the next letter is typed. The two must not
  // merge, or one undo would remove the letter and bring the words back together.
  opened.receive(write(8, "", 8));
  opened.type("!");
  // First the "!" goes, then the others' deletion is taken back, and then the typed words go one
  // at a time.
  for (const text of ["Buy milk", "Buy milk and tea", "Buy milk and ", "Buy milk ", "Buy milk"]) {
    opened.editing.undo();
    expect(opened.note.text).toBe(text);
  }
});

it("deleted words that others have brought back stay after an undo, once, with what was typed before", () => {
  // Going through both deletions backwards and forwards first must make no difference to what the
  // undo does afterwards.
  for (const repeated of [0, 2]) {
    const opened = openEditing({ color: "pink", drawings: [line("line")] });
    opened.change(write(0, "Buy milk and tea"));
    opened.change(write(12, "", 4));
    opened.change(write(8, "", 4));
    for (let count = 0; count < repeated; count++) opened.editing.undo();
    for (let count = 0; count < repeated; count++) opened.editing.redo();
    // One insertion by others answers two deletions made here, " tea" and " and". Putting either
    // back as well would show its words twice.
    opened.receive(write(8, " and tea"));
    opened.editing.undo();
    expect(opened.note.text).toBe("Buy milk and tea");
  }
});

it.each([
  { others: "corrected", change: write(4, "dr", 2) },
  { others: "replaced", change: write(4, "soy", 5) },
  { others: "cleared", change: clearNote },
])("what was typed over comes back behind the new words, which others have $others", ({ change }) => {
  // Offset 4 is where "milk" begins. The corrected word is "dream", the replaced one "soy", and
  // the cleared note is empty.
  const opened = openEditing({ text: "Buy milk" });
  opened.change(write(4, "cream", 4));
  opened.receive(change);
  const { text } = opened.note;
  // The others' change is a step of its own, so the first undo gives back "cream" and only the
  // second "milk".
  for (const expected of ["Buy cream", "Buy milk"]) {
    opened.editing.undo();
    expect(opened.note.text).toBe(expected);
  }
  for (const expected of ["Buy cream", text]) {
    opened.editing.redo();
    expect(opened.note.text).toBe(expected);
  }
});

it("all sizes that a pull at the slider passes are one step", () => {
  const opened = openEditing({ text: "Buy milk" });
  opened.change(mark(0, 8, { bold: true }));
  const states = [contentOf(opened.note)];
  for (const selection of [
    { start: 0, end: 8 },
    { start: 4, end: 8 },
  ]) {
    // The first pull passes 1.1, 1.2 and 1.3, the second 1.5, 1.6 and 1.7. Changes with the same
    // selection join into one step, and the other selection begins the next.
    for (const scale of [1.1, 1.2, 1.3].map((passed) => passed + selection.start / 10))
      opened.change(
        (note) => ({ ...note, richText: setRichTextScale(note.text, note.richText, selection, scale) }),
        { kind: "editing", selectionBefore: selection, selectionAfter: selection },
      );
    states.push(contentOf(opened.note));
  }
  // The last state is the one already shown, so it is skipped; one undo must then lead to each
  // state before it.
  for (const state of states.toReversed().slice(1)) {
    opened.editing.undo();
    expect(contentOf(opened.note)).toEqual(state);
  }
});

it("a deleted letter comes back, though others have written an equal one behind it", () => {
  const opened = openEditing({ text: "Milk" });
  opened.change(write(3, "", 1));
  // The text is now "Mil bark". Its last letter equals the deleted one, and a search for a "k"
  // that has already returned would wrongly find it there.
  opened.receive(write(3, " bark"));
  opened.editing.undo();
  expect(opened.note.text).toBe("Milk bark");
});

it.each([
  { others: "replace the same word", change: write(4, "soy", 4), typed: write(4, "t", 4), both: "Buy soy t" },
  { others: "write elsewhere", change: write(0, "Anna: "), typed: write(8, "!"), both: "Anna: Buy milk!" },
  { others: "clear the note", change: clearNote, typed: write(8, "!"), both: "!" },
])(
  "a letter typed while others $others stays with what they did, and undo takes back the letter alone",
  (late) => {
    const opened = openEditing({ text: "Buy milk" });
    // The typed change still has the offsets of "Buy milk", the text the user sees, though the
    // session already holds another. It has to be carried over to that one.
    opened.receiveUnseen(late.change);
    opened.change(late.typed);
    expect(opened.note.text).toBe(late.both);
    opened.editing.undo();
    // Without the "!" the others' text is left as it was. The "t" had replaced a word, so there
    // "milk" comes back behind the others' "soy".
    expect(opened.note.text).toBe(late.both.replace("!", "").replace("t", "milk"));
  },
);

it("what is drawn while others format the text is taken back without their formatting", () => {
  const opened = openEditing({ text: "Milk" });
  opened.receiveUnseen(mark(0, 4, { bold: true }));
  opened.change(draw("line"));
  // The formatting is read after both changes, and the undo must leave exactly this while it
  // removes the line.
  const { richText } = opened.note;
  expect(richText?.ranges).toHaveLength(1);
  opened.editing.undo();
  expect(opened.note).toMatchObject({ richText, drawings: [] });
});

it("undoing everything leads back to the start, however much was written, and redoing to the end", () => {
  const opened = openEditing({ text: "start" });
  const before = contentOf(opened.note);
  // The offset grows with the letters, so each digit is appended behind "start".
  for (let letter = 0; letter < 200; letter++) opened.change(write(5 + letter, String(letter % 10)));
  opened.change(mark(0, 9, { italic: true }));
  opened.change(insertPicture("picture", 3));
  for (let stroke = 0; stroke < 60; stroke++) opened.change(draw(`line-${stroke}`), { kind: "drawing" });
  const after = contentOf(opened.note);
  // There are 262 changes in all, so 300 steps go past the start. Those beyond it must do nothing,
  // and the same holds for redo at the other end.
  for (let step = 0; step < 300; step++) opened.editing.undo();
  expect(contentOf(opened.note)).toEqual(before);
  for (let step = 0; step < 300; step++) opened.editing.redo();
  expect(contentOf(opened.note)).toEqual(after);
});

it("a word is one step, and however much is written after it, no text that somebody replaced or deleted is skipped", () => {
  const opened = openEditing();
  const type = (letters: string) => {
    for (const letter of letters) opened.type(letter);
  };
  const listUndone = () => {
    const texts: string[] = [];
    // The limit ends the loop also when the text never becomes empty.
    for (let step = 0; step < 300 && opened.note.text !== ""; step++) {
      opened.editing.undo();
      texts.push(opened.note.text);
    }
    return texts;
  };
  type("Buy milk, t");
  opened.receive(write(0, "Anna: "));
  type("wo");
  // The "t" and the "wo" are one word, though others wrote between them, and one undo removes
  // both. The comma and space go with "milk".
  expect(listUndone().slice(0, 3)).toEqual(["Anna: Buy milk, ", "Anna: Buy ", "Anna: "]);

  type("The original note");
  // The selection covers all 17 letters of the note, so "x" replaces the whole of it.
  opened.type("x", { start: 0, end: 17 });
  type("yz ".repeat(70));
  opened.change(clearNote);
  // Many short steps follow, with others writing between them. Older steps may be joined to save
  // room, but never so far that a text which was replaced or cleared no longer appears on the way
  // back.
  for (let word = 0; word < 120; word++) {
    type("ab ");
    opened.receive(write(0, "."));
  }
  // The others' full stops are left out, since they can stand in the undone texts and aren't what
  // is looked for.
  const undone = listUndone().map((text) => text.replaceAll(".", ""));
  expect(undone).toContain(`x${"yz ".repeat(70)}`);
  expect(undone).toContain("The original note");

  const cleared = openEditing({ text: "The shared note" });
  cleared.receive(clearNote);
  for (let letter = 0; letter < 200; letter++) cleared.receive((note) => write(note.text.length, "x")(note));
  for (let step = 0; step < 200; step++) cleared.editing.undo();
  // The first text was there when the note was opened and isn't a step, so undos beyond the
  // clearing leave it.
  expect(cleared.note.text).toBe("The shared note");
});

it("a picture and the words behind it are steps of their own, also where others have put them there", () => {
  const own = openEditing();
  // The caret is behind the picture after the insertion, which is where the typing goes on. Even
  // so the picture and the word must not become one step.
  const record = { kind: "editing", selectionBefore: caretAt(0), selectionAfter: caretAt(1) } as const;
  own.change(insertPicture("picture", 0), record);
  for (const letter of "tea") own.type(letter);
  const others = openEditing();
  others.receive(insertPicture("picture", 0));
  for (const letter of "tea") others.receive((note) => write(note.text.length, letter)(note));
  for (const { editing, note } of [own, others]) {
    expect(note.text).toBe(`${MEDIA_PLACEHOLDER}tea`);
    editing.undo();
  }
  // The notes are read again here, because the ones taken in the loop above are from before the
  // undo.
  for (const { note } of [own, others])
    expect(contentOf(note)).toMatchObject({ text: MEDIA_PLACEHOLDER, attachments: ["picture@0"] });
});

it("a drawing that others have deleted while they typed a word comes back before the word goes", () => {
  const opened = openEditing({ text: "Milk" });
  opened.receive((note) => draw("line")(write(4, " an")(note)));
  // The last letter of "and" and the deletion of the line arrive together. If the letter simply
  // joined the word's step, one undo would remove " and" and pass over the state in which the line
  // was still there.
  opened.receive((note) => ({ ...write(7, "d")(note), drawings: [] }));
  opened.editing.undo();
  expect(contentOf(opened.note)).toMatchObject({ text: "Milk an", drawings: ["line"] });
});

it.each([
  ["Backspace", -1, ["Buy two", "Buy two teas"]],
  ["Delete", 0, ["teas", "two teas"]],
])("letters deleted with %s come back by words, also while others write", (_, by, texts) => {
  const opened = openEditing({ text: by < 0 ? "Buy two teas" : "two teas" });
  let caret = by < 0 ? 12 : 0;
  for (let letter = 0; letter < 7; letter++) {
    const selectionBefore = caretAt(caret);
    // Backspace takes the letter before the caret, so the caret moves first; with Delete it stays
    // and the following letters come to it.
    caret += by;
    const record = { kind: "editing", selectionBefore, selectionAfter: caretAt(caret) } as const;
    opened.change(write(caret, "", 1), record);
    if (letter !== 3) continue;
    opened.receive(write(0, "- "));
    // The others' two letters stand before the caret and push it along, so the deleting goes on at
    // the same place in the words.
    caret += 2;
  }
  // With Backspace "Buy t" is left, and the undos add "wo" and then " teas". With Delete "s" is
  // left, and they add "tea" and then "two ".
  for (const text of texts) {
    opened.editing.undo();
    expect(opened.note.text).toBe(`- ${text}`);
  }
});

it("formatting is taken back also where it shares a step with words that others have deleted", () => {
  const opened = openEditing({ text: "Milk" });
  opened.change((note) => mark(0, 4, { bold: true })(write(4, " and tea")(note)));
  // This removes the text that the step had added but not the bold it had set. The undo has no
  // words left to take away and must still take back the formatting.
  opened.receive(write(4, "", 8));
  opened.editing.undo();
  expect(contentOf(opened.note)).toMatchObject({ text: "Milk", marks: [] });
});

it("what was done last is taken back by itself, however often something was replaced before", () => {
  const opened = openEditing({ text: "0", drawings: [line("0")] });
  const drawStep = (change: Parameters<typeof opened.change>[0]) => {
    // Here beginDrawing opens a new step and "continued" puts the change into it. Without the
    // first call the strokes would run together.
    opened.editing.beginDrawing();
    opened.change(change, "continued");
  };
  for (let step = 1; step <= 120; step++) {
    opened.change(write(0, String(step % 10), 1));
    drawStep((note) => ({ ...note, drawings: [line(String(step))] })); // as the eraser does
  }
  for (const letter of " one two") opened.type(letter);
  for (const id of ["first", "second"]) drawStep(draw(id));
  opened.editing.undo();
  // After 120 rounds the text is "0" and the drawing "120". One undo takes the second stroke only,
  // however many replacements lie before it.
  expect(contentOf(opened.note).drawings).toEqual(["120", "first"]);
  opened.editing.undo();
  opened.editing.undo();
  expect(opened.note.text).toBe("0 one ");
});

it("after an undo the caret is where the word was, also where others wrote meanwhile or much was written since", () => {
  const opened = openEditing({ text: "Buy milk" });
  opened.type("!");
  opened.receive(write(0, "Anna: "));
  opened.type("!");
  // Both exclamation marks go in one step, though "Anna: " came between them. The caret moves with
  // the text from 8 to 14.
  expect(opened.editing.undo()).toEqual(caretAt("Anna: Buy milk".length));

  opened.change(clearNote);
  for (const letter of "ab ".repeat(120)) opened.type(letter);
  let selection = opened.editing.undo();
  // The words typed since may have been joined into larger steps, so the test goes on until the
  // text is reached and doesn't count the undos.
  while (opened.note.text !== "Anna: Buy milk") selection = opened.editing.undo();
  expect(selection).toEqual(caretAt("Anna: Buy milk".length));
});

it("undo begins with what was done here; what arrived from elsewhere comes after it, a stroke in one step", () => {
  const opened = openEditing({ text: "note" });
  opened.change(write(4, "!"));
  const { points } = line("phone");
  // The stroke arrives first with one point and then with two, under the same id. That is one
  // drawing which grows, and so one step.
  for (const length of [1, 2]) {
    opened.receive((note) => ({
      ...note,
      drawings: [{ ...line("phone"), points: points.slice(0, length) }],
    }));
  }
  opened.receive((note) => write(0, "a ")(note));
  // The "!" is older than what the others did, yet it goes first because it was done here.
  opened.editing.undo();
  expect(contentOf(opened.note)).toMatchObject({ text: "a note", drawings: ["phone"] });
  opened.editing.undo();
  expect(opened.note.text).toBe("note");
  opened.editing.undo();
  expect(opened.note.drawings).toEqual([]);
  for (let step = 0; step < 3; step++) opened.editing.redo();
  expect(contentOf(opened.note)).toMatchObject({ text: "a note!", drawings: ["phone"] });
});

it("drawing mode takes back drawings only, also those that were there before, the newest first", () => {
  // Drawings that were there when the note was opened have no step of their own; their order in
  // the list tells their age, the last being the newest.
  const opened = openEditing({ drawings: [line("old"), line("older")] });
  opened.editing.beginDrawing();
  opened.change(draw("new"), "continued");
  opened.receive((note) => draw("phone")(note));
  opened.change(write(0, "text"));
  const drawings = () => contentOf(opened.note).drawings;
  opened.editing.undo("drawing");
  // The order is the same as outside drawing mode: first the stroke drawn here, though the phone's
  // came later, then the phone's, then "older".
  expect(drawings()).toEqual(["old", "older", "phone"]);
  opened.editing.undo("drawing");
  opened.editing.undo("drawing");
  expect(drawings()).toEqual(["old"]);
  expect(opened.note.text).toBe("text");
  for (let step = 0; step < 3; step++) opened.editing.redo();
  // The ids are sorted, so the order in which the drawings return is left open.
  expect(drawings().sort()).toEqual(["new", "old", "older", "phone"]);
});

it("an undo of words leaves the drawings as they are: none is compared, copied or drawn anew", () => {
  const opened = openEditing({ text: "Milk", drawings: [line("line")] });
  const [drawing] = opened.note.drawings;
  opened.change(write(4, " and tea"));
  opened.receive(write(0, "Buy "));
  opened.editing.undo();
  expect(opened.note.text).toBe("Buy Milk");
  // The comparison is by identity: an equal copy would fail, as it would make the drawing look
  // changed to whatever compares by reference.
  expect(opened.note.drawings[0]).toBe(drawing);
});

it("a step that has no room in the note waits until there is some", () => {
  const opened = openEditing({ text: "x".repeat(60_000) });
  opened.change(write(0, "", 50_000));
  opened.receive((note) => write(0, "y".repeat(60_000))(note));
  // There are 70,000 letters now and the deleted 50,000 would make 120,000. The undo only gives
  // notice and keeps its step, which is why the same call succeeds once the others' text is gone.
  opened.editing.undo();
  expect(opened.notices).toEqual(["text limit"]);
  opened.receive((note) => write(0, "", 60_000)(note));
  opened.editing.undo();
  expect(opened.note.text).toBe("x".repeat(60_000));
});

it("a change that the session can't keep is told, and nothing remembers it", () => {
  // With 5 as the second argument "full!" is kept, while "full!more" with its nine letters is
  // refused.
  const opened = openEditing({ text: "full" }, 5);
  expect(opened.change(write(4, "!"))).toBe(true);
  expect(opened.change(write(5, "more"))).toBe(false);
  expect(opened.edits.changeNote(opened.note.id, (note) => ({ ...note, text: "full!more" }))).toBe(false);
  expect(opened.notices).toEqual(["refused", "refused"]);
  // A single undo leads back to "full". Had a refused change left a step, this undo would have
  // been spent on it.
  opened.editing.undo();
  expect(opened.note.text).toBe("full");
});

it("a paste that comes late into a full note is refused, and the user reads so", () => {
  const text = "x".repeat(100_000);
  const opened = openEditing({ text });
  // The paste goes through edits directly, as one that finishes later does, and not through the
  // path of typing.
  opened.edits.changeNote(opened.note.id, (note) => pasteIntoNote(note, "late", caretAt(0)));
  expect(opened.notices).toEqual(["refused"]);
  expect(opened.note.text).toBe(text);
});

it("what was done can be taken back after the note got another id", () => {
  const opened = openEditing({ text: "Milk" });
  opened.change(write(4, " and honey"));
  opened.receive((note) => ({ ...note, id: "another" }));
  opened.editing.undo();
  expect(opened.note).toMatchObject({ id: "another", text: "Milk" });
});

it("what is written before the window hears of the note's other id is in the note, and can be taken back", () => {
  const opened = openEditing({ text: "Milk" });
  opened.change(write(4, " and"));
  // The session already knows the note by its new id and the window doesn't. The next change is
  // made under the old id and must still arrive.
  opened.rename("another");
  expect(opened.change(write(8, " honey"))).toBe(true);
  expect(opened.note).toMatchObject({ id: "another", text: "Milk and honey" });
  opened.editing.undo();
  opened.editing.undo();
  expect(opened.note.text).toBe("Milk");
});

it("what is cleared is in the history of deleted notes, unless an undo has brought it back", () => {
  const { editing, note, type, receive, readHistory } = openEditing({ text: "first" });
  editing.clear();
  // The note is already empty, so the second clearing adds no entry.
  editing.clear();
  expect(readHistory()).toEqual(["first"]);
  // The entry gets an id of its own, so that it can't be confused with the note that stays open.
  expect(editing.host().deletedNotes.autoDeletedNotes[0]!.note.id).not.toBe(note.id);
  type("a");
  editing.clear();
  expect(readHistory()).toEqual(["first", "a"]);
  editing.undo();
  expect(readHistory()).toEqual(["first"]);
  // This undo removes the typed "a". The clearing of "first" is undone only by the one after it,
  // which has to leave the others' text in place and take the entry out of the history.
  editing.undo();
  receive(write(0, "others"));
  editing.undo();
  expect(readHistory()).toEqual([]);
  editing.redo();
  // After the redo only the others' word is left. That they delete it adds nothing to the history.
  receive(write(0, "", 6));
  expect(readHistory()).toEqual(["first"]);
});

it("what is cleared stays in the history while one takes back the same words that were written anew", () => {
  const opened = openEditing({ text: "tea" });
  const { editing, change } = opened;
  editing.clear();
  change(write(0, "tea"));
  change(write(3, " and milk"));
  // The text is "tea" in three of these rows, but only in the last is it the cleared one that has
  // returned. The history must therefore go by the step that is undone and not by equal words.
  for (const [way, text, history] of [
    ["undo", "tea", ["tea"]],
    ["undo", "", ["tea"]],
    ["redo", "tea", ["tea"]],
    ["undo", "", ["tea"]],
    ["undo", "tea", []],
  ] as const) {
    editing[way]();
    expect([opened.note.text, opened.readHistory()]).toEqual([text, history]);
  }
});

it("who clears a note and takes that back leaves a full history as it was", () => {
  const { editing, type, readHistory } = openEditing();
  for (const letter of "abcdefghij") {
    type(letter);
    editing.clear();
  }
  type("k");
  // If clearing "k" pushes an older entry out, the undo has to bring that back as well as take "k"
  // away, and the redo between them must not make the loss lasting.
  for (const way of ["clear", "undo", "redo", "undo"] as const) editing[way]();
  expect(readHistory().join("")).toBe("abcdefghij");
});

it("a note that others began is written here as well from the first letter on, until it is empty", () => {
  const { editing, receive, type, ...opened } = openEditing();
  const isWrittenHere = () => editing.isWrittenHere(opened.note);
  receive(write(0, "Others began"));
  expect(isWrittenHere()).toBe(false);
  type(" it");
  expect(isWrittenHere()).toBe(true);
  // Later writing by others doesn't undo what was written here; only the empty note that follows
  // ends it, so what they begin after that is theirs again.
  receive(write(0, "So: "));
  expect(isWrittenHere()).toBe(true);
  receive(clearNote);
  receive(write(0, "Others begin again"));
  expect(isWrittenHere()).toBe(false);
});
