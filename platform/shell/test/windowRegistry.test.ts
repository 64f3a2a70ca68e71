import { expect, test, vi } from "vitest";
import type { Browser } from "../src/browser/launchBrowser.js";
import { deferred } from "../src/deferred.js";
import { WindowRegistry } from "../src/windows/windowRegistry.js";

test("a window goes to its page only when the browser has noted the page's scripts", async () => {
  const prepared = deferred<void>();
  let attach: (event: object) => void = () => {};
  const screen = { availLeft: 0, availTop: 0, availWidth: 1600, availHeight: 1000 };
  const bounds = { left: 0, top: 0, width: 484, height: 638, windowState: "normal" };
  const devTools = {
    on(name: string, run: typeof attach) {
      if (name === "Target.attachedToTarget") attach = run;
    },
    send: vi.fn(async () => ({ screenInfos: [screen], windowId: 1, bounds })),
  };
  const browser = { devTools, openWindow: async () => {} } as unknown as Browser;
  const registry = new WindowRegistry({
    display: null,
    workAreas: [],
    prepare: () => prepared.promise,
    closed() {},
    screensChanged() {},
  });
  registry.follow(browser);
  const size = { width: 484, height: 638 };
  const window = registry.open(
    {
      kind: "application",
      title: "Vantorel",
      background: "#222027",
      bounds: size,
      minimum: size,
      visible: false,
      mayNavigate: () => true,
      openRequested() {},
    },
    Promise.resolve(browser),
  );
  void window.load("vantorel-app://app/index.html");
  attach({ sessionId: "session", targetInfo: { targetId: "page", type: "page", url: window.entry } });
  const hasTarget = vi.fn();
  const target = window.firstTarget().then(hasTarget);
  await vi.waitFor(() =>
    expect(devTools.send).toHaveBeenCalledWith("Browser.getWindowBounds", { windowId: 1 }),
  );
  await new Promise((done) => setTimeout(done, 20));
  expect(hasTarget).not.toHaveBeenCalled();
  prepared.resolve();
  await target;
});
