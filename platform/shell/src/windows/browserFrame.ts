/*
 * Carries out a frame's commands through DevTools calls on the window that holds the session's
 * page. Commands send their change and then run refresh, which reads the bounds back, replaces the
 * shared state and passes it to options.changed. So the state follows what the browser reports,
 * not what was asked for; only visible also depends on an earlier reveal.
 */
import type { DevTools } from "../browser/devTools.js";
import type { Rect } from "../types.js";
import type { Frame, FrameOptions, FrameState } from "./frame.js";

type Bounds = { left: number; top: number; width: number; height: number; windowState: string };

/**
 * A window moved by the browser alone: without a display, and on desktops whose windows the shell can't reach.
 * There it has no minimum size, ratio or place on top while the user resizes it.
 */
export async function openBrowserFrame(
  devTools: DevTools,
  sessionId: string,
  options: FrameOptions,
): Promise<Frame & { refresh(): Promise<void> }> {
  const { windowId } = await devTools.send<{ windowId: number }>("Browser.getWindowForTarget", {}, sessionId);
  const set = (bounds: Partial<Bounds>) => devTools.send("Browser.setWindowBounds", { windowId, bounds });
  let state: FrameState = {
    bounds: options.bounds,
    normalBounds: options.bounds,
    contentBounds: options.bounds,
    visible: false,
    maximized: false,
    fullscreen: false,
    onTop: false,
    focused: false,
  };

  async function refresh(): Promise<void> {
    const { bounds } = await devTools.send<{ bounds: Bounds }>("Browser.getWindowBounds", { windowId });
    // A window not yet revealed counts as hidden, even while the browser reports it as "normal".
    const visible = state.visible && bounds.windowState !== "minimized";
    const rect = { x: bounds.left, y: bounds.top, width: bounds.width, height: bounds.height };
    state = {
      ...state,
      bounds: rect,
      contentBounds: rect,
      normalBounds: bounds.windowState === "normal" ? rect : state.normalBounds,
      visible,
      focused: visible, // nobody tells which one has the keyboard
      maximized: bounds.windowState === "maximized",
      fullscreen: bounds.windowState === "fullscreen",
    };
    options.changed(state);
  }
  async function setWindowState(windowState: string): Promise<void> {
    await set({ windowState });
    await refresh();
  }
  async function setBounds({ x, y, width, height }: Rect): Promise<void> {
    // No ratio is passed because this frame keeps none. With a minimum width of 400, a request for
    // 320.4 becomes 400, and one for 500.6 becomes 501.
    const { minimum } = options.limits(null);
    await set({
      left: Math.round(x),
      top: Math.round(y),
      width: Math.round(Math.max(width, minimum.width)),
      height: Math.round(Math.max(height, minimum.height)),
    });
    await refresh();
  }

  // Runs options.changed once before the caller has the frame; a failure here rejects the whole
  // opening.
  await setBounds(options.bounds);
  return {
    refresh,
    setBounds,
    async reveal() {
      // Must come before refresh, which can only keep or clear this flag.
      state = { ...state, visible: true };
      const { bounds } = await devTools.send<{ bounds: Bounds }>("Browser.getWindowBounds", { windowId });
      // Only a minimised window is restored, so a maximised or full-screen one keeps its state.
      if (bounds.windowState === "minimized") await set({ windowState: "normal" });
      await devTools.send("Page.bringToFront", {}, sessionId);
      await refresh();
    },
    async revealBehind() {
      state = { ...state, visible: true };
      await refresh();
    },
    minimize: () => setWindowState("minimized"),
    setMaximized: (on) => setWindowState(on ? "maximized" : "normal"),
    setFullscreen: (on) => setWindowState(on ? "fullscreen" : "normal"),
    async setOnTop() {},
    async setAspectRatio() {},
    place: (bounds) => void setBounds(bounds).catch(() => {}), // the window may have gone
    release() {},
  };
}
