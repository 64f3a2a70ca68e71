/*
 * Checks that an undo in one window gives back the right text when others write in the same note,
 * the relay answers late or the connection breaks. `HeardWindow` joins the document state with the
 * undo history: `write` edits, records and submits, `hear` and `connect` take in the relay's
 * texts, and `undo` tells what an undo would give. The order of calls in a test is the order in
 * which the window learns of things, so it is the story itself.
 */
import { caretAt } from "@vantorel/protocol";
import { expect, test } from "vitest";
import {
  EMPTY_HISTORY,
  recordChange,
  recordOthersChange,
  undoChange,
} from "../../../src/screens/undo/noteHistory.js";
import { openDocument } from "../../../src/sync/document/documentState.js";
import { editDocument } from "../../../src/sync/document/editDocument.js";
import {
  loseConnection,
  receiveDocument,
  receiveSnapshot,
} from "../../../src/sync/document/receiveDocument.js";
import { submitDocument } from "../../../src/sync/document/submitDocument.js";
import { documentOf, note } from "../../support/notes.js";

/** A window with its history, and all that it hears of the relay. */
class HeardWindow {
  /**
   * Goes up with each document from the relay, so that what comes later is also newer.
   */
  #version = 1;
  #state = openDocument({ role: "primary", journal: null });
  #history = EMPTY_HISTORY;

  constructor(text: string) {
    this.connect(text);
  }

  /** The caret is where "|" stands. */
  write(marked: string): void {
    // Taken before the edit, because the history needs the text on both sides of the change.
    const before = this.#state.document.live;
    // The marked text needs exactly one bar: `replace` removes the first, and its place becomes
    // the caret. "ba2Y|ab" is written as "ba2Yab" with the caret at 4.
    const live = { ...before, text: marked.replace("|", "") };
    this.#state = editDocument(this.#state, { ...this.#state.document, active: live, live })!;
    const selectionAfter = caretAt(marked.indexOf("|"));
    this.#history = recordChange(
      this.#history,
      { before, localAfter: live },
      { kind: "editing", selectionAfter },
    );
    this.#submit();
  }

  /**
   * `isOwn` marks the relay's answer to something this window has sent, as opposed to a change by
   * others.
   */
  hear(text: string, isOwn = false): void {
    const before = this.#state.document.live;
    this.#state = receiveDocument(this.#state, { document: this.#documentWith(text) }, isOwn);
    // The text after merging, not the one heard: what this window has written and the relay hasn't
    // confirmed may still be in it.
    const change = { before, localAfter: this.#state.document.live };
    // The runs kept for the note go along, so that the history can tell where deleted words belong
    // in a text that others have changed.
    this.#history = recordOthersChange(this.#history, change, this.#state.keptTexts.get("live")?.runs);
  }

  disconnect(): void {
    this.#state = loseConnection(this.#state);
  }

  connect(text: string): void {
    // A snapshot begins a connection; what was written without one is submitted right after it.
    const snapshot = { document: this.#documentWith(text), deletedPinIds: [] };
    this.#state = receiveSnapshot(this.#state, snapshot);
    this.#submit();
  }

  undo(): string | undefined {
    // Looks without taking the step: neither the state nor the history is changed, and without a
    // step to undo the result is undefined.
    return undoChange(this.#history, this.#state.document.live)?.note.text;
  }

  #documentWith(text: string) {
    return documentOf(note("live", text), [], { version: this.#version++ });
  }

  #submit(): void {
    // When there is nothing to submit, the state stays as it is.
    this.#state = submitDocument(this.#state)?.state ?? this.#state;
  }
}

/** The window connects anew: what comes next is the relay's first message. */
const CUT = "";

// Brackets mark the word that this window deletes. The texts before the answer still hold it, as
// the others hadn't heard of the deletion; from those after it the word is cut before the window
// hears them.
test.each([
  {
    name: "and the window sees all of it at once",
    start: "ab0ba [milk] ba2ab b3b aa4aa",
    beforeAnswer: [
      " [milk] ba2ab b3b aa4aa",
      " [milk] Z b3b aa4aa",
      " [milk] Za b3b aa4aa",
      " [milk] Za X aa4aa",
      " [milk] Za Xa aa4aa",
      " [milk] Za Xaa aa4aa",
      " [milk] Za Xaab aa4aa",
      " [milk] Za Xaab  aa4aa",
    ],
    afterAnswer: [],
  },
  {
    name: "and the connection was lost meanwhile",
    start: "b3b [aa4aa] milk5",
    beforeAnswer: [
      "b3b [aa4aa] ",
      "b3b [aa4aa] Zaab  m",
      "[aa4aa] Zaab  m",
      "Xaab  m [aa4aa] Zaab  m",
      CUT,
      "Xaab  m [aa4aa] Zaab  mi",
      "Xaab  m [aa4aa] Zaab  mil",
    ],
    afterAnswer: [],
  },
  {
    name: "beginning with a blank among others",
    start: "aa [milk] aa",
    beforeAnswer: [],
    afterAnswer: ["aab [milk] aa", "aab  [milk] aa", "aab  m [milk] aa"],
  },
  {
    name: "while a word beside it was deleted",
    start: "aa [milk] aa4aa b",
    beforeAnswer: [],
    afterAnswer: ["aa Z[milk] aa4aa b", "aa Z[milk]  b", "aa Z [milk]  b", "aa Z m[milk]  b"],
  },
])("a deleted word comes back in its place though others have written there, $name", (story) => {
  // The text with the word still in it, only without the brackets.
  const write = (text: string) => text.replace(/[[\]]/g, "");
  // The text without the word. "aa [milk] aa" with a bar for the caret becomes "aa | aa", so two
  // blanks are left with the caret between them.
  const deleteWord = (text: string, caret = "") => text.replace(/\[.*\]/, caret);
  const { start, beforeAnswer, afterAnswer } = story;

  const window = new HeardWindow(write(start));
  window.write(deleteWord(start, "|"));
  // An empty text breaks the connection, and the one after it arrives as a snapshot instead of a
  // change.
  for (const [index, text] of beforeAnswer.entries())
    if (text === CUT) window.disconnect();
    else if (beforeAnswer[index - 1] === CUT) window.connect(write(text));
    else window.hear(write(text));
  // The relay's answer to the deletion: the others' latest text without the word, or the start
  // without it if nobody else has written.
  window.hear(deleteWord(beforeAnswer.at(-1) ?? start), true);
  for (const text of afterAnswer) window.hear(deleteWord(text));

  const end = [start, ...beforeAnswer, ...afterAnswer].at(-1)!;
  // The undo must bring back the word alone and keep what the others wrote: "aab  m [milk] aa"
  // gives "aab  m milk aa".
  expect(window.undo()).toBe(write(end));
});

// The letter typed last stands beside an equal one that others delete, so comparing texts can't
// tell which of the two went. In the first story "ba2Ya|ab" meets "Y", the answer is "Ya", and the
// undo must leave "Y".
test.each([
  {
    name: "the equal one behind it",
    start: "ba2ab",
    before: "ba2Y|ab",
    letter: "ba2Ya|ab",
    others: "Y",
    answer: "Ya",
  },
  {
    name: "one that is equal to the letter before it",
    start: "b3b aa",
    before: "b3Zaab|b aa",
    letter: "b3Zaab |b aa",
    others: "Zaab aa",
    answer: "Zaab  aa",
  },
])("a letter is taken back where others have deleted $name", (story) => {
  const window = new HeardWindow(story.start);
  window.write(story.before);
  window.hear(story.before.replace("|", ""), true);
  window.write(story.letter);
  // The others' text doesn't hold the new letter yet; the relay's answer in the next step has it.
  window.hear(story.others);
  window.hear(story.answer, true);
  expect(window.undo()).toBe(story.others);
});

// The text heard lacks the "k" that was already sent. In one case the others' "X" comes with it,
// in the other it first shows in the snapshot.
test.each([
  { name: "before", heard: "mil aa X" },
  { name: "meanwhile", heard: "mil aa" },
])(
  "the last letter is taken back after a lost connection that had sent one, though others wrote $name",
  (story) => {
    const window = new HeardWindow("mil aa");
    window.write("milk| aa");
    window.hear(story.heard);
    window.disconnect();
    window.write("milk | aa");
    // The snapshot holds the "k", so that letter had arrived before the break. What is left to
    // send is the blank, and the undo must take back that alone.
    window.connect("milk aa X");
    window.hear("milk  aa X", true);
    expect(window.undo()).toBe("milk aa X");
  },
);

test("an undo takes back the last letter, though the connection broke while the room had some words of the sentence", () => {
  const window = new HeardWindow(" tea");
  window.write("an| tea");
  window.hear("an tea", true);
  window.write("an ox| tea");
  window.disconnect();
  window.write("an ox o| tea");
  // The room has "ox" though its answer never came, and others have added "milk". The undo may
  // remove neither, just the last " o".
  window.connect("an ox tea milk");
  window.hear("an ox o tea milk", true);
  expect(window.undo()).toBe("an ox tea milk");
});
