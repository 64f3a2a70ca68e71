/*
 * Answers the windows' requests about stored records from one shared `records`, and hands their
 * changes to it. A window also learns whether it is the only one and whether a browser was lost.
 */
import type { DesktopShell } from "@vantorel/shell";
import type { WindowRecords } from "../storage/windowRecords.js";
import type { ChannelHandlers, KnownWindows } from "./register.js";

/** What the windows store, kept here too. */
export function createStorageRequests(
  shell: Pick<DesktopShell, "on">,
  records: WindowRecords,
  windows: KnownWindows,
) {
  let hasLostBrowser = false;
  // Never set back: once a browser is lost, each later answer says so.
  shell.on("browser-lost", () => {
    hasLostBrowser = true;
  });
  return {
    "nuvrel:read-stored-at": (sender) => {
      const others = [windows.liveNote, windows.pinBoard].filter((window) => window !== sender);
      // A null or destroyed window doesn't count, so a live note without a pin board gets true.
      const isOnly = !others.some((window) => window && !window.destroyed);
      return { storedAt: records.storedAt, isOnly, hasLostBrowser };
    },
    "nuvrel:read-stored-records": () => records.read(),
    "nuvrel:keep-stored-records": async (_sender, changes) => {
      records.keep(changes);
      return records.isStored();
    },
  } satisfies Partial<ChannelHandlers>;
}
