/**
 * Turns a caught error into one sentence for the user by matching patterns against its message,
 * for a failed reset or a failed attachment action. Whatever matches nothing gets a general
 * sentence. A thrown value that isn't an `Error` counts as an empty message, which fits no pattern
 * and so ends there too.
 */
const messageOf = (error: unknown): string => (error instanceof Error ? error.message : "");

/** What the user is told when erasing this computer's data didn't work. */
export function describeResetError(error: unknown): string {
  const message = messageOf(error);
  if (message.includes("Update Vantorel to use Reset app")) return "Update Vantorel to use Reset app.";
  // Case counts here and in the check above, but not in the next one. The first match returns, so
  // the order decides when a message fits several.
  if (/finish (?:opening|loading)/.test(message)) return "Vantorel is still loading. Try again shortly.";
  if (/local data has not been erased|connect to the internet|other devices/i.test(message))
    return "Connect to the internet and open Vantorel on your other devices, then retry. Local data hasn’t been erased.";
  return "Couldn’t reset Vantorel. Restart the app and try again.";
}

export type MediaAction = "upload" | "copy" | "download";

/** The first that fits counts. */
const MEDIA_ERRORS: readonly [RegExp, string][] = [
  [/copying images is not supported/i, "Can’t copy this image. Download it instead."],
  [
    /reconnect|connection closed|network|failed to fetch|ETIMEDOUT|ECONN|\btimed? ?out/i,
    "Connection lost. Reconnect and try again.",
  ],
  [/not available|unavailable/i, "File unavailable. Open Vantorel on the sending device, then retry."],
  [/permission|EACCES|EPERM/i, "Can’t access this file. Check its permissions and try again."],
  [/ENOSPC|quota|not enough local/i, "Storage is full. Free some space and try again."],
];

/**
 * Used when no pattern fits. The `Record` type demands a sentence for each `MediaAction`.
 */
const FAILED_ACTIONS: Readonly<Record<MediaAction, string>> = {
  upload: "Couldn’t attach this file. Try again.",
  copy: "Couldn’t copy this image. Try downloading it.",
  download: "Couldn’t save this file. Try again.",
};

/** What the user is told when something couldn't be done with an attachment. */
export function describeMediaError(error: unknown, action: MediaAction): string {
  const message = messageOf(error);
  // "Network unavailable" fits both the connection and the availability pattern; the connection
  // one stands earlier and wins, whatever the action was.
  return MEDIA_ERRORS.find(([pattern]) => pattern.test(message))?.[1] ?? FAILED_ACTIONS[action];
}
