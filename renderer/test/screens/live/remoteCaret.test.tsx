// @vitest-environment jsdom
import { caretAt } from "@vantorel/protocol";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { useRemoteCaret } from "../../../src/screens/live/useRemoteCaret.js";
import type { ConnectedDevice } from "../../../src/sync/session/desktopSyncSession.js";

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

let caret: ReturnType<typeof useRemoteCaret>;
function Note({ devices, text }: { devices: ConnectedDevice[]; text: string }) {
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

it("another writer's caret waits at the end of a line for the letters that it is told of, and goes elsewhere at once", () => {
  const note = openNote("Milk\nRye bread");
  note.tell(4);
  note.tell(5);
  expect(note.read()).toBe("Milk|\nRye bread");
  note.change("Milk,\nRye bread");
  expect(note.read()).toBe("Milk,|\nRye bread");
  note.tell(15);
  expect(note.read()).toBe("Milk,\nRye bread|");
  vi.useFakeTimers();
  note.tell(6);
  note.tell(7);
  act(() => vi.advanceTimersByTime(1000));
  expect(note.read(), "he writes nothing").toBe("Milk,\nR|ye bread");
  vi.useRealTimers();
});
