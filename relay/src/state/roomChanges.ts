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
  // The line break comes first: a log may end without one, where its torn end was taken away.
  return line.length > 1 ? [LINE_BREAK, ...writeMembers(line)] : [];
}

/** A room that is no more. */
export const describeEnd = (code: string): Buffer =>
  Buffer.from(`\n${JSON.stringify({ code, isGone: true })}`);

const readNotes = ({ document, autoDeletedNotes }: RelayRoom) => ({ document, autoDeletedNotes });

/**
 * The rooms with what a log has noted after them, and how much of it means anything. A line goes on from the one before: where one
 * was torn, or a power cut has taken a part, nothing after it does. A document that can't be read stays as it was stored.
 */
export function followLog(
  rooms: readonly StoredRoom[],
  log: string,
): { rooms: StoredRoom[]; readableLog: string } {
  const stored = new Map<unknown, StoredRoom>(rooms.map((room) => [room.code, room]));
  const changed = new Map<unknown, Record<string, unknown>>(stored);
  const lines = log.split("\n");
  const end = lines.findIndex((line) => line !== "" && !followLine(changed, line));
  return {
    rooms: [...changed].flatMap(
      ([code, room]) =>
        [room, { ...room, document: stored.get(code)?.document, notedTexts: undefined }].find(isStoredRoom) ??
        [],
    ),
    readableLog: end < 0 ? log : lines.slice(0, end).join("\n"),
  };
}

/** Changes the room that the line tells of. False where the line makes no sense. */
function followLine(rooms: Map<unknown, Record<string, unknown>>, line: string): boolean {
  try {
    const { code, isGone, notes, groupChanges, notedTexts, ...members } = JSON.parse(line);
    if (isGone) return rooms.delete(code);
    const texts = isRecord(notedTexts) ? notedTexts : {};
    const told = rooms.get(code) ?? {};
    // A whole line goes on from nothing that the log has told before.
    const earlier = texts.isWhole ? { ...told, groupChanges: [], notedTexts: undefined } : told;
    const { document, autoDeletedNotes, groupChanges: known = [] } = earlier;
    const room = {
      ...earlier,
      ...members,
      ...(notes && (applyDifference({ document, autoDeletedNotes }, notes) as object)),
    };
    // Earlier versions had the group's changes beside the texts.
    const added = texts.changes ?? groupChanges ?? [];
    rooms.set(code, {
      ...room,
      code,
      groupChanges: [...(known as unknown[]), ...(added as unknown[])],
      notedTexts: followNotedTexts(earlier.notedTexts as RoomMemory | undefined, notedTexts, room),
    });
    return true;
  } catch {
    return false;
  }
}
