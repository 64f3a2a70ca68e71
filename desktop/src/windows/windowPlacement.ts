import { readFileSync, writeFileSync } from "node:fs";
import { isRecord } from "@vantorel/protocol";
import type { Rect, ShellWindow, Size } from "@vantorel/shell";
import { MIN_PIN_BOARD_SIZE } from "./windowDefaults.js";

export const PIN_BOARD_WINDOW_STATE_VERSION = 1;
const SAVE_DELAY_MS = 180; // a window that is being moved writes once, when it has come to rest

/** The window of the live note is remembered in the same form. */
export interface PinBoardWindowState {
  version: typeof PIN_BOARD_WINDOW_STATE_VERSION;
  /** Those it returns to from maximised, minimised or full screen. */
  bounds: Rect;
  maximized: boolean;
  fullscreen: boolean;
}

/** The placement in whole pixels and of a usable size, or null when it is none. */
export function normalizePinBoardWindowState(
  value: unknown,
  minimum = MIN_PIN_BOARD_SIZE,
): PinBoardWindowState | null {
  if (!isRecord(value) || value.version !== PIN_BOARD_WINDOW_STATE_VERSION || !isRecord(value.bounds))
    return null;
  const { x, y, width, height } = value.bounds;
  if (![x, y, width, height].every(Number.isFinite)) return null;
  return {
    version: PIN_BOARD_WINDOW_STATE_VERSION,
    bounds: {
      x: Math.round(x as number),
      y: Math.round(y as number),
      width: Math.max(minimum.width, Math.round(width as number)),
      height: Math.max(minimum.height, Math.round(height as number)),
    },
    maximized: value.maximized === true,
    fullscreen: value.fullscreen === true,
  };
}

/** Remembers where a window stood, across restarts too. A profile that can't be written is no obstacle. */
export class WindowPlacement {
  #state: PinBoardWindowState | null | undefined;
  #window: ShellWindow | null = null;
  #readRaise = () => 0;
  #timer: NodeJS.Timeout | null = null;

  constructor(
    readonly path: string,
    readonly minimum?: Size,
  ) {}

  /** Read from the file when it is first needed: a reset at start may still remove it. */
  get state(): PinBoardWindowState | null {
    if (this.#state === undefined) this.#state = this.#load();
    return this.#state;
  }

  /**
   * From now on notes where the window stands, and saves that once it rests or closes. `readRaise` tells how far it stands above its
   * place for the moment.
   */
  follow(window: ShellWindow, readRaise = () => 0): void {
    this.#window = window;
    this.#readRaise = readRaise;
    for (const event of ["move", "resize", "state"] as const)
      window.on(event, () => {
        this.#remember(window);
      });
    window.on("closing", () => this.flush());
  }

  /** Saves now where the window stands, or what still waits to be saved. */
  flush(): void {
    if (this.#window && !this.#window.destroyed) this.#remember(this.#window);
    if (!this.#timer) return;
    clearTimeout(this.#timer);
    this.#timer = null;
    if (!this.#state) return;
    try {
      writeFileSync(this.path, JSON.stringify(this.#state));
    } catch {
      // The window opens at its usual place next time.
    }
  }

  #remember({ normalBounds, state: { maximized, fullscreen } }: ShellWindow): void {
    const version = PIN_BOARD_WINDOW_STATE_VERSION;
    const bounds = { ...normalBounds, y: normalBounds.y + this.#readRaise() };
    this.#state = normalizePinBoardWindowState({ version, bounds, maximized, fullscreen }, this.minimum);
    if (this.#timer) clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.flush(), SAVE_DELAY_MS);
  }

  #load(): PinBoardWindowState | null {
    try {
      return normalizePinBoardWindowState(JSON.parse(readFileSync(this.path, "utf8")), this.minimum);
    } catch {
      return null;
    }
  }
}
