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

/** The window connects anew: what comes next is the relay's first message. */
const CUT = "";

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
  let version = 1;
  const documentWith = (text: string) => documentOf(note("live", text), [], { version: version++ });
  const write = (text: string) => text.replace(/[[\]]/g, "");
  const deleteWord = (text: string) => text.replace(/\[.*\]/, "");
  const { start, beforeAnswer, afterAnswer } = story;

  const snapshot = { document: documentWith(write(start)), deletedPinIds: [] };
  let state = receiveSnapshot(openDocument({ role: "primary", journal: null }), snapshot);
  const before = state.document.live;
  const live = { ...before, text: deleteWord(start) };
  state = submitDocument(editDocument(state, { ...state.document, active: live, live })!)!.state;
  let history = recordChange(EMPTY_HISTORY, { before, localAfter: live }, { kind: "editing" });

  const hear = (text: string, isOwn: boolean) => {
    const shown = state.document.live;
    state = receiveDocument(state, { document: documentWith(text) }, isOwn);
    const change = { before: shown, localAfter: state.document.live };
    history = recordOthersChange(history, change, state.keptTexts.get("live")?.runs);
  };
  for (const [index, text] of beforeAnswer.entries())
    if (text === CUT) state = loseConnection(state);
    else if (beforeAnswer[index - 1] !== CUT) hear(write(text), false);
    else {
      const document = documentWith(write(text));
      state = submitDocument(receiveSnapshot(state, { document, deletedPinIds: [] }))!.state;
    }
  hear(deleteWord(beforeAnswer.at(-1) ?? start), true);
  for (const text of afterAnswer) hear(deleteWord(text), false);

  const end = [start, ...beforeAnswer, ...afterAnswer].at(-1)!;
  expect(undoChange(history, state.document.live)?.note.text).toBe(write(end));
});
