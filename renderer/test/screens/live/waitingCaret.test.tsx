// @vitest-environment jsdom
import { caretAt } from "@vantorel/protocol";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it } from "vitest";
import { type RichTextEditorHandle, remapSelectionAcrossEdit } from "../../../src/editors/index.js";
import { createEditorModel } from "../../../src/editors/text/model/editorModel.js";
import { placeSelection } from "../../../src/editors/text/model/listItems.js";
import { useWaitingCaret } from "../../../src/screens/live/useWaitingCaret.js";

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * Each render puts the hook's newest function here, so that write below ends the waiting through
 * the latest one.
 */
let endWaiting = () => {};
function Note({ editor, text }: { editor: RichTextEditorHandle; text: string }) {
  endWaiting = useWaitingCaret({ current: editor }, { id: "note", text }, undefined);
  return null;
}

/** A note in which others write, and whose caret does what the text editor's does. */
function openNote() {
  let text = "";
  let selection = caretAt(0);
  const editor = {
    getSelection: () => selection,
    setSelection(next: typeof selection) {
      selection = next;
    },
  } as RichTextEditorHandle;
  const root = createRoot(document.createElement("div"));
  const show = (next: string) => {
    // The text is set before the render, so an effect that moves the caret already finds shown and
    // the note in agreement.
    text = next;
    act(() => root.render(<Note editor={editor} text={text} />));
  };
  show("");
  return {
    othersMakeIt(next: string) {
      // The remapping needs the old text beside the new one, so it comes before show replaces it.
      // The caret is then placed by the list rules of the new text, and only after that may the
      // hook move it in the render.
      const left = remapSelectionAcrossEdit(text, next, selection);
      selection = placeSelection(createEditorModel(next, undefined, []), left);
      show(next);
    },
    click(offset: number) {
      // Nothing is rendered and endWaiting isn't called: that the user went elsewhere can be seen
      // from the selection alone.
      selection = caretAt(offset);
    },
    write(letters: string) {
      const { end } = selection;
      selection = caretAt(end + letters.length);
      // Waiting ends before the new text is rendered, or the hook could take the user's own
      // letters for those of others.
      endWaiting();
      show(text.slice(0, end) + letters + text.slice(end));
    },
    shown: () => `${text.slice(0, selection.end)}|${text.slice(selection.end)}`,
  };
}

it("who waits goes on behind all that others write meanwhile, until he writes himself or goes elsewhere", () => {
  const note = openNote();
  // The texts grow, become empty, are replaced and shrink, as from "kee" to "ke"; after each the
  // caret has to stand at the very end, also behind a line break.
  for (const text of ["• m", "• milk\n", "• milk\n• t", "", "k", "ke", "kee", "ke", "keep", "Keep "]) {
    note.othersMakeIt(text);
    expect(note.shown()).toBe(`${text}|`);
  }
  note.write("milk");
  // The caret stands at 9, behind "Keep milk", and stays there when " cold" is added behind it.
  note.othersMakeIt("Keep milk cold");
  expect(note.shown()).toBe("Keep milk| cold");

  // An emptied note makes the caret wait again, so it follows "Rye" to 3 until the click puts it
  // at 0.
  note.othersMakeIt("");
  note.othersMakeIt("Rye");
  expect(note.shown()).toBe("Rye|");
  note.click(0);
  note.othersMakeIt("Rye bread");
  expect(note.shown()).toBe("|Rye bread");
});
