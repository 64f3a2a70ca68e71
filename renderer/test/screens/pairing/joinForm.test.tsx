// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { JoinForm } from "../../../src/screens/pairing/JoinForm.js";

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test("digits as an input method for Japanese writes them pair too", () => {
  const container = document.createElement("div");
  const join = vi.fn();
  const form = <JoinForm text="９１０　２９９" joining={false} onTextChange={() => {}} onJoin={join} />;
  act(() => createRoot(container).render(form));
  act(() => void container.querySelector("form")!.dispatchEvent(new Event("submit", { bubbles: true })));
  expect(join).toHaveBeenCalledWith("910 299");
});
