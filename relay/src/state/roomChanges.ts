import { readLines } from "@vantorel/files";
import { applyDifference, findDifference, hasSameItems } from "@vantorel/protocol";
import { createTextHistory } from "../merging/textHistory.js";
import type { RelayRoom, Rooms } from "../model/room.js";
import { describeTexts, followNotedTexts, type RoomMemory } from "./notedSubmissions.js";
import { isStoredRoom, listMembers, type StoredRoom } from "./storedRoom.js";

// What the disk is told of rooms, and the rooms that follow from that. The state file tells each room whole, a line of the change
// log what is new in some.

/** All of a room. */
export function describeWholeRoom(room: RelayRoom) {
  const textHistory = createTextHistory(room.document);
  const unknown = { submissions: new Map(), textHistory, groupBase: undefined, groupChanges: [] };
  return { ...listMembers(room), ...describeMemory(room, { ...room, ...unknown }) };
}

/** What is new in the rooms since they were as in `known`. */
export const describeChanges = (rooms: Rooms, known: Rooms): object[] => [
  ...Array.from(rooms.values()).flatMap((room) => {
    const before = known.get(room.code);
    if (!before) return [describeWholeRoom(room)];
    return hasSameItems(Object.values(room), Object.values(before)) ? [] : describeChange(room, before);
  }),
  ...[...known.keys()].filter((code) => !rooms.has(code)).map((code) => ({ code, isGone: true })),
];

function describeChange(room: RelayRoom, known: RelayRoom): object[] {
  const { document, autoDeletedNotes, ...members } = listMembers(room);
  const before: Record<string, unknown> = listMembers(known);
  const notes = findDifference(
    { document: before.document, autoDeletedNotes: before.autoDeletedNotes },
    { document, autoDeletedNotes },
  );
  const changes = Object.entries({ ...members, notes, ...describeMemory(room, known) }).filter(
    ([name, value]) => value !== undefined && value !== before[name],
  );
  return changes.length > 0 ? [{ code: room.code, ...Object.fromEntries(changes) }] : [];
}

function describeMemory(room: RelayRoom, known: RelayRoom) {
  // Those that the group's own file has are gone from the beginning of the list.
  const last = known.groupChanges.at(-1);
  const added = room.groupChanges.slice(last === undefined ? 0 : room.groupChanges.lastIndexOf(last) + 1);
  return {
    groupChanges: added.length > 0 ? added : undefined,
    notedTexts: describeTexts(room, known),
  };
}

/** What the disk has told of a room by now. */
type ToldRoom = Record<string, unknown> & { groupChanges?: unknown[]; notedTexts?: RoomMemory | undefined };

/** The rooms of a state file with what the log has noted after them, and the name of the last change in them. */
export function followLog(
  { rooms, lastChange }: { rooms: readonly StoredRoom[]; lastChange?: string | undefined },
  log: string,
): { rooms: StoredRoom[]; lastChange?: string | undefined } {
  const told = new Map<unknown, ToldRoom>();
  for (const room of rooms) followRoom(told, room);
  const stored = new Map(told);
  let last = lastChange;
  let isTorn = false;
  for (const line of readLines(log))
    try {
      const change = JSON.parse(line);
      const { after, name, rooms: changed = [change] } = change;
      // Those of earlier versions have no names, and just follow each other.
      if (name === undefined ? isTorn : (after ?? undefined) !== last) continue;
      for (const room of changed) followRoom(told, room);
      last = name ?? last;
    } catch {
      isTorn = true;
    }
  // A document that can't be read stays as it was stored.
  const readable = [...told].flatMap(
    ([code, room]) =>
      [room, { ...room, document: stored.get(code)?.document, notedTexts: undefined }].find(isStoredRoom) ??
      [],
  );
  return { rooms: readable, lastChange: last };
}

/** What only the group reads. Earlier versions had it as it is. */
const readGroupChange = (change: unknown): string =>
  typeof change === "string" ? change : JSON.stringify(change);

/** Takes in what `describeChange` has told. Throws where it makes no sense. */
function followRoom(rooms: Map<unknown, ToldRoom>, change: Record<string, unknown>): void {
  const { code, isGone, notes, groupChanges = [], notedTexts, ...members } = change;
  if (isGone) return void rooms.delete(code);
  const earlier = ("document" in members ? undefined : rooms.get(code)) ?? {};
  const { document, autoDeletedNotes, groupChanges: known = [] } = earlier;
  const room: ToldRoom = {
    ...earlier,
    ...members,
    ...(notes !== undefined && (applyDifference({ document, autoDeletedNotes }, notes) as object)),
  };
  rooms.set(code, {
    ...room,
    code,
    groupChanges: [...known, ...(groupChanges as unknown[]).map(readGroupChange)],
    notedTexts: followNotedTexts(earlier.notedTexts, notedTexts, room),
  });
}
