import { findNote } from "../document/findNote.js";
import type { LiveDocument } from "../document/types.js";
import { hasNuvrelNoteContent } from "../note/note.js";
import { addsContent } from "./droppedContent.js";

/**
 * Whether the live note goes on under another id: a computer that was away has cleared it while somebody was writing in
 * it, and the next one begins with all of it.
 */
export const isLiveNoteContinued = (before: LiveDocument, after: LiveDocument): boolean =>
  before.live.id !== after.live.id &&
  hasNuvrelNoteContent(before.live) &&
  !findNote(after, before.live.id) &&
  !findNote(before, after.live.id) &&
  !addsContent(before.live, [after.live]);
