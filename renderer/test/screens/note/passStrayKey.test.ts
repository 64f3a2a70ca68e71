// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { passStrayKey } from "../../../src/screens/note/passStrayKey.js";

it("a key is asked about once where the note is too long to be written in, and so can't take it", () => {
  const focusText = vi.fn();
  const listen = (event: KeyboardEvent) => passStrayKey(event, null, focusText);
  window.addEventListener("keydown", listen);
  // Sent from the body, the key reaches the listener on the window only because it bubbles;
  // otherwise focusText would stay uncalled whatever passStrayKey does.
  document.body.dispatchEvent(new KeyboardEvent("keydown", { key: "a", bubbles: true }));
  window.removeEventListener("keydown", listen);
  expect(focusText).toHaveBeenCalledOnce();
});
