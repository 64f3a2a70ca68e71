import { getAutoClearSeconds, rememberDocumentVersion } from "@vantorel/protocol";
import type { RelayContext } from "../context.js";
import { findAutoClearDeadline } from "../rooms/autoClearDeadline.js";
import type { RelayRoom } from "../rooms/room.js";

/** The longest delay that a timer can take; with a longer one it would fire at once, again and again. */
export const MAX_TIMER_DELAY_MS = 2 ** 31 - 1;

/** Arms the room's timer for its document's deadline, or stops it when nothing is due. */
export function scheduleAutoDelete(context: RelayContext, room: RelayRoom): void {
  clearTimeout(room.autoClearTimer);
  room.autoClearTimer = undefined;
  const { document } = room;
  if (getAutoClearSeconds(document) === 0 && document.autoClearDeadline !== null) {
    room.document = { ...document, autoClearDeadline: null };
    rememberDocumentVersion(room);
    context.schedulePersistence();
  }
  const deadline = findAutoClearDeadline(room.document, room);
  if (deadline === null || context.closing) return;
  const delay = Math.min(Math.max(0, deadline - context.options.now()), MAX_TIMER_DELAY_MS);
  room.autoClearTimer = setTimeout(() => {
    room.autoClearTimer = undefined;
    // It may be early, after the longest delay or by a moved clock; then the timer is armed again.
    context.autoDeleteNote(room, document.autoClearDeadline!);
  }, delay).unref();
}
