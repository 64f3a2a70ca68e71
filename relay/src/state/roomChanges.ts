import { applyDifference, findDifference, isRecord } from "@vantorel/protocol";
import type { RelayRoom } from "../model/room.js";
import { encodeTexts, followNotedTexts, type RoomMemory } from "./notedSubmissions.js";
import { encodeMembers, encodeRoom, isStoredRoom, type StoredRoom, writeMembers } from "./storedRoom.js";

// What a line of the change log tells of a room, and the room that has followed such lines.

const LINE_BREAK = Buffer.from("\n");

/** What is new in a room since it was as in `before`; nothing when nothing is. Without that, the line tells all of the room. */
export function describeChange(room: RelayRoom, before?: RelayRoom): Buffer[] {
  const known = before && encodeMembers(before);
  const line: [string, string | Buffer][] = Object.entries(
    known ? encodeMembers(room) : encodeRoom(room),
  ).filter(([name, text]) => name === "code" || text !== known?.[name as keyof typeof known]);
  const notes = before && findDifference(readNotes(before), readNotes(room));
  if (notes) line.push(["notes", JSON.stringify(notes)]);
  // Those that the group's own file has are gone from the beginning of the list.
  const last = before?.groupChanges.at(-1);
  const groupChanges = room.groupChanges.slice(
    last === undefined ? 0 : room.groupChanges.lastIndexOf(last) + 1,
  );
  // They are JSON already.
  if (groupChanges.length > 0) line.push(["groupChanges", `[${groupChanges.join()}]`]);
  const texts = encodeTexts(room, before);
  if (texts !== undefined) line.push(["notedTexts", texts]);
  // The line break comes first, so that a line torn by a full disk spoils no other.
  return line.length > 1 ? [LINE_BREAK, ...writeMembers(line)] : [];
}

const readNotes = ({ document, autoDeletedNotes }: RelayRoom) => ({ document, autoDeletedNotes });

/**
 * The rooms with the changes noted after them; null is a line that can't be read. A line goes on from the one before: where that
 * is lost, a room stays as it was until a line tells everything. A document that can't be read stays as it was stored.
 */
export function followChanges(
  rooms: readonly StoredRoom[],
  changes: readonly (Record<string, unknown> | null)[],
): StoredRoom[] {
  const stored = new Map<unknown, StoredRoom>(rooms.map((room) => [room.code, room]));
  const changed = new Map<unknown, Record<string, unknown>>(stored);
  const followed = new Set<unknown>(stored.keys());
  for (const change of changes) {
    if (change === null) {
      followed.clear();
      continue;
    }
    const { code, notedTexts } = change;
    if (isRecord(notedTexts) && notedTexts.isWhole) followed.add(code);
    const room = followed.has(code) && followChange(changed.get(code), change);
    if (room) changed.set(code, room);
    else followed.delete(code);
  }
  return [...changed].flatMap(
    ([code, room]) =>
      [room, { ...room, document: stored.get(code)?.document, notedTexts: undefined }].find(isStoredRoom) ??
      [],
  );
}

/** The room after one more line; undefined where the line makes no sense. */
function followChange(
  earlier: Record<string, unknown> = {},
  { notes, groupChanges, notedTexts, ...members }: Record<string, unknown>,
): Record<string, unknown> | undefined {
  const { document, autoDeletedNotes, groupChanges: known, notedTexts: told } = earlier;
  try {
    const changed = notes ? applyDifference({ document, autoDeletedNotes }, notes) : {};
    const room = { ...earlier, ...members, ...(changed as object) };
    // A whole line tells all that count: before it may stand one that was refused, as another log didn't take it. Earlier
    // versions had the group's changes beside the texts.
    const { isWhole, changes: added = groupChanges } = isRecord(notedTexts) ? notedTexts : {};
    const allChanges = Array.isArray(known) && !isWhole ? known : [];
    if (Array.isArray(added)) allChanges.push(...added);
    return {
      ...room,
      groupChanges: allChanges,
      notedTexts: followNotedTexts(told as RoomMemory | undefined, notedTexts, room),
    };
  } catch {
    return undefined;
  }
}
