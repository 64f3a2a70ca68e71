import {
  computeAutoClearDeadline,
  getAutoClearSeconds,
  hasNuvrelNoteContent,
  type LiveDocument,
  type NoteLayout,
  type NuvrelNote,
  replaceNote,
  withCreator,
} from "@vantorel/protocol";
import { joinChange } from "../../content/noteChanges.js";

export interface NoteUpdate {
  clientId: string;
  /** The time doesn't run while someone draws. */
  isSuspended: boolean;
  /** What a note gets that has none yet. */
  layout: NoteLayout;
}

/**
 * The document with a new version of the open note; unchanged when another one is open by now. What others have done since
 * `previous` is joined with it; null where that has no room. The time for being cleared begins anew.
 */
export function updateActiveNote(
  document: LiveDocument,
  changed: NuvrelNote,
  previous: NuvrelNote,
  { clientId, isSuspended, layout }: NoteUpdate,
): LiveDocument | null {
  const { active, defaultColor } = document;
  if (active.id !== changed.id) return document;
  const { updatedAt } = changed;
  const joined = active === previous ? changed : joinChange(changed, previous, active);
  if (!joined) return null;
  // The first thing that is put into a note settles its colour.
  const color = joined.color ?? (hasNuvrelNoteContent(joined) ? defaultColor : undefined);
  const settled = { ...joined, ...(color && { color }), layout: joined.layout ?? layout, updatedAt };
  const note = reconcileCreatedByClientId(active, settled, clientId, active.id === document.live.id);
  return {
    ...replaceNote(document, note),
    autoClearDeadline: isSuspended
      ? null
      : computeAutoClearDeadline(getAutoClearSeconds(document), note, updatedAt),
  };
}

/** The changed note with its owner: whoever wrote first in the live note, until it is empty again. */
export function reconcileCreatedByClientId(
  previous: NuvrelNote,
  next: NuvrelNote,
  clientId: string,
  isLive = true,
): NuvrelNote {
  const { createdByClientId: owner } = previous;
  const isWritten = hasNuvrelNoteContent(next);
  if (!isWritten && isLive) return withCreator(next, undefined);
  if (!isWritten || hasNuvrelNoteContent(previous)) return withCreator(next, next.createdByClientId ?? owner);
  if (!isLive && owner) return withCreator(next, owner);
  const isClaimed = next.createdByClientId !== undefined && next.createdByClientId !== owner;
  return isClaimed ? next : withCreator(next, clientId);
}
