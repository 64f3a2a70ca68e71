import type { Rect } from "../types.js";
import type { SizeLimits } from "./sizeLimits.js";

/** All a window shows to the outside, in device-independent pixels. */
export interface FrameState {
  bounds: Rect;
  /** Those it returns to from maximised, minimised or full screen. */
  normalBounds: Rect;
  contentBounds: Rect;
  /** On the screen, that is neither hidden nor minimised. */
  visible: boolean;
  maximized: boolean;
  fullscreen: boolean;
  onTop: boolean;
  /** Whether it has the keyboard. */
  focused: boolean;
}

/**
 * The part of a window that belongs to the desktop: its place, size and standing among other windows. Commands
 * resolve when the state has followed, or when the desktop has had its time to follow and didn't.
 */
export interface Frame {
  /** Shows a hidden or minimised window, brings it to the top and focuses it. */
  reveal(): Promise<void>;
  /** Shows a hidden window behind the one that has the keyboard, and leaves it there. */
  revealBehind(): Promise<void>;
  minimize(): Promise<void>;
  setMaximized(on: boolean): Promise<void>;
  setFullscreen(on: boolean): Promise<void>;
  setOnTop(on: boolean): Promise<void>;
  setBounds(bounds: Rect): Promise<void>;
  /** Width to height, or null for none. */
  setAspectRatio(ratio: number | null): Promise<void>;
  /** Moves or resizes at once, without waiting: for each step of a drag. */
  place(bounds: Rect): void;
  /** Stops following the window, which has gone. */
  release(): void;
}

/** Of a window that is still hidden. */
export interface FrameOptions {
  bounds: Rect;
  /** What the window keeps to with this ratio; another screen may have room for more. */
  limits(ratio: number | null): SizeLimits;
  /** Whether the desktop draws its title bar and borders. */
  decorated: boolean;
  title: string;
  /** "#rrggbb" */
  background: string;
  /** The state has changed, or may have. */
  changed(state: FrameState): void;
  /** The window has gone from the desktop: with its page, with its browser, or because another program has destroyed it. */
  destroyed(): void;
}
