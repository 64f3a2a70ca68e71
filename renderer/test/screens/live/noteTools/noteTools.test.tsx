// @vitest-environment jsdom
import { type AutoDeletedNote, EMPTY_NOTE } from "@vantorel/protocol";
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { PinContent } from "../../../../src/screens/content/PinContent.js";
import { AutoClearButton } from "../../../../src/screens/live/noteTools/AutoClearButton.js";
import { AutoClearOutline } from "../../../../src/screens/live/noteTools/AutoClearOutline.js";
import { ClearedNote } from "../../../../src/screens/live/noteTools/ClearedNote.js";
import { PinColorPicker } from "../../../../src/screens/live/noteTools/PinColorPicker.js";
import { PinActions } from "../../../../src/screens/live/PinActions.js";

Object.assign(globalThis, {
  IS_REACT_ACT_ENVIRONMENT: true,
  // There is no layout here, and so no size that could change.
  ResizeObserver: class {
    observe() {}
    disconnect() {}
  },
});

let root: Root;
beforeEach(() => {
  vi.useFakeTimers();
  document.body.innerHTML = "<div></div>";
  root = createRoot(document.body.firstElementChild!);
});
// Unmounting comes first, so that the components cancel their timers on the same fake clock that
// they set them on.
afterEach(() => {
  act(() => root.unmount());
  vi.useRealTimers();
});

describe("the auto-delete button", () => {
  const chosen = vi.fn();
  // Renders into the same root each time, so a second call passes new values to the button already
  // there and keeps its state.
  const show = (seconds: number, deadline: number | null = null) =>
    act(() => root.render(<AutoClearButton seconds={seconds} deadline={deadline} onChange={chosen} />));
  const button = () => document.querySelector("button")!;
  const press = () => act(() => button().click());
  const pass = (milliseconds: number) => act(() => vi.advanceTimersByTime(milliseconds));

  // From 0 the first press leads to 15 and the second to 30. Sending waits for a timer without
  // delay, which `pass(0)` lets run, and the 15 in between is never sent.
  it("sends only the last of several quick presses", () => {
    show(0);
    press();
    press();
    pass(0);
    expect(chosen.mock.calls).toEqual([[30]]);
    expect(button().title).toBe("Auto-delete after 30s");
  });

  // The press goes from 30 to 60. The 15 that comes then is an older value and is ignored; once 60
  // has come back, the choice counts as confirmed, and the later 0 is shown again.
  it("keeps a choice on the button while older values still arrive", () => {
    show(30);
    press();
    pass(0);
    show(15);
    expect(button().ariaLabel).toBe("Auto-delete 1min");
    show(60);
    show(0);
    expect(button().ariaLabel).toBe("Auto-delete off");
  });

  // The deadline is 20,000 ms away. The steps add up to 14,999, 15,001, 19,999 and 20,002, one
  // just before and one just after each end of the five seconds.
  it("warns in the last five seconds before the deadline only", () => {
    const isWarning = () => /warning/.test(button().className);
    show(15, Date.now() + 20_000);
    const seen = [14_999, 2, 4998, 3].map((milliseconds) => {
      pass(milliseconds);
      return isWarning();
    });
    expect(seen).toEqual([false, true, true, false]);
  });
});

it("Paste doesn't turn into Copy under the pointer, however others write: it would take the clipboard's place", () => {
  const content = { pasteIntoPin: vi.fn(), copyPinContent: vi.fn() };
  const actions = { onFormat() {}, onUndo() {}, onDraw() {}, onAddMedia() {} };
  const show = (isCopyable: boolean) =>
    act(() =>
      root.render(
        <PinActions
          content={content as Partial<PinContent> as PinContent}
          isCopyable={isCopyable}
          {...actions}
        />,
      ),
    );
  // The lookup goes by the missing title, not by the text, since the text is what changes between
  // Paste and Copy.
  const button = () => document.querySelector<HTMLElement>("button:not([title])")!;
  // The events have to bubble, because React listens at its root and not on the button.
  const move = (type: string) => act(() => button().dispatchEvent(new MouseEvent(type, { bubbles: true })));
  show(false);
  move("pointerover");
  show(true);
  // Copying is possible by now, but the pointer is still over the button, so the click must do
  // what the button said when the pointer came.
  act(() => button().click());
  expect(content.pasteIntoPin).toHaveBeenCalledOnce();
  move("pointerout");
  expect(button().textContent).toBe("Copy");
});

// Of the 35 seconds the first 5 are beyond the chosen 30 and leave the line whole. After 15 more
// it is half, after another 15 it is gone.
it("the countdown line is whole during the grace, half at half-time and gone at the deadline", () => {
  act(() => root.render(<AutoClearOutline seconds={30} deadline={Date.now() + 35_000} />));
  const shown = [5000, 15_000, 15_000].map((milliseconds) => {
    // The 20 ms on top let the next frame be drawn after the time has passed.
    act(() => vi.advanceTimersByTime(milliseconds + 20));
    const line = document.querySelector("path:last-child")!;
    const [length] = line.getAttribute("stroke-dasharray")!.split(" ");
    // The offset runs from 0 down to minus the length, so this gives the visible share: an offset
    // of minus half the length makes 0.5.
    return 1 + Number(line.getAttribute("stroke-dashoffset")) / Number(length);
  });
  expect(shown).toEqual([expect.closeTo(1, 1), expect.closeTo(0.5, 1), 0]);
});

it("the palette tells the colour's key, and saves only where that is possible", () => {
  const onChange = vi.fn();
  const show = (onPin?: () => void) =>
    act(() => root.render(<PinColorPicker value="blue" {...{ onChange, onPin }} onClose={() => {}} />));
  show();
  const named = (name: string) => document.querySelector<HTMLElement>(`[aria-label="${name}"]`);
  expect(document.querySelector("[aria-selected=true]")).toBe(named("blue"));
  act(() => named("orange")!.click());
  expect(onChange.mock.calls).toEqual([["orange"]]);
  expect(named("Save pin")).toBeNull();
  // With a handler for saving, the palette has to show the button that was missing before.
  show(() => {});
  expect(named("Save pin")).not.toBeNull();
});

it("an empty note tells where the timer has put the last one, until that is restored or one writes on", () => {
  const written = { ...EMPTY_NOTE(1), text: "milk" };
  const [next, later] = [EMPTY_NOTE(2), { ...EMPTY_NOTE(2), text: "bread" }];
  // Zero seconds stands for a note deleted by hand, for which no message is due.
  const deleted = (note: typeof written, autoClearSeconds: 0 | 15): AutoDeletedNote => ({
    id: `entry of ${note.id}`,
    note,
    deletedAt: 2,
    autoClearSeconds,
    deletionReason: autoClearSeconds === 0 ? "manual" : "timer",
  });
  const cleared = deleted(written, 15);
  const show = (live: typeof written, ...history: AutoDeletedNote[]) => {
    act(() => root.render(<ClearedNote live={live} history={history} />));
    return document.body.textContent;
  };
  const told = "Deleted by the 15s timer. It’s in the pin board’s History.";
  // One component sees all of these in turn, so the order counts. `next` with `cleared` shows
  // nothing at the first rendering, but does so later, after `written` has been the live note.
  // Once "bread" has been written the message is over, even when the empty note returns.
  expect([show(next, cleared), show(written, cleared), show(next)]).toEqual(["", "", ""]);
  expect([show(next, deleted(written, 0)), show(next, cleared)]).toEqual(["", told]);
  expect([show(later, cleared), show(next, cleared)]).toEqual(["", ""]);
});
