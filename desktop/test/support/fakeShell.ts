import { EventEmitter } from "node:events";
import type { Clipboard, DesktopShell, Rect, ShellWindow, WindowOptions } from "@vantorel/shell";

const STATE = { visible: true, maximized: false, fullscreen: false, snapped: false, onTop: false };

/** A window without a screen: it does what it is told at once, and keeps a record of it. */
export class FakeWindow implements ShellWindow {
  readonly events = new EventEmitter();
  readonly loaded: string[] = [];
  readonly ratios: (number | null)[] = [];
  destroyed = false;
  address = "";
  bounds: Rect;
  normalBounds: Rect;
  state = { ...STATE };

  constructor(readonly options: Pick<WindowOptions, "bounds"> & Partial<WindowOptions>) {
    this.bounds = { x: 0, y: 0, ...options.bounds };
    this.normalBounds = this.bounds;
  }
  get contentBounds(): Rect {
    return this.bounds;
  }
  on(event: string, run: (...args: never[]) => void): void {
    this.events.on(event, run as () => void);
  }
  async load(address: string): Promise<void> {
    this.loaded.push(address);
    this.address = address;
  }
  goBack(): void {
    this.loaded.push("back");
  }
  async reveal(): Promise<void> {
    this.state.visible = true;
  }
  async minimize(): Promise<void> {
    this.state.visible = false;
  }
  /** Takes the whole of a large screen, or returns to the normal bounds. */
  async setMaximized(on: boolean): Promise<void> {
    this.state.maximized = on;
    this.bounds = on ? { x: 0, y: 0, width: 1600, height: 1000 } : this.normalBounds;
    this.events.emit("resize");
    this.events.emit("state");
  }
  async setFullscreen(on: boolean): Promise<void> {
    this.state.fullscreen = on;
    this.events.emit("state");
  }
  async setOnTop(on: boolean): Promise<void> {
    this.state.onTop = on;
  }
  /** Like a real platform it keeps an aspect ratio that is in force by changing the width. */
  async setBounds(bounds: Rect): Promise<void> {
    await null;
    const ratio = this.ratios.at(-1);
    this.bounds = ratio ? { ...bounds, width: Math.round(bounds.height * ratio) } : bounds;
    this.normalBounds = this.bounds;
    this.events.emit("resize");
  }
  async setAspectRatio(ratio: number | null): Promise<void> {
    this.ratios.push(ratio);
  }
  close(): void {
    this.events.emit("closing");
    this.destroyed = true;
    this.events.emit("closed");
  }
  async askToClose(): Promise<void> {
    this.close();
  }
  async capture(): Promise<Uint8Array> {
    return new Uint8Array();
  }
  async evaluate(): Promise<unknown> {
    return undefined;
  }
}

type Handler = Parameters<DesktopShell["handle"]>[1];

/** The part of a shell that opens windows and takes requests; the rest is missing. */
export function createFakeShell() {
  const windows: FakeWindow[] = [];
  const handlers = new Map<string, Handler>();
  const opened: string[] = [];
  const shell = {
    on() {},
    workAreas: () => [{ x: 0, y: 0, width: 1600, height: 1000, primary: true }],
    openWindow(options: WindowOptions) {
      const window = new FakeWindow(options);
      windows.push(window);
      return window;
    },
    async openExternal(address: string) {
      opened.push(address);
    },
    handle: (channel: string, answer: Handler) => void handlers.set(channel, answer),
    handleSync: (channel: string, answer: Handler) => void handlers.set(channel, answer),
  } as unknown as DesktopShell;
  return { shell, windows, handlers, opened };
}

/** A clipboard that holds these formats; `readPng` gives the pictures one after the other. */
export function fakeClipboard(
  formats: Record<string, Uint8Array | string> = {},
  pictures: (Uint8Array | null)[] = [],
): Clipboard & { written: unknown[] } {
  const written: unknown[] = [];
  return {
    written,
    formats: async () => Object.keys(formats),
    read: async (format) => Buffer.from(formats[format] ?? ""),
    readText: async () => String(formats["text/plain"] ?? ""),
    writeText: async (text) => void written.push(text),
    readPng: async () => pictures.shift() ?? null,
    writePng: async (png) => written.push(png) > 0,
  };
}
