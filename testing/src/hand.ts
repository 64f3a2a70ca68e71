import { execFile } from "node:child_process";
import { promisify } from "node:util";
import type { ShellWindow } from "@vantorel/shell";
import type { ChromiumWindow } from "@vantorel/shell/windows/chromiumWindow";
import type { X11Frame } from "@vantorel/shell/windows/x11Frame";
import { vi } from "vitest";

/** A window, or the title of one that another program shows. */
type Target = ShellWindow | string;
/** A point of the page, or the selector of an element. */
type Place = readonly [x: number, y: number] | string;
/** Arguments of `xdotool`. */
type Actions = (string | number)[];

/** The keys and the pointer of a display. A busy desktop brings a window its keyboard late; like a user, a hand waits. */
export interface Hand {
  /** Does this once the window has the keyboard: before, the keys would go elsewhere. */
  do(window: Target, ...actions: Actions): Promise<void>;
  /** Moves to this place, for an element to its middle, and clicks there, or does what is given instead. */
  press(window: ShellWindow, place: Place, ...click: Actions): Promise<void>;
  hasKeyboard(window: Target): Promise<boolean>;
}

export function handAt(display: string): Hand {
  const env = { ...process.env, DISPLAY: display };
  const act = async (...actions: Actions) =>
    (await promisify(execFile)("xdotool", actions.map(String), { env })).stdout.trim();
  const until = (condition: () => Promise<unknown>) =>
    vi.waitUntil(() => condition().catch(() => false), { interval: 20 });

  // Only the display knows: a window manager calls a window active too early, and so does a page that has just loaded.
  async function hasKeyboard(window: Target): Promise<boolean> {
    if (typeof window === "string") return (await act("getwindowfocus", "getwindowname")) === window;
    const frame = (window as ChromiumWindow).frame as X11Frame | null;
    return Number(await act("getwindowfocus")) === frame?.id;
  }

  return {
    hasKeyboard,
    async do(window, ...actions) {
      await until(() => hasKeyboard(window));
      await act(...actions);
    },
    async press(window, place, ...click) {
      const isElement = typeof place === "string";
      const element = isElement
        ? `document.querySelector(${JSON.stringify(place)})`
        : `document.elementFromPoint(${place})`;
      const middle = `(({ x, y, width, height }) => [x + width / 2, y + height / 2])(${element}.getBoundingClientRect())`;
      // As an eye would, it waits until the place is on the screen and has come to the pointer.
      await until(async () => {
        const [left, top] = isElement ? ((await window.evaluate(middle)) as [number, number]) : place;
        const { x, y } = window.contentBounds;
        await act("mousemove", Math.round(x + left), Math.round(y + top));
        return window.evaluate(`${element}.matches(":hover")`);
      });
      await act(...(click.length > 0 ? click : ["click", 1]));
    },
  };
}
