// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it } from "vitest";
import { ConnectedDevicesDialog } from "../../../src/screens/devices/ConnectedDevicesDialog.js";

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

it("a device's menu closes at a press elsewhere, and one on another device's button opens that one's", () => {
  const phone = { clientId: "phone", deviceId: "phone", deviceKind: "mobile", deviceName: "Phone" } as const;
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  const none = () => {};
  act(() =>
    root.render(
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
        onDelete={none}
        onAddDevice={none}
      />,
    ),
  );
  const press = (selector: string) =>
    act(() => {
      const target = document.querySelector<HTMLElement>(selector)!;
      target.dispatchEvent(new Event("pointerdown", { bubbles: true }));
      target.click();
    });
  const open = () => document.querySelector("[aria-expanded=true]")?.getAttribute("aria-label");

  const seen = ["[aria-label='Options for Phone']", "[aria-label='Options for Desk']", "h2"].map(
    (selector) => {
      press(selector);
      return open();
    },
  );
  expect(seen).toEqual(["Options for Phone", "Options for Desk", undefined]);
  act(() => root.unmount());
});
