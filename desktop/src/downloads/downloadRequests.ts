/*
 * Maps the bridge's download channels to one shared `Downloads`, passing the sender along because
 * append, finish and cancel find a download only for the window that began it.
 */
import type { ChannelHandlers } from "../bridge/register.js";
import type { Downloads } from "./downloads.js";

export const createDownloadRequests = (downloads: Downloads) =>
  ({
    "vantorel:download-begin": (sender, metadata) => downloads.begin(sender, metadata),
    "vantorel:download-append": (sender, id, index, bytes) => downloads.append(sender, id, index, bytes),
    "vantorel:download-finish": (sender, id) => downloads.finish(sender, id),
    "vantorel:download-cancel": (sender, id) => downloads.cancel(sender, id),
  }) satisfies Partial<ChannelHandlers>;
