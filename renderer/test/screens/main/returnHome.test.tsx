// @vitest-environment jsdom
import { EMPTY_NOTE, type NuvrelNote } from "@vantorel/protocol";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, it, vi } from "vitest";
import { useReturnHome } from "../../../src/screens/main/useReturnHome.js";

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
afterEach(() => void vi.useRealTimers());

/**
 * A pin is open when the active note isn't the live one. When others save the note that is being
 * written in, the window sees it turn from live into saved.
 */
const [saved, live] = [EMPTY_NOTE(1), EMPTY_NOTE(2)];
/**
 * The calls are never reset, so each number expected below is the total so far.
 */
const goHome = vi.fn();
function Note({ open, isWriting }: { open: NuvrelNote; isWriting: boolean }) {
  useReturnHome({ active: open, live }, isWriting, goHome);
  return null;
}

it("who was writing in a note that others save goes on there until he leaves it; any other saved pin closes at once", () => {
  vi.useFakeTimers();
  const text = document.body.appendChild(document.createElement("textarea"));
  const hasFocus = vi.spyOn(document, "hasFocus").mockReturnValue(true);
  const root = createRoot(document.createElement("div"));
  /** How often the window has gone home when this has been shown for so long. */
  const show = (open: NuvrelNote, isWriting: boolean, milliseconds = 0) => {
    act(() => root.render(<Note open={open} isWriting={isWriting} />));
    // The time passes after the render, when the effects have already started or stopped their
    // timers.
    act(() => void vi.advanceTimersByTime(milliseconds));
    return goHome.mock.calls.length;
  };
  expect(show(saved, false)).toBe(1);
  // Writing in the live note is what earns the reprieve for the saved note that follows.
  expect(show(live, true)).toBe(1);
  expect(show(saved, true, 100_000)).toBe(1);
  // Fifty seconds of rest are too short to leave, and the writing that follows breaks them off.
  expect(show(saved, false, 50_000)).toBe(1);
  expect(show(saved, true)).toBe(1);
  text.focus();
  // Even five minutes without a letter don't count while the text has the focus in a focused
  // window.
  expect(show(saved, false, 300_000)).toBe(1);
  hasFocus.mockReturnValue(false);
  // With the window's focus gone the minute runs: 59 seconds leave the total at 1, one more makes
  // it 2.
  expect(show(saved, false, 59_000)).toBe(1);
  expect(show(saved, false, 1000)).toBe(2);
  act(() => root.unmount());
});
