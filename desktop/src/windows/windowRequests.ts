/*
 * Answers a page's requests about its own window and for showing the other one. The window to
 * change is taken from the sender, not from an argument, so a page can't name another.
 */
import type { ChannelHandlers } from "../bridge/register.js";
import type { ApplicationWindows } from "./applicationWindows.js";
import { setPanelExtension } from "./panelExtension.js";

/** What a page may do with its own window, and how the two windows call each other. */
export const createWindowRequests = (windows: ApplicationWindows) =>
  ({
    "nuvrel:window-minimize": async (sender) => {
      await sender.minimize();
      return true;
    },
    "nuvrel:window-toggle-maximize": async (sender) => {
      await sender.setMaximized(!sender.state.maximized);
      return sender.state.maximized;
    },
    "nuvrel:window-close": (sender) => {
      sender.close();
      return true;
    },
    "nuvrel:set-always-on-top": async (sender, enabled) => {
      // Only the boolean true switches it on; a string such as "true" or a missing value counts as
      // off.
      await sender.setOnTop(enabled === true);
      return sender.state.onTop;
    },
    "nuvrel:set-panel-extension": (sender, height) =>
      setPanelExtension(sender, windows.panelOf(sender), height),
    "nuvrel:open-pin-board": () => windows.showPinBoard(),
    "nuvrel:show-live-note": () => windows.showLiveNote(),
  }) satisfies Partial<ChannelHandlers>;
