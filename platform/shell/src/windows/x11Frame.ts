import { setTimeout as wait } from "node:timers/promises";
import type { Rect } from "../types.js";
import type { Frame, FrameOptions, FrameState } from "./frame.js";
import type { AtomName, X11Display } from "./x11Display.js";

const STATES = [
  "_NET_WM_STATE_HIDDEN",
  "_NET_WM_STATE_MAXIMIZED_VERT",
  "_NET_WM_STATE_MAXIMIZED_HORZ",
  "_NET_WM_STATE_FULLSCREEN",
  "_NET_WM_STATE_ABOVE",
] as const satisfies readonly AtomName[];

/** Values of the messages to the window manager. */
const REMOVE = 0;
const ADD = 1;
const ICONIC = 3;

/** The time of a window that appears by itself: it gets no keyboard. */
const NOT_BY_USER = 0;

/** Flags of the size hints: place and size given by the user, minimum, aspect ratio, gravity. */
const [US_POSITION, US_SIZE, P_MIN_SIZE, P_ASPECT, P_WIN_GRAVITY] = [1, 2, 16, 128, 512];
const STATIC_GRAVITY = 10;
const RATIO_UNIT = 10_000;

/** Window managers answer within a few milliseconds; one that refuses a change must not hold up the caller. */
const SETTLE_MS = 400;
const HALF_CHANGE_MS = 100;
/** A busy machine shows a new window seconds late; giving it up would close it. */
const FIND_MS = 60_000;
const STEP_MS = 4;

export interface TakenWindow {
  readonly id: number;
  /** Widths of what the desktop has drawn around it: left, right, top, bottom. */
  readonly borders: readonly number[];
}

/** Hides the window whose class names this instance, as soon as the browser has made it. */
export async function takeX11Window(display: X11Display, instance: string): Promise<TakenWindow> {
  const id = await findWindow(display, async (window) => {
    const names = (await display.bytes(window, "WM_CLASS")).toString("latin1");
    return names.split("\0").includes(instance);
  });
  display.unmap(id);
  return { id, borders: await display.values(id, "_NET_FRAME_EXTENTS") };
}

/** Brings a window that was taken to its bounds. `scale` is the number of the server's pixels in one of ours. */
export async function openX11Frame(
  display: X11Display,
  { id, borders }: TakenWindow,
  scale: number,
  options: FrameOptions,
): Promise<X11Frame> {
  const frame = new X11Frame(display, id, scale, options.decorated ? borders : [], options);
  await frame.setBounds(options.bounds);
  return frame;
}

/** The first window that passes, as soon as there is one. */
export async function findWindow(
  display: X11Display,
  isWanted: (id: number) => Promise<boolean>,
): Promise<number> {
  const start = Date.now();
  for (let waited = 0; waited < FIND_MS; waited = Date.now() - start) {
    const windows = await display.topWindows();
    const wanted = await Promise.all(windows.map((id) => isWanted(id).catch(() => false)));
    const at = wanted.indexOf(true);
    if (at >= 0) return windows[at]!;
    await wait(Math.max(STEP_MS, waited / 50)); // ever more rarely: its program may have ended without one
  }
  throw new Error("The window did not appear.");
}

/** Equal but for rounding. */
const isNear = (a: Rect, b: Rect): boolean =>
  [a.x - b.x, a.y - b.y, a.width - b.width, a.height - b.height].every((by) => Math.abs(by) <= 1);

export class X11Frame implements Frame {
  readonly #display: X11Display;
  readonly #options: FrameOptions;
  readonly #scale: number;
  readonly #waiting = new Set<() => void>();
  /** Widths of what the desktop draws around the window: left, right, top, bottom. */
  readonly #borders: readonly number[];
  #ratio: number | null = null;
  #parentId: number | null = null;
  #reading: Promise<void> | null = null;
  #stale = false;
  #released = false;
  #state: FrameState;
  /** False until the first reveal: until then changes are only noted. */
  #mapped = false;
  #appearing: Promise<void> | null = null;

  constructor(
    display: X11Display,
    readonly id: number,
    scale: number,
    borders: readonly number[],
    options: FrameOptions,
  ) {
    this.#display = display;
    this.#scale = scale;
    this.#borders = borders;
    this.#options = options;
    const { bounds } = options;
    this.#state = {
      bounds,
      normalBounds: bounds,
      contentBounds: bounds,
      visible: false,
      maximized: false,
      fullscreen: false,
      onTop: false,
      focused: false,
    };
    // Without a title of its own a desktop shows the address; without a common class it groups no windows.
    display.setBytes(id, "_NET_WM_NAME", "UTF8_STRING", Buffer.from(options.title), 8);
    display.setBytes(id, "WM_CLASS", "STRING", Buffer.from("vantorel\0Vantorel\0"), 8);
    display.setBackground(id, options.background);
    if (!options.decorated) display.setValues(id, "_MOTIF_WM_HINTS", "_MOTIF_WM_HINTS", [2, 0, 0, 0, 0]);
    this.#writeSizeHints();
    display.watch(id, (event) => {
      if (event.name === "DestroyNotify") options.destroyed();
      else if (display.isChangeOf("_NET_WM_ICON", event)) void this.#showParentsIcon();
      else this.#refresh();
    });
    this.#refresh();
  }

  async reveal(): Promise<void> {
    await this.#appear();
    this.#display.map(this.id);
    this.#display.activate(this.id);
    await this.#settle((state) => state.visible);
  }

  async revealBehind(): Promise<void> {
    const active = await this.#display.activeWindow();
    this.#display.setValues(this.id, "_NET_WM_USER_TIME", "CARDINAL", [NOT_BY_USER]);
    const appeared = this.#appear();
    if (active !== null) this.#display.raise(active); // at once: the new one covers what the user is writing
    await appeared;
    const next = await this.#display.activeWindow();
    if (next !== null && next !== active) this.#display.raise(next); // it has got the keyboard meanwhile
    await this.#settle((state) => state.visible);
  }

  #appear(): Promise<void> {
    this.#appearing ??= this.#mapInPlace();
    return this.#appearing;
  }

  /** A window that was unmapped has lost its place and states: hints and properties bring them back. */
  async #mapInPlace(): Promise<void> {
    const { maximized, fullscreen, onTop, normalBounds } = this.#state;
    const names: AtomName[] = [];
    if (maximized) names.push("_NET_WM_STATE_MAXIMIZED_VERT", "_NET_WM_STATE_MAXIMIZED_HORZ");
    if (fullscreen) names.push("_NET_WM_STATE_FULLSCREEN");
    if (onTop) names.push("_NET_WM_STATE_ABOVE");
    this.#display.setAtoms(this.id, "_NET_WM_STATE", names);
    this.place(normalBounds);
    this.#display.map(this.id);
    // While the window manager takes the window over, it stands elsewhere for a moment: nobody should hear of that.
    const until = Date.now() + SETTLE_MS;
    let arrived = false;
    for (; !arrived && !this.#released && Date.now() < until; await wait(STEP_MS)) {
      const state = await this.#read().catch(() => this.#state);
      const isInPlace = maximized || fullscreen || isNear(state.bounds, normalBounds);
      const hasStates = state.maximized === maximized && state.fullscreen === fullscreen;
      arrived = state.visible && isInPlace && hasStates;
    }
    this.#mapped = true;
    // A window manager that was still busy with the unmapping has cleared the property.
    if (!arrived && maximized) await this.setMaximized(true);
    if (!arrived && fullscreen) await this.setFullscreen(true);
  }

  async minimize(): Promise<void> {
    if (!this.#mapped) return;
    this.#display.tellManager(this.id, "WM_CHANGE_STATE", [ICONIC, 0, 0, 0, 0]);
    await this.#settle((state) => !state.visible);
  }

  setMaximized(on: boolean): Promise<void> {
    return this.#setState("maximized", on, "_NET_WM_STATE_MAXIMIZED_VERT", "_NET_WM_STATE_MAXIMIZED_HORZ");
  }

  setFullscreen(on: boolean): Promise<void> {
    return this.#setState("fullscreen", on, "_NET_WM_STATE_FULLSCREEN");
  }

  setOnTop(on: boolean): Promise<void> {
    return this.#setState("onTop", on, "_NET_WM_STATE_ABOVE");
  }

  async setBounds(bounds: Rect): Promise<void> {
    if (!this.#mapped) {
      this.#note({ bounds, normalBounds: bounds, contentBounds: bounds });
      return;
    }
    this.place(bounds);
    await this.#settle((state) => isNear(state.bounds, bounds));
  }

  async setAspectRatio(ratio: number | null): Promise<void> {
    this.#ratio = ratio;
    this.#writeSizeHints();
  }

  /** The window stays above its parent and has its icon. */
  setParent(id: number): void {
    this.#parentId = id;
    this.#display.setParent(this.id, id);
    void this.#showParentsIcon();
  }

  /** With each page the browser sets the icon anew; for one that names none, it is a grey globe. */
  async #showParentsIcon(): Promise<void> {
    if (this.#parentId === null) return;
    const read = (id: number) => this.#display.bytes(id, "_NET_WM_ICON").catch(() => Buffer.alloc(0)); // it may have gone
    const [icon, shown] = await Promise.all([read(this.#parentId), read(this.id)]);
    if (icon.length > 0 && !icon.equals(shown))
      this.#display.setBytes(this.id, "_NET_WM_ICON", "CARDINAL", icon, 32);
  }

  place({ x, y, width, height }: Rect): void {
    const pixels = (value: number) => Math.round(value * this.#scale);
    const [left = 0, right = 0, top = 0, bottom = 0] = this.#borders;
    this.#display.configure(this.id, {
      x: pixels(x) + left,
      y: pixels(y) + top,
      width: pixels(width) - left - right,
      height: pixels(height) - top - bottom,
    });
  }

  release(): void {
    this.#released = true;
    this.#display.unwatch(this.id);
    for (const check of this.#waiting) check();
  }

  async #setState(
    name: "maximized" | "fullscreen" | "onTop",
    on: boolean,
    ...atoms: AtomName[]
  ): Promise<void> {
    if (!this.#mapped) {
      this.#note({ [name]: on });
      return;
    }
    const [first, second = 0] = atoms as [AtomName, AtomName?];
    this.#display.tellManager(this.id, "_NET_WM_STATE", [on ? ADD : REMOVE, first, second, 1, 0]);
    await this.#settle((state) => state[name] === on);
  }

  #writeSizeHints(): void {
    const { minimum, ratio } = this.#options.limits(this.#ratio);
    const [width, height] = [minimum.width, minimum.height].map((value) => Math.round(value * this.#scale));
    // Rounded up, the ratio of the window as it is would cost it a line of its height.
    const shape = ratio === null ? [0, 0] : [Math.floor(ratio * RATIO_UNIT), RATIO_UNIT];
    const flags = US_POSITION | US_SIZE | P_MIN_SIZE | P_WIN_GRAVITY | (ratio === null ? 0 : P_ASPECT);
    const values = [flags, 0, 0, 0, 0, width!, height!, 0, 0, 0, 0, ...shape, ...shape, 0, 0, STATIC_GRAVITY];
    this.#display.setValues(this.id, "WM_NORMAL_HINTS", "WM_SIZE_HINTS", values);
  }

  /** Waits until the state is as wanted, but no longer than a window manager needs. */
  async #settle(wanted: (state: FrameState) => boolean): Promise<void> {
    await new Promise<void>((done) => {
      const finish = () => {
        clearTimeout(timer);
        this.#waiting.delete(check);
        done();
      };
      const check = () => {
        if (this.#released || wanted(this.#state)) finish();
      };
      const timer = setTimeout(finish, SETTLE_MS);
      this.#waiting.add(check);
      this.#refresh();
    });
  }

  #note(change: Partial<FrameState>): void {
    this.#state = { ...this.#state, ...change };
    this.#options.changed(this.#state);
    for (const check of this.#waiting) check();
  }

  /** Reads the state anew; events that arrive meanwhile lead to one more reading. */
  #refresh(): void {
    this.#stale = true;
    this.#reading ??= (async () => {
      while (this.#stale && !this.#released) {
        this.#stale = false;
        const state = await this.#readWhole().catch(() => null); // the window may have gone
        if (state && !this.#released && this.#mapped) this.#note(state);
      }
      this.#reading = null;
    })();
  }

  /**
   * Window managers tell that a window is maximised, or no longer, before they move and resize it. Half of that
   * would pass for the bounds to return to, so this waits until the window has come to rest elsewhere.
   */
  async #readWhole(): Promise<FrameState> {
    const before = this.#state;
    const until = Date.now() + HALF_CHANGE_MS;
    for (let last = before; ; await wait(STEP_MS)) {
      const state = await this.#read();
      const changed = state.maximized !== before.maximized || state.fullscreen !== before.fullscreen;
      const arrived = isNear(state.bounds, last.bounds) && !isNear(state.bounds, before.bounds);
      if (!changed || arrived || Date.now() > until) return state;
      last = state;
    }
  }

  async #read(): Promise<FrameState> {
    // In this order: bounds that are newer than the states would pass for those to return to. And a window that is just
    // going, with its browser, must not pass for one that the user has left.
    const [focus, content, states, mapped] = await Promise.all([
      this.#display.focus(),
      this.#display.geometry(this.id),
      this.#display.atomNames(this.id, "_NET_WM_STATE", STATES),
      this.#display.isMapped(this.id),
    ]);
    const points = (value: number) => Math.round(value / this.#scale);
    const [left = 0, right = 0, top = 0, bottom = 0] = this.#borders;
    const rect = (x: number, y: number, width: number, height: number): Rect => ({
      x: points(x),
      y: points(y),
      width: points(width),
      height: points(height),
    });
    const { x, y, width, height } = content;
    const bounds = rect(x - left, y - top, width + left + right, height + top + bottom);
    const maximized =
      states.has("_NET_WM_STATE_MAXIMIZED_VERT") && states.has("_NET_WM_STATE_MAXIMIZED_HORZ");
    const fullscreen = states.has("_NET_WM_STATE_FULLSCREEN");
    const hidden = !mapped || states.has("_NET_WM_STATE_HIDDEN");
    return {
      bounds,
      normalBounds: maximized || fullscreen || hidden ? this.#state.normalBounds : bounds,
      contentBounds: rect(x, y, width, height),
      visible: !hidden,
      maximized,
      fullscreen,
      onTop: states.has("_NET_WM_STATE_ABOVE"),
      focused: focus === this.id,
    };
  }
}
