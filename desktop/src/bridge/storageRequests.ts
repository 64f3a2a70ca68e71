import type { WindowRecords } from "../storage/storedRecords.js";
import type { ChannelHandlers, KnownWindows } from "./register.js";

/** What the windows store, kept here too. */
export const createStorageRequests = (records: WindowRecords, windows: KnownWindows) =>
  ({
    "nuvrel:read-stored-records": (sender) => {
      const others = [windows.liveNote, windows.pinBoard].filter((window) => window !== sender);
      return others.some((window) => window && !window.destroyed) ? null : records.read();
    },
    "nuvrel:keep-stored-records": async (_sender, changes) => records.keep(changes),
  }) satisfies Partial<ChannelHandlers>;
