import type { AutoDeletedNote, NuvrelNote } from "@vantorel/protocol";
import type { BridgeState } from "./bridgeState.js";
import { createLeftOutEntry, isPushedOut, withLeftOut } from "./leftOut.js";
import {
  hasSameContent,
  joinRoomContent,
  type RoomContent,
  readRoomContent,
  renameContent,
} from "./roomContent.js";

/** Makes the room show the group as it is now, together with what the group has no place for. */
export function mirrorGroup(bridge: BridgeState): void {
  const { callbacks, peers, room, runtime } = bridge;
  bridge.needsMirror = false;
  const shown = runtime.read();
  const { view } = shown;
  const { group } = view;
  // Most changes are of the notes.
  const isChanged =
    group !== bridge.shown.view.group && peers.isChangedBy(() => peers.followMembers(group.members));
  const { groupBase } = room;
  const joined =
    groupBase === undefined
      ? { ...view, letters: runtime.node.readLetters(bridge.lettered) }
      : joinToGroup(bridge, readRoomContent(room), groupBase);
  // Both may be too much for one document. Then neither is lost: the group's is stored, and the room keeps its own.
  const content = joined ?? readRoomContent(room);
  const history = withLeftOut(content.history, room.autoDeletedNotes);
  callbacks.onView({ ...view, ...content, history }, (id) => shown.ids.noteId(id));
  bridge.shown = shown;
  bridge.lettered = groupBase === undefined ? shown.observed.document : undefined;
  // The base follows the room, never the other way round: what is joined to an older base once more isn't there twice.
  if (joined && groupBase !== undefined) {
    const common = view.history.filter((entry) => !isPushedOut(entry, history));
    callbacks.onBase(hasSameContent(joined, view) ? undefined : { ...view, history: common });
  }
  if (isChanged) callbacks.onPeers();
}

/**
 * Puts notes into the history of the room alone, before the group loses them: after a kill in between they are in both. False
 * while a change of the room is under way, since the disk learns nothing of the room then.
 */
export function keepLeftOut(
  bridge: BridgeState,
  notes: readonly NuvrelNote[],
  shared: readonly AutoDeletedNote[],
): boolean {
  const { busy, parts, room } = bridge;
  if (busy > 0) return false;
  const { defaultColor } = room.document;
  // Entries by a clock that is ahead would push them out, and they are nowhere else.
  const times = [...shared, ...room.autoDeletedNotes].map(({ deletedAt }) => deletedAt);
  const deletedAt = Math.max((parts.now ?? Date.now)(), ...times);
  showLeftOut(
    bridge,
    notes.map((note) => createLeftOutEntry(note, defaultColor, deletedAt)),
  );
  return true;
}

/** Shows in the room's history, beside all that it has, what a list has of such entries. */
export function showLeftOut(
  { callbacks, room, shown }: BridgeState,
  entries: readonly AutoDeletedNote[],
): void {
  const history = withLeftOut(room.autoDeletedNotes, entries);
  if (history !== room.autoDeletedNotes)
    callbacks.onView({ ...shown.view, ...readRoomContent(room), history });
}

/** The group's content with what was changed between the other two, under the ids of today; null when it is too much. */
export function joinToGroup(
  { parts, runtime }: BridgeState,
  changed: RoomContent,
  base: RoomContent | null,
): RoomContent | null {
  const { node, read } = runtime;
  const { view, ids } = read();
  const [present, known] = [renameContent(changed, ids), base && renameContent(base, ids)];
  return joinRoomContent({ ...view, letters: node.readLetters() }, present, known, parts.now?.());
}
