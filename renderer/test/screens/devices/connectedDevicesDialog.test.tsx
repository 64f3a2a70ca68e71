// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it } from "vitest";
import { ConnectedDevicesDialog } from "../../../src/screens/devices/ConnectedDevicesDialog.js";
import { DesktopWindowFrame } from "../../../src/screens/frame/DesktopWindowFrame.js";

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

let root: Root;
/**
 * Collects the device ids that onDelete receives. It is made anew for each test, before the dialog
 * that writes to it is rendered.
 */
let removed: (string | undefined)[];
beforeEach(() => {
  const phone = { clientId: "phone", deviceId: "phone", deviceKind: "mobile", deviceName: "Phone" } as const;
  root = createRoot(document.body.appendChild(document.createElement("div")));
  removed = [];
  const none = () => {};
  act(() =>
    root.render(
      <DesktopWindowFrame>
        <ConnectedDevicesDialog
          devices={[{ ...phone, isLive: true, isEditing: false }]}
          group={{ members: [] }}
          deviceId="desk"
          deviceName="Desk"
          operationError={null}
          pendingRemovalIds={[]}
          onClose={none}
          onRename={none}
          onRenameThisDevice={none}
          onDelete={({ deviceId }) => removed.push(deviceId)}
          onAddDevice={none}
        />
      </DesktopWindowFrame>,
    ),
  );
});
afterEach(() => act(() => root.unmount()));

/** With which press of a quick row of them. */
const press = (target: Element, detail = 1) =>
  act(() => {
    // A real press begins with pointerdown, which click() wouldn't send. The detail of the click
    // is its number in a quick row, so 2 means the second half of a double click.
    target.dispatchEvent(new Event("pointerdown", { bubbles: true }));
    target.dispatchEvent(new MouseEvent("click", { bubbles: true, detail }));
  });
/**
 * Compares the whole text, so that "Remove" in the menu isn't confused with "Remove device" in the
 * question.
 */
const button = (text: string) =>
  [...document.querySelectorAll("button")].find(({ textContent }) => textContent === text)!;

it("a device's menu closes at a press elsewhere, and one on another device's button opens that one's", () => {
  const open = () => document.querySelector("[aria-expanded=true]")?.getAttribute("aria-label");
  // The second press both closes the phone's menu and opens the other one, without a further press
  // in between. The heading has no menu, so after it none is open and the label is undefined.
  const seen = ["[aria-label='Options for Phone']", "[aria-label='Options for Desk']", "h2"].map(
    (selector) => {
      press(document.querySelector(selector)!);
      return open();
    },
  );
  expect(seen).toEqual(["Options for Phone", "Options for Desk", undefined]);
});

it("a double click on Remove doesn't answer the question that appears under the pointer", () => {
  press(document.querySelector("[aria-label='Options for Phone']")!);
  press(button("Remove"));
  // The question is already there, but this click still belongs to the double click that opened
  // it, so nothing may be removed. The same button pressed afresh, with a detail of 1, does remove
  // the phone.
  press(button("Remove device"), 2);
  expect(removed).toEqual([]);
  press(button("Remove device"));
  expect(removed).toEqual(["phone"]);
});
