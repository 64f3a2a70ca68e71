// @vitest-environment jsdom
import { act, useRef, useState } from "react";
import { createRoot } from "react-dom/client";
import { expect, test } from "vitest";
import { useMenuKeys } from "../../src/controls/useMenuKeys.js";

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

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

test("the arrow keys lead through a menu that a button has opened, and the button has the focus back", () => {
  const container = document.body.appendChild(document.createElement("div"));
  act(() => createRoot(container).render(<Page />));
  const [field, options] = container.querySelectorAll<HTMLElement>("textarea, button");
  const toggle = () => act(() => options!.click());
  const focused = () => document.activeElement!.textContent;
  const press = (key: string) => {
    document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
    return focused();
  };
  options!.focus();
  toggle();
  expect([focused(), ...["ArrowDown", "ArrowDown", "ArrowUp", "Home", "End"].map(press)]).toEqual([
    "Rename",
    "Remove",
    "Rename",
    "Remove",
    "Rename",
    "Remove",
  ]);
  toggle();
  expect(document.activeElement).toBe(options);

  field!.focus();
  toggle();
  expect(document.activeElement).toBe(field);
});
