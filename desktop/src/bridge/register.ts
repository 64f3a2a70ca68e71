import type { DesktopShell, Sender, ShellWindow } from "@vantorel/shell";
import { isTrustedIpcSender, type PageOrigin } from "../security.js";
import { CHANNELS, type Channel, type ChannelName } from "./channels.js";

/** The work behind a channel. `sender` is trusted; the arguments are whatever the page sent. */
export type ChannelHandler = (sender: ShellWindow, ...args: unknown[]) => unknown;
export type ChannelHandlers = Record<ChannelName, ChannelHandler>;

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
  for (const [name, { only, synchronous }] of Object.entries(CHANNELS) as [ChannelName, Channel][]) {
    const trusted = (event: Sender | null) =>
      trustedIpcSenderWindow(event, only ? [windows[only]] : [windows.liveNote, windows.pinBoard], pages);
    if (synchronous)
      shell.handleSync(name, (event) => {
        const sender = trusted(event);
        return sender ? handlers[name](sender) : synchronous.refusal;
      });
    else
      shell.handle(name, (event, ...args) => {
        const sender = trusted(event);
        if (!sender) throw new Error("Blocked unauthorized IPC sender.");
        return handlers[name](sender, ...args);
      });
  }
}
