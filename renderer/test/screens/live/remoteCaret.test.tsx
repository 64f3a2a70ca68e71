// @vitest-environment jsdom
import { caretAt } from "@vantorel/protocol";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { useRemoteCaret } from "../../../src/screens/live/useRemoteCaret.js";
import type { ConnectedDevice } from "../../../src/sync/session/desktopSyncSession.js";

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

let caret: ReturnType<typeof useRemoteCaret>;
/**
 * Counts the renderings, so that a test can notice when the hook causes more of them than the text
 * did.
 */
let renderings = 0;
function Note({ devices, text }: { devices: ConnectedDevice[]; text: string }) {
  renderings++;
  caret = useRemoteCaret(devices, { id: "note", text });
  return null;
}

/** A note in which somebody else writes; what is shown of it, with his place as "|". */
function openNote(text: string) {
  const root = createRoot(document.createElement("div"));
  let devices: ConnectedDevice[] = [];
  const show = () => act(() => root.render(<Note devices={devices} text={text} />));
  return {
    tell(offset: number) {
      const writer = { isLive: true, isEditing: true, activeNoteId: "note", selection: caretAt(offset) };
      devices = [writer as unknown as ConnectedDevice];
      show();
    },
    pause() {
      devices = [];
      show();
    },
    // One's own text is announced before the rendering that shows it, because the hook must know
    // by then that the change isn't the other writer's.
    change(next: string, isOwn = false) {
      text = next;
      if (isOwn) caret.noteOwnText(next);
      show();
    },
    read() {
      const { end } = caret.selection!;
      return `${text.slice(0, end)}|${text.slice(end)}`;
    },
  };
}

// The "|" in the second text is the place that he has told. In the second case he told 5 before
// his "s" came: "Milks" ends at 5, so the letter must not push him on to 6. The first and fifth
// have the same change of text, and who wrote it decides whether the caret moves along.
it.each([
  ["his letters push him on", "Milk|\nRye", "Milk, \nRye", "Milk, |\nRye", false],
  ["he told where they end before they came", "Milk\n|Rye", "Milks\nRye", "Milks|\nRye", false],
  ["he deletes", "Milk|\nRye", "Mil\nRye", "Mil|\nRye", false],
  ["a third one writes above", "Milk\nRye|", "Oat, Milk\nRye", "Oat, Milk\nRye|", false],
  ["somebody writes here at his place", "Milk|\nRye", "Milk, \nRye", "Milk|, \nRye", true],
  ["somebody writes here above", "Milk\nRye|", "Milks\nRye", "Milks\nRye|", true],
])("another writer's caret stays with his words: %s", (_, told, next, shown, isOwn) => {
  const note = openNote(told.replace("|", ""));
  note.tell(told.indexOf("|"));
  note.change(next, isOwn);
  expect(note.read()).toBe(shown);
});

it("another writer's caret waits behind his letters for those that he has told of, and goes elsewhere at once", () => {
  const note = openNote("Milk\nRye bread");
  note.tell(4);
  // He tells of nine letters ahead of their text, up to 13, the end of "Milk, oatmeal". The caret
  // stays at 4, goes to 9 with ", oat", is shifted by the 8 characters of "An egg, " to 17, and
  // ends at 21 with "meal".
  for (let offset = 5; offset <= 13; offset++) note.tell(offset);
  expect(note.read()).toBe("Milk|\nRye bread");
  note.change("Milk, oat\nRye bread");
  expect(note.read()).toBe("Milk, oat|\nRye bread");
  note.change("An egg, Milk, oat\nRye bread");
  expect(note.read(), "a third one writes").toBe("An egg, Milk, oat|\nRye bread");
  note.change("An egg, Milk, oatmeal\nRye bread");
  expect(note.read()).toBe("An egg, Milk, oatmeal|\nRye bread");
  // A leap from 21 to 31 can't come from typing one letter, so the caret doesn't wait for any
  // text.
  note.tell(31);
  expect(note.read()).toBe("An egg, Milk, oatmeal\nRye bread|");
});

it("another writer's caret goes where he only walks with the keys, and after a pause on from there", () => {
  vi.useFakeTimers();
  const note = openNote("Milk\nRye bread");
  note.tell(6);
  // One step ahead looks like a letter to come. As no text follows, the wait ends with the time
  // below and the caret goes to 7.
  note.tell(7);
  act(() => vi.advanceTimersByTime(2000));
  expect(note.read()).toBe("Milk\nRy|e bread");
  vi.useRealTimers();
  note.tell(8);
  note.pause();
  renderings = 0;
  note.change("Oat milk\nRye bread", true);
  expect(renderings, "for a letter while nobody else writes").toBe(1);
  // One's own change made the text before him 4 characters longer, so his 8 became 12. The 13 is
  // again one step ahead and waits, which is why the caret is shown at 12.
  note.tell(13);
  expect(note.read()).toBe("Oat milk\nRye| bread");
});
