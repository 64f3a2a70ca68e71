// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { AutoClearButton } from "../../../src/screens/controls/AutoClearButton.js";

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

let root: Root;
const chosen = vi.fn();
const show = (seconds: number, deadline: number | null = null) =>
  act(() => root.render(<AutoClearButton seconds={seconds} deadline={deadline} onChange={chosen} />));
const button = () => document.querySelector("button")!;
const press = () => act(() => button().click());
const pass = (milliseconds: number) => act(() => vi.advanceTimersByTime(milliseconds));

beforeEach(() => {
  vi.useFakeTimers();
  chosen.mockClear();
  document.body.innerHTML = "<div></div>";
  root = createRoot(document.body.firstElementChild!);
});
afterEach(() => {
  act(() => root.unmount());
  vi.useRealTimers();
});

it("sends only the last of several quick presses", () => {
  show(0);
  press();
  press();
  // Runs the timer that is due at once. Both presses came before it, so the step between 0 and 30
  // is never reported.
  pass(0);
  expect(chosen.mock.calls).toEqual([[30]]);
  expect(button().title).toBe("Auto-delete after 30s");
});

it("keeps a choice on the button while older values still arrive", () => {
  show(30);
  press();
  pass(0);
  show(15);
  expect(button().ariaLabel).toBe("Auto-delete 1min");
  // The value that was chosen has now come back, which ends the wait. The 15 before it was ignored
  // as older, but the 0 after it is news and is shown.
  show(60);
  show(0);
  expect(button().ariaLabel).toBe("Auto-delete off");
});

it("warns in the last five seconds before the deadline only", () => {
  const isWarning = () => /warning/.test(button().className);
  show(15, Date.now() + 20_000);
  // The waits add up to 14,999, 15,001, 19,999 and 20,002 milliseconds. That is just before and
  // after the last five seconds begin, and just before and after the deadline.
  const seen = [14_999, 2, 4998, 3].map((milliseconds) => {
    pass(milliseconds);
    return isWarning();
  });
  expect(seen).toEqual([false, true, true, false]);
});
