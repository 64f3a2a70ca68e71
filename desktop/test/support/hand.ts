import { execFile } from "node:child_process";
import { promisify } from "node:util";
import type { ShellWindow } from "@vantorel/shell";
import { vi } from "vitest";

export interface Hand {
  /** Keys and pointer of the display, for whichever window has them: arguments of `xdotool`. */
  do(...actions: string[]): Promise<unknown>;
  /** Moves to the middle of an element and clicks there, or does what is given instead. */
  press(window: ShellWindow, selector: string, ...click: string[]): Promise<void>;
}

export function handAt(display: string): Hand {
  const hand = (...actions: string[]) =>
    promisify(execFile)("xdotool", actions, { env: { ...process.env, DISPLAY: display } });
  return {
    do: hand,
    async press(window, selector, ...click) {
      const element = `document.querySelector(${JSON.stringify(selector)})`;
      const middle = `(({ x, y, width, height }) => [x + width / 2, y + height / 2])(${element}.getBoundingClientRect())`;
      // As an eye would, it waits until the element is on the screen and has come to the pointer.
      const reach = async () => {
        const [left, top] = (await window.evaluate(middle)) as [number, number];
        const { x, y } = window.contentBounds;
        await hand("mousemove", String(Math.round(x + left)), String(Math.round(y + top)));
        return window.evaluate(`${element}.matches(":hover")`);
      };
      await vi.waitUntil(() => reach().catch(() => false), { interval: 20 });
      await hand(...(click.length > 0 ? click : ["click", "1"]));
    },
  };
}
