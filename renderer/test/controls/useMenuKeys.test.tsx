// @vitest-environment jsdom
import { act, useRef, useState } from "react";
import { createRoot } from "react-dom/client";
import { expect, test } from "vitest";
import { useMenuKeys } from "../../src/controls/useMenuKeys.js";

// Tells React that act is in use here; without it, React warns about updates in tests.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * Mounted only while open, so opening and closing the menu also starts and ends the hook.
 */
function Menu() {
  const element = useRef<HTMLDivElement>(null);
  useMenuKeys(element);
  return (
    <div ref={element}>
      {["Rename", "Busy", "Remove"].map((name) => (
        <button key={name} type="button" disabled={name === "Busy"}>
          {name}
        </button>
      ))}
    </div>
  );
}

function Page() {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <textarea />
      <button type="button" onClick={() => setOpen(!isOpen)}>
        Options
      </button>
      {isOpen && <Menu />}
    </>
  );
}

test("the arrow keys lead through a menu and whoever had the focus before has it back", () => {
  const container = document.body.appendChild(document.createElement("div"));
  act(() => createRoot(container).render(<Page />));
  const [field, options] = container.querySelectorAll<HTMLElement>("textarea, button");
  const toggle = () => act(() => options!.click());
  // Sent to whatever has the focus, as a real key would be, and bubbling up to listeners further
  // out.
  const press = (key: string) => {
    document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
    return document.activeElement!.textContent;
  };
  options!.focus();
  toggle();
  // Down skips the disabled Busy and wraps from Remove to Rename; Up wraps the other way.
  const keys = ["ArrowDown", "ArrowDown", "ArrowDown", "ArrowUp", "Home", "End"];
  expect(keys.map(press)).toEqual(["Rename", "Remove", "Rename", "Remove", "Rename", "Remove"]);
  toggle();
  expect(document.activeElement).toBe(options);

  // A click made by script doesn't move the focus, so the text field keeps it until the first
  // arrow key. Typing a letter then gives it back.
  field!.focus();
  toggle();
  expect(press("ArrowDown")).toBe("Rename");
  press("a");
  expect(document.activeElement).toBe(field);
});
