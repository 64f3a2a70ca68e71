// @vitest-environment jsdom
import { EMPTY_NOTE, type NuvrelNote } from "@vantorel/protocol";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { SavedPinHeader } from "../../../src/screens/live/savedPin/SavedPinHeader.js";

// React's act logs a complaint on each use unless this flag is set before the first render.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const nothing = () => {};
const actions = { onReturnHome: nothing, onShowInfo: nothing, onClear: nothing, onDelete: nothing };

it("says that the pin is being saved until a second after its last change, and not of another pin", () => {
  const page = document.createElement("div");
  const root = createRoot(page);
  const show = (note: NuvrelNote) => {
    act(() =>
      root.render(<SavedPinHeader note={note} isMenuOpen={false} onMenuChange={nothing} {...actions} />),
    );
    return page.querySelector("small")!.textContent;
  };
  // Timers that fire set React state, so the clock moves inside act and the label is rendered
  // again before it is next read.
  const pass = (milliseconds: number) => act(() => vi.advanceTimersByTime(milliseconds));
  const note = EMPTY_NOTE(1);

  expect(show(note)).toBe("Autosaved");
  expect(show({ ...note, updatedAt: 2 })).toBe("Autosaving...");
  pass(900);
  // This change comes 900 ms after the first and must begin the second anew. After the next 900
  // ms, 1800 have passed since the first change but only 900 since this one, so the label still
  // says Autosaving; 100 more make the full 1000.
  show({ ...note, updatedAt: 3 });
  pass(900);
  expect(show({ ...note, updatedAt: 3 })).toBe("Autosaving...");
  pass(100);
  expect(show({ ...note, updatedAt: 3 })).toBe("Autosaved");
  show({ ...note, updatedAt: 4 });
  // No time passes between the change and the other pin, so the label has to follow the note that
  // is shown and not a second that still runs.
  expect(show(EMPTY_NOTE(5))).toBe("Autosaved");
  act(() => root.unmount());
});

it("the arrow keys lead through the pin's options", () => {
  // Only an element that is in the document can have the focus, so this page is attached to the
  // body, unlike the one above.
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  act(() =>
    root.render(<SavedPinHeader note={EMPTY_NOTE(1)} isMenuOpen onMenuChange={nothing} {...actions} />),
  );
  const press = (key: string) => {
    // React listens at the root, so the key has to bubble up from the focused option.
    document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
    return document.activeElement!.textContent!.trim();
  };
  expect(["ArrowDown", "ArrowUp"].map(press)).toEqual(["Pin info", "Delete"]);
  act(() => root.unmount());
});
