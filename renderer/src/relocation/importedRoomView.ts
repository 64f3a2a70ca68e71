import { type AutoDeletedNote, findRenames, type LiveDocument, renameNotes } from "@vantorel/protocol";
import { type GroupDocumentImportMapping, mapGroupDocumentImportedId } from "@vantorel/protocol/group";
import type { DocumentJournal } from "../storage/documentJournal.js";
import { readRoomClientJournal } from "../storage/loadDocumentJournal.js";
import { readStorageKey, type WindowStorage, writeStorageKey } from "../storage/windowStorage.js";
import { listNotes } from "../sync/document/listNotes.js";
import {
  type LayoutReader,
  pinBoardLayoutKeys,
  readPinBoardOrder,
  readPinBoardPositions,
  readPinBoardSizes,
} from "./boardLayoutRecords.js";

/** The ids that notes and history entries of the old group have in the new one. */
export interface ImportedIds {
  noteId(id: string): string;
  entryId(id: string): string;
}

/** Undefined where ids stay as they are. */
export const followImport = (mapping: GroupDocumentImportMapping | undefined): ImportedIds | undefined =>
  mapping && {
    noteId: (id) => mapGroupDocumentImportedId(mapping, id, "note"),
    entryId: (id) => mapGroupDocumentImportedId(mapping, id, "history"),
  };

export function remapDocumentIds(document: LiveDocument, ids: ImportedIds | undefined): LiveDocument {
  if (!ids) return document;
  const noteIds = listNotes(document).map(({ id }) => id);
  return renameNotes(document, findRenames(noteIds, ids.noteId));
}

export const remapHistoryEntry = (entry: AutoDeletedNote, ids: ImportedIds | undefined): AutoDeletedNote =>
  ids
    ? { ...entry, id: ids.entryId(entry.id), note: { ...entry.note, id: ids.noteId(entry.note.id) } }
    : entry;

/** What the windows' clients have in a room, under the ids of the new group. */
export function readClientJournals(
  storage: WindowStorage,
  code: string,
  clientIds: readonly string[],
  ids?: ImportedIds,
): Map<string, DocumentJournal | null> {
  const [primaryId = ""] = clientIds;
  const primary = readRoomClientJournal(storage, code, primaryId);
  return new Map(
    clientIds.map((clientId) => {
      const journal =
        clientId === primaryId ? primary : readRoomClientJournal(storage, code, clientId, primary);
      return [clientId, journal && remapJournal(journal, ids)];
    }),
  );
}

export function remapJournal(journal: DocumentJournal, ids: ImportedIds | undefined): DocumentJournal {
  if (!ids) return journal;
  const { acceptedDocument } = journal;
  const fields = {
    deletedPinIds: journal.deletedPinIds.map(ids.noteId),
    ...(acceptedDocument && { acceptedDocument: remapDocumentIds(acceptedDocument, ids) }),
  };
  if (journal.state === "acknowledged")
    return { ...journal, ...fields, document: remapDocumentIds(journal.document, ids) };
  const { baseDocument, document } = journal.outbox;
  const outbox = {
    ...journal.outbox,
    baseDocument: baseDocument && remapDocumentIds(baseDocument, ids),
    document: remapDocumentIds(document, ids),
  };
  return { ...journal, ...fields, outbox };
}

/** The store with the layout of one room under the ids of the new group. */
export function createImportedLayoutView(
  storage: LayoutReader,
  code: string,
  ids: Pick<ImportedIds, "noteId"> | undefined,
): LayoutReader {
  if (!ids) return storage;
  const [positionsKey, , sizesKey, orderKey] = pinBoardLayoutKeys(code);
  // Where somebody has put a pin counts for more than the place that it got when it arrived under its new id.
  const remapEntries = (entries: ReadonlyMap<string, unknown> | null) => {
    if (!entries) return null;
    const isSame = (id: string) => ids.noteId(id) === id;
    const sorted = [...entries].sort(([left], [right]) => Number(isSame(right)) - Number(isSame(left)));
    return Object.fromEntries(sorted.map(([id, entry]) => [ids.noteId(id), entry]));
  };
  const read = (key: string): unknown => {
    if (key === positionsKey) return remapEntries(readPinBoardPositions(storage, key));
    if (key === sizesKey) return remapEntries(readPinBoardSizes(storage, key));
    const order = readPinBoardOrder(storage, key);
    return order && [...new Set(order.map(ids.noteId))];
  };
  return {
    getItem(key) {
      if (key !== positionsKey && key !== sizesKey && key !== orderKey) return storage.getItem(key);
      const value = read(key);
      return value === null ? null : JSON.stringify(value);
    },
  };
}

/** The board finds its pins where they were, also when they have other ids by then. */
export function renameInBoardLayout(
  storage: WindowStorage,
  code: string,
  ids: Pick<ImportedIds, "noteId">,
): void {
  const layout = createImportedLayoutView(storage, code, ids);
  for (const key of pinBoardLayoutKeys(code)) {
    // The board itself reads what it can of a damaged record.
    const text = readStorageKey(layout, key);
    if (text !== null && text !== readStorageKey(storage, key)) writeStorageKey(storage, key, text);
  }
}
