/*
 * Binds one relay's context to the functions that arm the timer, clear a due note and edit the
 * history, so that a caller passes only the room and its request.
 */
import type { AutoDeleteOperations, RelayContext } from "../context.js";
import { findAutoClearDeadline } from "../rooms/autoClearDeadline.js";
import { autoDeleteNote } from "./expiry.js";
import { archiveAutoDeletedNote, deleteAutoDeletedNote, restoreAutoDeletedNote } from "./history.js";
import { scheduleAutoDelete } from "./timer.js";

/** The clearing of the live pin and the history behind it, for one relay. */
export const createAutoDelete = (context: RelayContext): AutoDeleteOperations => ({
  scheduleAutoDelete: (room) => scheduleAutoDelete(context, room),
  autoClearRemainingMs(document, room) {
    const deadline = findAutoClearDeadline(document, room);
    // Null means that no deadline applies, 0 that it has passed: 10,000 read at 9,000 gives 1,000,
    // read at 12,500 gives 0.
    return deadline === null ? null : Math.max(0, deadline - context.options.now());
  },
  autoDeleteNote: (...request) => autoDeleteNote(context, ...request),
  restoreAutoDeletedNote: (...request) => restoreAutoDeletedNote(context, ...request),
  archiveAutoDeletedNote: (...request) => archiveAutoDeletedNote(context, ...request),
  deleteAutoDeletedNote: (...request) => deleteAutoDeletedNote(context, ...request),
});
