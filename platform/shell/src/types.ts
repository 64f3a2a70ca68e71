export type Size = { width: number; height: number };
export type Rect = Size & { x: number; y: number };
export type EditAction = "undo" | "redo" | "cut" | "copy" | "paste" | "delete" | "selectAll" | "separator";
export type Sender = { window: ShellWindow; address: string }; // always the main frame of that window

export interface DesktopShell {
  readonly packaged: boolean;
  readonly version: string;
  readonly resources: string; // folder of the worker program and native libraries of a packaged build
  userData: string; // application-data folder, browser profile included; may be set until "ready"
  setName(name: string): void; // for native dialogs; moves no folder

  claimSingleInstance(): Promise<boolean>; // false: another one runs and has got "second-start"
  on(event: "ready" | "second-start" | "activate" | "all-closed" | "quit", run: () => void): void;
  on(event: "browser-lost", run: () => void): void; // it has died; its windows load their pages anew
  on(event: "work-areas", run: () => void): void; // displays have come or gone, or what panels leave free of them
  on(event: "before-quit", run: (holdBack: () => void) => void): void; // at every quit request
  quit(): void;
  exit(code: number): void; // at once, even while a worker thread lives
  giveUp(sentence: string): void; // tells the user why nothing opens, then exit(1)
  relaunch(): void; // start again after this process has ended

  // The first page, and what it names, is asked for at once, so that it is there before the browser.
  servePages(
    answer: (request: { method: string; address: string }) => Promise<Response>,
    firstPage?: string,
  ): void;
  fileResponse(path: string): Promise<Response>; // with the content type of the file's kind
  handle(channel: string, answer: (sender: Sender, ...args: unknown[]) => unknown): void;
  handleSync(channel: string, answer: (sender: Sender | null) => unknown): void; // null: any other frame

  openWindow(options: WindowOptions): ShellWindow;
  windows(): readonly ShellWindow[]; // those not destroyed
  workAreas(): readonly (Rect & { primary: boolean })[];
  clearPageData(): Promise<void>; // storage and cache of the application windows
  openExternal(address: string): Promise<void>; // fails when no program takes it

  readonly clipboard: Clipboard;
  readonly dialogs: Dialogs;
  readonly secrets: SecretStore;
  readonly updates: UpdateEngine | null;
}
export interface MenuItem {
  label?: string; // without one it's a key only
  key: string; // as "Alt+Left", "CommandOrControl+R", "Escape"
  startsGroup?: boolean; // below a line
  run(): void;
}
export interface WindowOptions {
  kind: "application" | "website";
  title: string;
  background: string;
  bounds: Partial<Rect> & Size;
  minimum: Size;
  visible: boolean;
  parent?: ShellWindow; // closes with it
  editMenu?: readonly EditAction[]; // for editable text; elsewhere there is no menu
  menuTitle?: string; // shows the menu in a bar at the top, not just at the pointer
  menu?: readonly MenuItem[];
  mayNavigate(address: string, redirect: boolean): boolean;
  openRequested(address: string): void; // the page asked for a new window and got none
}
export const ABORTED = -3; // the code of a load that was stopped on purpose
export type LoadFailure = { code: number; text: string; address: string; mainFrame: boolean };
export interface ShellWindow {
  readonly destroyed: boolean;
  readonly address: string;
  readonly bounds: Rect;
  readonly normalBounds: Rect; // those it returns to from maximised, minimised or full screen
  readonly contentBounds: Rect;
  readonly state: Record<"visible" | "maximized" | "fullscreen" | "snapped" | "onTop", boolean>;
  load(address: string): Promise<void>;
  goBack(): void;
  reveal(): Promise<void>; // show, restore from minimised, bring to the top, focus
  minimize(): Promise<void>;
  setMaximized(on: boolean): Promise<void>;
  setFullscreen(on: boolean): Promise<void>;
  setOnTop(on: boolean): Promise<void>;
  setBounds(bounds: Rect): Promise<void>;
  setAspectRatio(ratio: number | null): Promise<void>;
  close(): void; // at once
  askToClose(): Promise<void>; // as its user does; resolves when it has gone, which its page may put off until it has finished
  capture(area: Rect): Promise<Uint8Array>; // PNG
  evaluate(script: string): Promise<unknown>; // built-in self-test only
  on(event: "resize" | "move" | "state" | "ready" | "loaded" | "closing" | "closed", run: () => void): void;
  on(event: "load-failed", run: (failure: LoadFailure) => void): void;
}
export interface Clipboard {
  formats(): Promise<string[]>;
  read(format: string): Promise<Uint8Array>;
  readText(): Promise<string>;
  writeText(text: string): Promise<void>;
  readPng(): Promise<Uint8Array | null>;
  writePng(png: Uint8Array): Promise<boolean>; // false: not a picture that can be decoded
}
export type Question = {
  title: string;
  message: string;
  detail: string;
  buttons: string[];
  cancel: number;
  isCareful?: boolean; // the Enter key cancels, since the other answer can't be taken back
};
export interface Dialogs {
  error(title: string, text: string): Promise<void>; // also before any window exists
  ask(question: Question): Promise<number>; // index of the button
  save(parent: ShellWindow, title: string, name: string): Promise<string | null>;
}
export interface SecretStore {
  readonly accountBound?: true;
  isEncryptionAvailable(): boolean;
  encryptString(text: string): Uint8Array;
  decryptString(sealed: Uint8Array): string;
}
export interface UpdateEngine {
  // logs nothing, downloads nothing by itself
  configure(o: { feed: string; channel: string; prerelease: boolean; downgrade: boolean }): void;
  check(): Promise<{ version: string; files: { url: string; sha512: string }[] }>;
  // This file alone. Its size and SHA-512 are checked when it has arrived, and again just before it is installed.
  download(file: { url: string; bytes: number; sha512: string }): Promise<void>;
  installOnQuit(on: boolean): void;
  quitAndInstall(): void;
}
