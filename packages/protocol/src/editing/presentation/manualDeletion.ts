import type { AutoDeletedNote } from "../../document/types.js";
import { cloneNuvrelNote } from "../../note/note.js";
import type { NoteColor, NuvrelNote } from "../../note/types.js";
import { createDerivedId } from "../../values/identifiers.js";

/** The history entry of a note that the user deletes, in the colour that it showed. */
export const createManualDeleteHistoryEntry = (
  note: NuvrelNote,
  defaultColor: NoteColor,
  now: number = Date.now(),
): AutoDeletedNote => ({
  id: createDerivedId("manual-delete:", note.id, now),
  note: { ...cloneNuvrelNote(note), color: note.color ?? defaultColor },
  deletedAt: now,
  autoClearSeconds: 0,
  deletionReason: "manual",
});
