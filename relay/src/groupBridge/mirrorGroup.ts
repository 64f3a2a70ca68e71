import { type AutoDeletedNote, findNextDeletion, type NuvrelNote } from "@vantorel/protocol";
import type { BridgeState } from "./bridgeState.js";
import { createLeftOutEntry, isLeftOut, isPushedOut, STORAGE_FULL, withLeftOut } from "./leftOut.js";
import {
  hasSameContent,
  joinRoomContent,
  type RoomContent,
  readRoomContent,
  renameContent,
} from "./roomContent.js";

/** Makes the room show the group as it is now, together with what the group has no place for. */
export function mirrorGroup(bridge: BridgeState): void {
  const { callbacks, node, peers, room } = bridge;
  const shown = bridge.read();
  const { view } = shown;
  const { groupBase } = room;
  // When nothing is new, the room may lack all of it.
  const known = bridge.shown === shown ? undefined : bridge.shown.observed.document;
  const joined =
    groupBase === undefined
      ? { ...view, letters: node.readLetters(known) }
      : joinToGroup(bridge, readRoomContent(room), groupBase);
  // Both may be too much for one document. Then neither is lost: the group's is stored, and the room keeps its own.
  const content = joined ?? readRoomContent(room);
  const history = withLeftOut(content.history, room.autoDeletedNotes);
  callbacks.onView({ ...view, ...content, history }, (id) => shown.ids.noteId(id));
  if (joined) bridge.shown = shown;
  // The base follows the room, never the other way round: what is joined to an older base once more isn't there twice.
  if (joined && groupBase !== undefined) {
    const common = view.history.filter((entry) => !isPushedOut(entry, history));
    callbacks.onBase(hasSameContent(joined, view) ? undefined : { ...view, history: common });
  }
  peers.follow();
}

/**
 * Puts notes into the history of the room alone, before the group loses them: after a kill in between they are in both. False
 * while a change of the room is under way, since the disk learns nothing of the room then. Throws when they would push out what
 * was put there before: that is nowhere else either, and nobody has deleted it.
 */
export function keepLeftOut(
  { busy, callbacks, now, room, shown }: BridgeState,
  notes: readonly NuvrelNote[],
  shared: readonly AutoDeletedNote[],
): boolean {
  if (busy > 0) return false;
  const { autoDeletedNotes, document } = room;
  const deletedAt = findNextDeletion([...shared, ...autoDeletedNotes], now());
  const entries = notes.map((note) => createLeftOutEntry(note, document.defaultColor, deletedAt));
  const history = withLeftOut(autoDeletedNotes, entries);
  const kept = new Set(history.map(({ id }) => id));
  if (autoDeletedNotes.some((entry) => isLeftOut(entry) && !kept.has(entry.id)))
    throw new Error(STORAGE_FULL);
  callbacks.onView({ ...shown.view, ...readRoomContent(room), history });
  return true;
}

/** The group's content with what was changed between the other two, under the ids of today; null when it is too much. */
export function joinToGroup(
  { node, read }: BridgeState,
  changed: RoomContent,
  base: RoomContent | null,
): RoomContent | null {
  const { view, ids } = read();
  const [present, known] = [renameContent(changed, ids), base && renameContent(base, ids)];
  return joinRoomContent({ ...view, letters: node.readLetters() }, present, known);
}
