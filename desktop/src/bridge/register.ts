import {
  CHANNELS,
  type Channel,
  type ChannelName,
  type RequestOn,
} from "@vantorel/renderer/bridge/desktopBridge";
import type { DesktopShell, Sender, ShellWindow } from "@vantorel/shell";
import { isTrustedIpcSender, type PageOrigin } from "../security/pageTrust.js";

type Untrusted<Values extends readonly unknown[]> = { [Place in keyof Values]: unknown };
/** Answers are copied on their way, so they may be frozen here, and their bytes may lie in any memory. */
export type Copied<Value> = Value extends Uint8Array
  ? Uint8Array
  : Value extends object
    ? { readonly [Key in keyof Value]: Copied<Value[Key]> }
    : Value;
type Answer<Value> = Copied<Value> | Promise<Copied<Value>>;

/** The work behind each channel. `sender` is trusted; the arguments are whatever the page sent. */
export type ChannelHandlers = {
  readonly [Name in ChannelName]: (
    sender: ShellWindow,
    ...args: Untrusted<Parameters<RequestOn<Name>>>
  ) => Answer<Awaited<ReturnType<RequestOn<Name>>>>;
};

/** The application's own windows, as far as they exist. */
export interface KnownWindows {
  readonly liveNote: ShellWindow | null;
  readonly pinBoard: ShellWindow | null;
}

/** The window behind a request, or null unless it is one of the allowed windows and shows our entry page. */
export function trustedIpcSenderWindow(
  event: Sender | null,
  allowedWindows: readonly (ShellWindow | null)[],
  pages: PageOrigin,
): ShellWindow | null {
  const allowedWebContents = allowedWindows.filter((window) => window !== null && !window.destroyed);
  return event && isTrustedIpcSender(event, { ...pages, allowedWebContents }) ? event.window : null;
}

/** The one door for the requests of windows: every channel gets its handler, and none runs for a stranger. */
export function registerChannels(
  shell: Pick<DesktopShell, "handle" | "handleSync">,
  pages: PageOrigin,
  windows: KnownWindows,
  handlers: ChannelHandlers,
): void {
  for (const [name, { only, synchronous }] of Object.entries<Channel<unknown>>(CHANNELS)) {
    const handle = handlers[name as ChannelName] as (sender: ShellWindow, ...args: unknown[]) => unknown;
    const trusted = (event: Sender | null) =>
      trustedIpcSenderWindow(event, only ? [windows[only]] : [windows.liveNote, windows.pinBoard], pages);
    if (synchronous)
      shell.handleSync(name, (event) => {
        const sender = trusted(event);
        return sender ? handle(sender) : synchronous.refusal;
      });
    else
      shell.handle(name, (event, ...args) => {
        const sender = trusted(event);
        if (!sender) throw new Error("Blocked unauthorized IPC sender.");
        return handle(sender, ...args);
      });
  }
}
