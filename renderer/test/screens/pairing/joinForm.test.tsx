// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { JoinForm } from "../../../src/screens/pairing/JoinForm.js";

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test("a code that was refused is selected as soon as its field takes letters again", () => {
  const container = document.createElement("div");
  const root = createRoot(container);
  const render = (joining: boolean) =>
    act(() =>
      root.render(<JoinForm text="111222" joining={joining} onTextChange={() => {}} onJoin={() => {}} />),
    );
  render(true);
  const field = container.querySelector("input")!;
  // Puts the caret at the end first, so that a selection from 0 to 6 can only come from the form
  // when joining turns false.
  field.setSelectionRange(6, 6);
  render(false);
  expect([field.selectionStart, field.selectionEnd]).toEqual([0, 6]);
});

test("digits as an input method for Japanese writes them pair too", () => {
  const container = document.createElement("div");
  const join = vi.fn();
  const form = <JoinForm text="９１０　２９９" joining={false} onTextChange={() => {}} onJoin={join} />;
  act(() => createRoot(container).render(form));
  // React listens at the root's container, so the submit event has to bubble up from the form to
  // be noticed.
  act(() => void container.querySelector("form")!.dispatchEvent(new Event("submit", { bubbles: true })));
  // Full-width digits become plain ones, and the wide space between them becomes an ordinary space
  // and isn't dropped.
  expect(join).toHaveBeenCalledWith("910 299");
});
