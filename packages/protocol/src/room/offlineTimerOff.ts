import { createAutoDeleteEntryId, getAutoClearSeconds } from "../document/autoClear.js";
import type { AutoDeletedNote, LiveDocument } from "../document/types.js";
import { sameNoteContent } from "../merge/noteComparison.js";
import { hasNuvrelNoteContent } from "../note/note.js";
import type { NuvrelNote } from "../note/types.js";
import { deepEqualSameKeys } from "../values/equality.js";
import { createDerivedId } from "../values/identifiers.js";
import type { RoomDocumentState } from "./roomDocumentState.js";

/**
 * A client switched the timer off and wrote on while it was offline; meanwhile the room's timer cleared the note.
 * The history entry that this made, or null when it isn't what happened.
 */
export function findOfflineTimerOffRecovery(
  room: Pick<RoomDocumentState, "autoDeletedNotes">,
  incoming: LiveDocument,
  base: LiveDocument,
): AutoDeletedNote | null {
  const seconds = getAutoClearSeconds(base);
  const deadline = base.autoClearDeadline;
  if (seconds === 0 || incoming.autoClearSeconds !== 0) return null;
  if (deadline === null || !Number.isFinite(deadline)) return null;

  const { id } = base.live;
  if ([base.active.id, incoming.live.id, incoming.active.id].some((other) => other !== id)) return null;
  if (!hasNuvrelNoteContent(base.active) || !hasNuvrelNoteContent(incoming.active)) return null;

  const entryId = createAutoDeleteEntryId(id, deadline);
  const entry = room.autoDeletedNotes.find((candidate) => candidate.id === entryId);
  if (!entry || entry.autoClearSeconds !== seconds) return null;
  const cleared = { ...base.active, color: base.active.color ?? base.defaultColor };
  return deepEqualSameKeys(withoutTraces(entry.note), withoutTraces(cleared)) ? entry : null;
}

/** A note without what the relay itself may have changed in it. */
function withoutTraces(note: NuvrelNote): object {
  const { updatedAt: _, createdByClientId: __, ...written } = note;
  return written;
}

/**
 * Gives the client's draft its place back: as the live note while nobody wrote a new one, else as a saved pin.
 * The timer is off afterwards. `base` is what the client started from, `entry` what the timer made of it.
 */
export function applyOfflineTimerOffRecovery(
  current: LiveDocument,
  merged: LiveDocument,
  incoming: LiveDocument,
  base: LiveDocument,
  entry: AutoDeletedNote,
  now: number = Date.now(),
): LiveDocument {
  const draft = { ...incoming.live, updatedAt: Math.max(incoming.live.updatedAt, entry.deletedAt) };
  const timerOff: LiveDocument = { ...merged, autoClearSeconds: 0, autoClearDeadline: null };

  if (current.live.id === base.live.id && !hasNuvrelNoteContent(current.live)) {
    const active = merged.active.id === base.live.id ? draft : merged.active;
    return { ...timerOff, live: draft, active };
  }
  if (sameNoteContent(current.live, draft)) return timerOff;

  const pin: NuvrelNote = {
    ...draft,
    id: createDerivedId("offline-recovery:", base.live.id, base.autoClearDeadline ?? 0),
    color: draft.color ?? incoming.defaultColor,
    updatedAt: now,
  };
  // Merging chose between draft and new live note and kept the other aside. Now each has a place of its own.
  const live = merged.live.id === current.live.id ? current.live : merged.live;
  const saved = new Set([...current.pins, ...incoming.pins].map(({ id }) => id));
  const pins = merged.pins.filter(
    (kept) => saved.has(kept.id) || !(sameNoteContent(kept, draft) || sameNoteContent(kept, live)),
  );
  const place = pins.findIndex((kept) => kept.id === pin.id);
  pins.splice(place === -1 ? pins.length : place, 1, pin);
  return { ...timerOff, live, active: merged.active.id === live.id ? live : merged.active, pins };
}
