import {
  applyPinTombstones,
  archiveHomelessNotes,
  createComparingBudget,
  createNoteFinder,
  deepEqualSameKeys,
  findRenames,
  hasNuvrelNoteContent,
  haveCommonLetters,
  isValidLiveDocument,
  joinDrawings,
  joinNoteTexts,
  type Letters,
  type LiveDocument,
  type NoteJoins,
  type NoteRenames,
  type NuvrelNote,
  reconcileStaleDocument,
  reconcileUnknownStaleDocument,
  renameKeys,
  renameNotes,
} from "@vantorel/protocol";
import {
  type GroupDocumentImportMapping,
  type GroupDocumentReplicaState,
  type GroupDocumentView,
  joinNoteVersions,
  leavingMapping,
  mapGroupDocumentImportedId,
} from "@vantorel/protocol/group";
import { type JoinTexts, joinContinuedNotes } from "../merging/continuedNotes.js";
import { findUnreadNotes } from "../merging/noteRenames.js";
import { hasSameText, haveOwnNames } from "../merging/textHistory.js";
import type { GroupRoom } from "../model/group.js";
import { joinHistories } from "./leftOut.js";

/** What a room and its group have in common, as either has it. */
export interface RoomContent extends GroupDocumentView {
  /** Of its texts, by note id. */
  readonly letters?: ReadonlyMap<string, Letters>;
}

export const readRoomContent = ({
  document,
  autoDeletedNotes: history,
  deletedPinIds,
  textHistory: { letters },
}: GroupRoom): RoomContent => ({
  document,
  history,
  deletedPinIds: [...deletedPinIds],
  letters,
});

/** Versions don't count, nor which note somebody has open: both are the room's own. */
export const hasSameContent = (left: RoomContent, right: RoomContent): boolean =>
  deepEqualSameKeys(
    { ...left.document, version: 0, active: null },
    { ...right.document, version: 0, active: null },
  ) &&
  deepEqualSameKeys(left.history, right.history) &&
  hasSameIds(left.deletedPinIds, right.deletedPinIds);

/** In whatever order. Mostly that is the same too, so a move of a cursor needn't sort thousands. */
const hasSameIds = (left: readonly string[], right: readonly string[]): boolean =>
  deepEqualSameKeys(left, right) || deepEqualSameKeys(left.toSorted(), right.toSorted());

/**
 * The group's content with what the room has changed since `origin`. Without that no note counts as deleted in the room. Null
 * when both don't fit into one document.
 */
export function joinRoomContent(
  shown: RoomContent,
  changed: RoomContent,
  origin: RoomContent | null,
): RoomContent | null {
  const shared = shareLiveNote(shown, changed, origin);
  const deletedPinIds = new Set([...shown.deletedPinIds, ...changed.deletedPinIds]);
  // Either side may have deleted something without having seen all of it.
  const known = {
    autoDeletedNotes: [...shown.history, ...changed.history],
    deletedPinIds: new Set<string>(),
    protectedRestoredPins: new Map<string, number>(),
  };
  const findUnread = ({ document: own }: RoomContent, { document: other }: RoomContent) =>
    shared.base ? findUnreadNotes(known, own, other, shared.base.document, deletedPinIds) : [];
  const renames = new Map([...findUnread(shared.room, shown), ...findUnread(shown, shared.room)]);
  const [group, room] = [renameSide(shown, renames), renameSide(shared.room, renames)];
  const base = shared.base && renameSide(shared.base, renames);
  const current = applyPinTombstones(group.document, deletedPinIds);
  const homeless: NuvrelNote[] = [];
  const letters = new Map<string, Letters>();
  const budget = createComparingBudget();
  const joinKnownTexts: JoinTexts = (notes) => {
    const { base, current, incoming } = notes;
    const [ours, theirs] = [group, room].map((side) => side.letters?.get(current.id));
    if (!ours || theirs?.runs.length !== incoming.text.length) return undefined;
    if (base.text !== "" && !haveCommonLetters(ours, theirs)) return undefined;
    const joined = joinNoteVersions(notes, [ours, { ...theirs, ground: ours.ground }], budget);
    if (joined) letters.set(current.id, joined.letters);
    return joined?.bundle ?? null;
  };
  const joins: NoteJoins = {
    joinTexts(notes) {
      const joined = joinKnownTexts(notes);
      return joined === undefined
        ? (joinNoteTexts(notes, { mayRepeat: true, budget })?.bundle ?? null)
        : joined;
    },
    joinDrawings,
    deletedPinIds,
    keepElsewhere: (note) => void homeless.push(note),
  };
  const joined = base
    ? reconcileStaleDocument(current, room.document, base.document, joins)
    : reconcileUnknownStaleDocument(
        ...joinContinuedNotes(current, room.document, joinKnownTexts),
        deletedPinIds,
        group.history,
      );
  const document: LiveDocument = {
    ...applyPinTombstones(joined, deletedPinIds),
    version: Math.max(group.document.version, room.document.version),
  };
  if (!isValidLiveDocument(document)) return null;

  const history = joinHistories(group.history, base?.history ?? [], room.history);
  return {
    document,
    history: [...archiveHomelessNotes(history, homeless)],
    deletedPinIds: [...deletedPinIds],
    letters: new Map([...lettersOf(document, room), ...lettersOf(document, group), ...letters]),
  };
}

const renameSide = ({ letters, ...side }: RoomContent, renames: NoteRenames): RoomContent => ({
  ...side,
  document: renameNotes(side.document, renames),
  ...(letters && { letters: renameKeys(letters, renames) }),
});

/** The letters of the notes that a document has with the same text. */
function lettersOf({ live, pins }: LiveDocument, { document, letters }: RoomContent): [string, Letters][] {
  const find = createNoteFinder(document);
  return [live, ...pins].flatMap((note, place) => {
    const [known, own] = [find(note.id, place), letters?.get(note.id)];
    return known && own && hasSameText(known, note) ? [[note.id, own]] : [];
  });
}

/**
 * There is one live note. Where the group has another one than the room began with, the group's stays, and what people
 * wrote in the room's is a saved pin, under the id by which they go on writing there.
 */
function shareLiveNote(group: RoomContent, room: RoomContent, base: RoomContent | null) {
  const { live: shared, pins } = group.document;
  if (!base || base.document.live.id === shared.id || room.document.live.id === shared.id)
    return { room, base };
  const known = new Set(pins.map(({ id }) => id));
  const share = ({ document, ...content }: RoomContent): RoomContent => {
    const { live } = document;
    const saved = known.has(live.id) || hasNuvrelNoteContent(live) ? [live] : [];
    const others = document.pins.filter(({ id }) => id !== shared.id);
    return {
      ...content,
      document: { ...document, active: shared, live: shared, pins: [...saved, ...others] },
    };
  };
  return { room: share(room), base: share(base) };
}

/** Finds notes and history entries under the ids that they have in the group by now. */
export interface PresentIds {
  /**
   * Also of a note that nobody sees, as a live note that was empty when its group joined another: several may begin to write
   * there before they know.
   */
  noteId(id: string): string;
  entryId(id: string): string;
}

/** Whatever the group has under an id keeps it; else that id may be from before one of the imports. */
export function findPresentIds(
  group: RoomContent,
  replica: GroupDocumentReplicaState,
  imports: readonly GroupDocumentImportMapping[],
): PresentIds {
  const { live, pins } = group.document;
  const notes = new Set([live.id, ...pins.map(({ id }) => id), ...group.deletedPinIds]);
  const all = new Set([...notes, ...Object.keys(replica.notes)]);
  const entries = new Set(group.history.map(({ id }) => id));
  const moves = [leavingMapping(replica.groupId), ...imports];
  /** Where several lists have one, the first counts. The last has all that the others have. */
  const follow = (kind: "note" | "history", lists: readonly ReadonlySet<string>[]) => (id: string) => {
    if (lists.at(-1)!.has(id)) return id;
    const mapped = moves.map((mapping) => mapGroupDocumentImportedId(mapping, id, kind));
    const found = lists.map((known) => mapped.findLast((present) => known.has(present)));
    return found.find((present) => present !== undefined) ?? id;
  };
  return {
    noteId: follow("note", [notes, all]),
    entryId: follow("history", [entries]),
  };
}

export function renameContent(
  { document, history, deletedPinIds, letters }: RoomContent,
  { entryId, noteId }: PresentIds,
): RoomContent {
  const shown = new Set([document.live, ...document.pins].map(({ id }) => id));
  const renames = findRenames([...shown, ...history.map(({ note }) => note.id)], (id) => {
    const present = noteId(id);
    // Somebody may have begun a note that was there already, under another id: then these are two.
    return shown.has(present) ? id : present;
  });
  const named = [...(letters ?? [])].filter(([, own]) => haveOwnNames(own));
  return {
    document: renameNotes(document, renames),
    history: history.map((entry) => {
      const { id, note } = entry;
      return { ...entry, id: entryId(id), note: { ...note, id: renames.get(note.id) ?? note.id } };
    }),
    deletedPinIds: deletedPinIds.map(noteId),
    letters: renameKeys(new Map(named), renames),
  };
}
