// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { AutoClearOutline } from "../../../src/screens/controls/AutoClearOutline.js";
import { PinColorPicker } from "../../../src/screens/controls/PinColorPicker.js";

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
afterEach(() => {
  act(() => root.unmount());
  vi.useRealTimers();
});

it("the countdown line is whole during the grace, half at half-time and gone at the deadline", () => {
  // The deadline is 35 seconds away for a countdown of 30, which leaves a grace of 5 in which the
  // line must not shrink.
  act(() => root.render(<AutoClearOutline seconds={30} deadline={Date.now() + 35_000} />));
  const shown = [5000, 15_000, 15_000].map((milliseconds) => {
    // The extra 20 milliseconds put each reading just past its mark, at about 5, 20 and 35 seconds
    // in all.
    act(() => vi.advanceTimersByTime(milliseconds + 20));
    const line = document.querySelector("path:last-child")!;
    const [length] = line.getAttribute("stroke-dasharray")!.split(" ");
    // Turns the dash offset into the share of the line still drawn: an offset of 0 gives 1, minus
    // half the length gives 0.5, and minus the whole length gives 0.
    return 1 + Number(line.getAttribute("stroke-dashoffset")) / Number(length);
  });
  expect(shown).toEqual([expect.closeTo(1, 1), expect.closeTo(0.5, 1), 0]);
});

it("the palette tells the colour's key, and saves only where that is possible", () => {
  const onChange = vi.fn();
  // Renders into the same root each time, so between the two calls nothing but onPin differs, and
  // the save button must depend on it.
  const show = (onPin?: () => void) =>
    act(() => root.render(<PinColorPicker value="blue" {...{ onChange, onPin }} onClose={() => {}} />));
  show();
  const named = (name: string) => document.querySelector<HTMLElement>(`[aria-label="${name}"]`);
  expect(document.querySelector("[aria-selected=true]")).toBe(named("blue"));
  act(() => named("orange")!.click());
  expect(onChange.mock.calls).toEqual([["orange"]]);
  expect(named("Save pin")).toBeNull();
  show(() => {});
  expect(named("Save pin")).not.toBeNull();
});
