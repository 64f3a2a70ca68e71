import {
  isLiveNoteContinued,
  type LiveDocument,
  NO_RENAMES,
  type NoteRenames,
  newNoteIds,
  renameNotes,
} from "@vantorel/protocol";
import { leavingMapping, mapGroupDocumentImportedId } from "@vantorel/protocol/group";
import type { PendingOutbox } from "../../storage/documentJournal.js";
import { listNotes } from "./listNotes.js";

/** More groups than a room ever belongs to while a window is open. */
const MAX_GROUPS = 8;

/** The room belongs to that group from now on. */
export const enterGroup = <State extends { readonly groupIds: readonly string[] }>(
  state: State,
  groupId: string,
): State =>
  state.groupIds.at(-1) === groupId
    ? state
    : { ...state, groupIds: [...state.groupIds.filter((id) => id !== groupId), groupId].slice(-MAX_GROUPS) };

/**
 * Notes that the newer document has under other ids. A group that becomes part of another one renames its notes, and
 * tells the windows nothing of it; but the new ids follow from the old ones. Our own group does so too when a removed
 * computer comes back. The live note has another one as well where somebody's timer has cleared it too early.
 */
export function findRenamedNotes(
  known: LiveDocument,
  newer: LiveDocument,
  groupIds: readonly string[],
): NoteRenames {
  if (known.pins === newer.pins && known.live.id === newer.live.id) return NO_RENAMES;
  const renamed = new Map<string, string>();
  if (isLiveNoteContinued(known, newer)) renamed.set(known.live.id, newer.live.id);
  const mappings = groupIds.map(leavingMapping);
  const before = new Set(listNotes(known).map(({ id }) => id));
  const present = new Set(listNotes(newer).map(({ id }) => id));
  for (const id of before) {
    if (present.has(id)) continue;
    const ids = [
      ...mappings.map((mapping) => mapGroupDocumentImportedId(mapping, id)),
      ...(renamed.has(id) ? [] : [newNoteIds(id).next().value]),
    ];
    // One that was there before is another note.
    const newId = ids.find((candidate) => present.has(candidate) && !before.has(candidate));
    if (newId !== undefined) renamed.set(id, newId);
  }
  return renamed.size > 0 ? renamed : NO_RENAMES;
}

export const renameInOutbox = (outbox: PendingOutbox, renamed: NoteRenames): PendingOutbox =>
  renamed.size === 0
    ? outbox
    : {
        ...outbox,
        baseDocument: outbox.baseDocument && renameNotes(outbox.baseDocument, renamed),
        document: renameNotes(outbox.document, renamed),
      };
