// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test } from "vitest";
import { PairingScreen } from "../../../src/screens/pairing/PairingScreen.js";

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test("what was wrong with another device's code isn't said of one's own, nor of the next one", () => {
  const container = document.createElement("div");
  const root = createRoot(container);
  const ignore = () => {};
  const show = (error: string | null) =>
    act(() =>
      root.render(
        <PairingScreen
          code="123456"
          pairingUrl=""
          ready
          error={error}
          onJoin={ignore}
          onUseWithoutConnecting={ignore}
          onManualDecision={ignore}
          onManualCancel={ignore}
        />,
      ),
    );
  // Compares the whole label and throws if no button has it, so each press also proves that the
  // view before it offers that button.
  const press = (label: string) =>
    act(() =>
      [...container.querySelectorAll("button")].find((button) => button.textContent === label)!.click(),
    );
  const type = (text: string) =>
    act(() => {
      const field = container.querySelector("input")!;
      // React remembers a value set on the field itself and would ignore the input event as no
      // change. The prototype's setter goes past that, so the change handler runs.
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")!.set!.call(field, text);
      field.dispatchEvent(new Event("input", { bubbles: true }));
    });
  const alert = () => container.querySelector("[role=alert]")?.textContent;
  show(null);
  press("Enter another device’s code");
  // Arrives while the form for another device's code is open, and so belongs to that form: it is
  // gone beside one's own code and back on return.
  show("Incorrect code.");
  expect(alert()).toBe("Incorrect code.");
  press("Show my QR code");
  expect(alert()).toBeUndefined();
  press("Enter another device’s code");
  expect(alert()).toBe("Incorrect code.");
  // The message was about the digits before this one, so typing takes it away although the error
  // property is still the same.
  type("4");
  expect(alert()).toBeUndefined();
  // Submitting brings the message back without a new error property, since show isn't called in
  // between.
  act(() => void container.querySelector("form")!.dispatchEvent(new Event("submit", { bubbles: true })));
  expect(alert(), "the same is wrong with this one").toBe("Incorrect code.");
  type("45");
  press("Show my QR code");
  // Arrives while one's own code is shown, so it belongs there and outlasts a visit to the form
  // and back.
  show("No code could be created.");
  expect(alert()).toBe("No code could be created.");
  press("Enter another device’s code");
  press("Show my QR code");
  expect(alert(), "nothing was wrong with another's").toBe("No code could be created.");
  // The null in between is what makes the same sentence count as a new failure.
  show(null);
  show("No code could be created.");
  expect(alert(), "it has failed once more").toBe("No code could be created.");
});
