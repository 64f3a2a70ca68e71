import { MAX_SYNC_DOCUMENT_BYTES } from "../../document/documentSize.js";
import { findNextDeletion, MAX_LEFT_OUT } from "../../document/history.js";
import { MAX_SYNC_PINS } from "../../document/liveDocument.js";
import type { AutoDeletedNote } from "../../document/types.js";
import { gatherNotes } from "../../editing/gatherNotes.js";
import { createContentEntryId, detachHomelessNote } from "../../editing/homelessNotes.js";
import type { NuvrelNote } from "../../note/types.js";
import { digest } from "../../values/canonicalJson.js";
import { partBytes } from "../delta/json.js";
import type { GroupDocumentReplicaState } from "../records.js";
import { allHistory, readView } from "./materialize.js";
import { replaceEntries, sortedMap, write } from "./registers.js";
import { idSet, keepTombstones } from "./tombstones.js";

type State = GroupDocumentReplicaState;

/** People see ten entries, and each of several computers that come back at the same time may move some. */
const MAX_MOVED = 2;

/**
 * Two computers may fill the board while they are apart. Then the newest pins go into the history, in so few entries that
 * people see all of them. Where that can't be, the state stays too large.
 */
export function makeRoom(state: State): State {
  if (Object.keys(state.notes).length <= MAX_SYNC_PINS) return state;
  const { document } = readView(state);
  const excess = document.pins.slice(MAX_SYNC_PINS);
  const moved = gatherNotes(excess, MAX_MOVED);
  if (excess.length === 0 || !moved) return state;
  const newest = Math.max(...excess.map(({ updatedAt }) => updatedAt));
  const deletedAt = findNextDeletion(allHistory(state.history), newest);
  const entries = moved.map(detachHomelessNote).map(
    (note): AutoDeletedNote => ({
      id: createContentEntryId(note),
      note: { ...note, color: note.color ?? document.defaultColor },
      deletedAt,
      autoClearSeconds: 0,
      deletionReason: "manual",
    }),
  );
  // Each computer that joins the same states writes the same, so it must be the same author: one made from what he writes.
  const dot = { actor: `room:${digest(entries)}`, counter: 1 };
  return {
    ...withoutPins(state, excess),
    clock: replaceEntries(state.clock, new Map([[dot.actor, dot.counter]])),
    history: sortedMap([
      ...Object.entries(state.history),
      ...entries.map((entry) => [entry.id, write(dot, entry)] as const),
    ]),
  };
}

function withoutPins(state: State, pins: readonly NuvrelNote[]): State {
  const ids = new Set(pins.map(({ id }) => id));
  return {
    ...state,
    notes: replaceEntries(state.notes, new Map([...ids].map((id) => [id, undefined]))),
    deletedPinIds: keepTombstones([...state.deletedPinIds, ...ids]),
    ...(state.importedPinIds && { importedPinIds: state.importedPinIds.filter((id) => !ids.has(id)) }),
  };
}

/** So that people can go on writing when two boards have become one. */
const FREE_BYTES = 1024 * 1024;

/**
 * A computer's own state without the pins that leave no room for the state of another one beside it, and these pins, in so few
 * notes that its history can keep them. The group's own history can't, being a part of the state. What goes are pins that the
 * other computer lacks, the longest first, so that they are few. Null where that doesn't help.
 */
export function leaveOut(own: State, other: State): { state: State; notes: readonly NuvrelNote[] } | null {
  const known = new Map(Object.values(other.notes).map((note) => [note.origin, partBytes(note)]));
  const added = new Map(
    Object.entries(own.notes).map(([id, note]) => [id, partBytes(note) - (known.get(note.origin) ?? 0)]),
  );
  const entries = Object.entries(own.history).filter(([id]) => !Object.hasOwn(other.history, id));
  // A document has the live note twice.
  const live = Math.max(...[own, other].map((state) => partBytes(readView(state).document.live)));
  const sizes = [partBytes(other), live, ...added.values(), ...entries.map(([, entry]) => partBytes(entry))];
  let excess =
    sizes.reduce((sum, bytes) => sum + Math.max(0, bytes), 0) - (MAX_SYNC_DOCUMENT_BYTES - FREE_BYTES);
  const candidates = readView(own)
    .document.pins.filter(({ id }) => !known.has(own.notes[id]!.origin))
    .sort((left, right) => added.get(right.id)! - added.get(left.id)!);
  const pins: NuvrelNote[] = [];
  for (const pin of candidates) {
    if (excess <= 0) break;
    pins.push(pin);
    excess -= added.get(pin.id)!;
  }
  const notes = excess <= FREE_BYTES && gatherNotes(pins, MAX_LEFT_OUT);
  return notes && pins.length > 0 ? { state: withoutPins(own, pins), notes } : null;
}

/** Both sides of a join without the pins that were moved there: it isn't that somebody has deleted them unread. */
export function forgetMoved(sides: readonly [State, State], joined: State): readonly [State, State] {
  // As mostly.
  if (sides.some(({ deletedPinIds }) => deletedPinIds === joined.deletedPinIds)) return sides;
  const known = sides.map(({ deletedPinIds }) => idSet(deletedPinIds));
  const moved = joined.deletedPinIds.filter((id) => !known.some((ids) => ids.has(id)));
  const forget = (side: State): State => ({
    ...side,
    notes: replaceEntries(side.notes, new Map(moved.map((id) => [id, undefined]))),
  });
  return moved.length === 0 ? sides : [forget(sides[0]), forget(sides[1])];
}
