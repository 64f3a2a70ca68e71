// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, test, vi } from "vitest";
import type { WindowControlsBridge } from "../../../src/bridge/desktopBridge.js";
import { DesktopWindowFrame } from "../../../src/screens/frame/DesktopWindowFrame.js";

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
afterEach(() => {
  // The frame finds its bridge in this global, so one left behind would make the next test look as
  // if it ran inside the application.
  globalThis.nuvrelWindowControls = undefined;
});

/** The frame on this platform, and what it asked of its window. */
function show(platform?: string, finish?: () => Promise<void>) {
  const asked: string[] = [];
  const ask = (action: string) => async () => {
    // Noted before the throw, so each request is seen although it fails. The failure shows that
    // the frame copes with a rejected request.
    asked.push(action);
    throw new Error("Failures are ignored.");
  };
  // Without a platform no bridge is set, which is how the frame finds things outside the
  // application.
  if (platform)
    globalThis.nuvrelWindowControls = {
      platform,
      usesNativeOverlay: platform !== "linux",
      minimize: ask("minimize"),
      toggleMaximize: ask("toggleMaximize"),
      close: ask("close"),
    } as unknown as WindowControlsBridge;
  const container = document.createElement("div");
  act(() =>
    createRoot(container).render(<DesktopWindowFrame title="Pin Board" {...(finish && { finish })} />),
  );
  const [title] = container.querySelectorAll("header span");
  const doubleClick = (element: Element) =>
    element.dispatchEvent(new MouseEvent("dblclick", { bubbles: true }));
  document.body.replaceChildren(container);
  return { asked, title: title!, buttons: [...container.querySelectorAll("button")], doubleClick };
}

test("the frame draws the window's buttons; a double click beside them maximises", async () => {
  const { asked, title, buttons, doubleClick } = show("linux");
  expect(title.textContent).toBe("Pin Board");
  for (const button of buttons) button.click();
  // Lets the rejected requests of the three clicks settle before the list is compared.
  await act(async () => {});
  expect(asked).toEqual(["minimize", "toggleMaximize", "close"]);
  // The event starts inside a button and bubbles up through the bar, where it must not count as a
  // double click on the empty part. The list therefore stays at three.
  doubleClick(buttons[0]!.firstElementChild!);
  expect(asked).toHaveLength(3);
  doubleClick(title);
  expect(asked.at(-1)).toBe("toggleMaximize");
  expect(asked).toHaveLength(4);
});

test("Tab reaches what is in the window before its buttons", () => {
  globalThis.nuvrelWindowControls = { platform: "linux" } as WindowControlsBridge;
  const container = document.createElement("div");
  act(() =>
    createRoot(container).render(
      <DesktopWindowFrame>
        <button type="button">Approve</button>
      </DesktopWindowFrame>,
    ),
  );
  // querySelector returns the first button in document order, which is also the order that Tab
  // follows here.
  expect(container.querySelector("button")!.textContent).toBe("Approve");
});

test.each(["win32", "darwin"])("on %s the platform has its own", (platform) => {
  const { asked, title, buttons, doubleClick } = show(platform);
  expect(buttons).toEqual([]);
  // The platform handles the double click itself, so the frame must ask for nothing.
  doubleClick(title);
  expect(asked).toEqual([]);
});

test("a window that the desktop closes finishes first, and one that is loaded anew doesn't wait", async () => {
  const navigation = new EventTarget();
  vi.stubGlobal("navigation", navigation);
  // A placeholder until the promise below is made; its executor runs at once and puts the real
  // resolver here.
  let finish = () => {};
  const finished = new Promise<void>((done) => {
    finish = done;
  });
  const { asked } = show("darwin", () => finished);
  // dispatchEvent returns false when a listener cancelled the event, so true here means that the
  // frame keeps the window open.
  const isHeld = () => !dispatchEvent(new Event("beforeunload", { cancelable: true }));
  expect(isHeld()).toBe(true);
  await act(async () => {});
  expect(asked).toEqual([]);
  // Only now is the work done, and the frame itself asks for the close that it held back before.
  await act(async () => finish());
  expect(asked).toEqual(["close"]);
  // A navigate event announces that the page is being loaded anew, after which beforeunload must
  // pass without being held.
  navigation.dispatchEvent(new Event("navigate"));
  expect(isHeld()).toBe(false);
});

test("outside the application the buttons do nothing", () => {
  const { buttons } = show();
  expect(buttons).toHaveLength(3);
  for (const button of buttons) button.click();
});
