import { MAX_SYNC_PINS } from "../../document/liveDocument.js";
import type { AutoDeletedNote } from "../../document/types.js";
import { gatherNotes } from "../../editing/gatherNotes.js";
import { createContentEntryId } from "../../editing/homelessNotes.js";
import type { NuvrelNote } from "../../note/types.js";
import { digest } from "../../values/canonicalJson.js";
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
  const deletedAt = Math.max(...[...allHistory(state.history), ...excess].map(readTime));
  const entries = moved.map(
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
  const deleted = new Set(excess.map(({ id }) => id));
  return {
    ...state,
    clock: replaceEntries(state.clock, new Map([[dot.actor, dot.counter]])),
    notes: replaceEntries(state.notes, new Map([...deleted].map((id) => [id, undefined]))),
    history: sortedMap([
      ...Object.entries(state.history),
      ...entries.map((entry) => [entry.id, write(dot, entry)] as const),
    ]),
    deletedPinIds: keepTombstones([...state.deletedPinIds, ...deleted]),
    ...(state.importedPinIds && {
      importedPinIds: state.importedPinIds.filter((id) => !deleted.has(id)),
    }),
  };
}

const readTime = (item: AutoDeletedNote | NuvrelNote): number =>
  "deletedAt" in item ? item.deletedAt : item.updatedAt;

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
