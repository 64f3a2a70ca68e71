import { MAX_SYNC_DRAWINGS_PER_NOTE } from "../../note/limits.js";
import type { DrawingPath, NuvrelNote } from "../../note/types.js";
import type { CausalRegister, GroupDocumentReplicaState, ReplicatedNote } from "../records.js";
import { GroupDocumentReplicaError } from "./errors.js";
import { noteOrigin } from "./identities.js";
import {
  type CausalClock,
  type Dot,
  entryOf,
  keepKnown,
  mergeRegister,
  sortedMap,
  write,
} from "./registers.js";
import { keepTombstones, sortedIds } from "./tombstones.js";

export type NoteContent = ReplicatedNote["content"][number]["value"];
export type NoteMetadata = ReplicatedNote["metadata"][number]["value"];
type Drawings = ReplicatedNote["drawings"];

export const noteContent = ({ text, attachments, richText }: NuvrelNote): NoteContent => ({
  text,
  attachments,
  ...(richText !== undefined && { richText }),
});

export const isEmptyText = ({ text, attachments }: NoteContent): boolean =>
  text === "" && attachments.length === 0;

export const noteMetadata = ({ createdAt, createdByClientId }: NuvrelNote): NoteMetadata => ({
  createdAt,
  ...(createdByClientId !== undefined && { createdByClientId }),
});

/** A note as its first writer makes it. */
export const newNote = (groupId: string, note: NuvrelNote, isPinned: boolean, dot: Dot): ReplicatedNote => ({
  origin: noteOrigin(groupId, note.id),
  content: write(dot, noteContent(note)),
  color: write(dot, note.color),
  layout: write(dot, note.layout ?? null),
  metadata: write(dot, noteMetadata(note)),
  pinned: write(dot, isPinned),
  drawings: sortedMap(note.drawings.map((drawing) => [drawing.id, write(dot, drawing)])),
  updatedAt: note.updatedAt,
});

export const isDeletedDrawing = (register: CausalRegister<DrawingPath | null>): boolean =>
  register.some(({ value }) => value === null);

/**
 * A deleted stroke leaves a mark, as a deleted pin does. More of them than a note may have strokes are given up,
 * smallest ids first.
 */
export function keepDrawings(drawings: Drawings): Drawings {
  const entries = Object.entries(drawings);
  if (entries.length <= MAX_SYNC_DRAWINGS_PER_NOTE) return drawings;
  const isGone = (register: CausalRegister<DrawingPath | null>) =>
    register.every(({ value }) => value === null);
  const deleted = sortedIds(entries.filter(([, register]) => isGone(register)).map(([id]) => id));
  const givenUp = new Set(deleted.slice(0, Math.max(0, deleted.length - MAX_SYNC_DRAWINGS_PER_NOTE)));
  return givenUp.size === 0 ? drawings : Object.fromEntries(entries.filter(([id]) => !givenUp.has(id)));
}

function mergeDrawings(
  left: Drawings,
  right: Drawings,
  leftClock: CausalClock,
  rightClock: CausalClock,
): Drawings {
  let isLeft = true;
  const merged = new Map<string, Drawings[string]>();
  for (const id of new Set([...Object.keys(left), ...Object.keys(right)])) {
    const ours = entryOf(left, id);
    const register = mergeRegister(ours ?? [], entryOf(right, id) ?? [], leftClock, rightClock);
    if (register.length > 0) merged.set(id, register);
    isLeft &&= register === ours;
  }
  return isLeft ? left : keepDrawings(sortedMap(merged));
}

const NO_NOTE = { content: [], color: [], layout: [], metadata: [], pinned: [], drawings: {}, updatedAt: 0 };

/**
 * The note out of two states, or none where one of them deleted it: every part of it that the other holds was seen
 * there and is gone. Answers with the left note itself when nothing is different in it, or else with the right one.
 */
export function mergeNote(
  left: ReplicatedNote | undefined,
  right: ReplicatedNote | undefined,
  leftClock: CausalClock,
  rightClock: CausalClock,
): ReplicatedNote | undefined {
  if (left === right) return left;
  if (left && right && left.origin !== right.origin)
    throw new GroupDocumentReplicaError(
      "The same note ID has unrelated origins; import the groups first.",
      "dot_conflict",
    );
  const origin = (left ?? right)?.origin;
  if (origin === undefined) return undefined;
  const ours = left ?? { ...NO_NOTE, origin };
  const theirs = right ?? { ...NO_NOTE, origin };
  const merge = <Value>(one: CausalRegister<Value>, other: CausalRegister<Value>) =>
    mergeRegister(one, other, leftClock, rightClock);
  const merged: ReplicatedNote = {
    origin,
    content: merge(ours.content, theirs.content),
    color: merge(ours.color, theirs.color),
    layout: merge(ours.layout, theirs.layout),
    metadata: merge(ours.metadata, theirs.metadata),
    pinned: merge(ours.pinned, theirs.pinned),
    drawings: mergeDrawings(ours.drawings, theirs.drawings, leftClock, rightClock),
    updatedAt: Math.max(ours.updatedAt, theirs.updatedAt),
  };
  const { content, color, layout, metadata, pinned } = merged;
  // One part can outlive the deletion, where somebody changed it without knowing; a note needs them all.
  if ([content, color, layout, metadata, pinned].some((register) => register.length === 0)) return undefined;
  const isLeft =
    left && (Object.keys(merged) as (keyof ReplicatedNote)[]).every((key) => merged[key] === left[key]);
  return isLeft ? left : keepKnown(merged, theirs);
}

export const isPinned = (note: ReplicatedNote): boolean => note.pinned.some(({ value }) => value);

/** Left behind where groups merged or live notes changed: nobody has written in it, and nothing shows it. */
export const isIdle = (note: ReplicatedNote): boolean =>
  !isPinned(note) &&
  note.content.every(({ value }) => isEmptyText(value)) &&
  Object.values(note.drawings).every(isDeletedDrawing);

/** The notes that are live or once were. Those that nobody sees as the live one are pins while there is something in them. */
export const findLiveIds = ({ importedPinIds = [], liveId }: GroupDocumentReplicaState): string[] => [
  ...importedPinIds,
  ...liveId.map(({ value }) => value),
];

/**
 * Of former live notes, those that stay pins while there is something in them. Deleted notes don't, and saved ones are
 * pins anyway.
 */
export const keepImportedPins = (
  ids: Iterable<string>,
  notes: Readonly<Record<string, ReplicatedNote>>,
  deletedIds: ReadonlySet<string>,
): string[] =>
  keepTombstones(ids).filter((id) => {
    const note = entryOf(notes, id);
    return !deletedIds.has(id) && !(note && isPinned(note));
  });
