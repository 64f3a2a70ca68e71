import type { AutoDeletedNote, LiveDocument, NuvrelNote } from "@vantorel/protocol";
import { type GroupDocumentImportMapping, mapGroupDocumentImportedId } from "@vantorel/protocol/group";
import type { DocumentJournal } from "../storage/documentJournal.js";
import { readRoomClientJournal } from "../storage/loadDocumentJournal.js";
import type { WindowStorage } from "../storage/windowStorage.js";
import {
  type LayoutReader,
  pinBoardLayoutKeys,
  readPinBoardOrder,
  readPinBoardPositions,
  readPinBoardSizes,
} from "./boardLayoutRecords.js";

type Mapping = GroupDocumentImportMapping | undefined;

/** The id that a note of the old group has in the new one. */
export const mapNoteId = (mapping: Mapping, id: string): string =>
  mapping ? mapGroupDocumentImportedId(mapping, id, "note") : id;

export function remapDocumentIds(document: LiveDocument, mapping: Mapping): LiveDocument {
  if (!mapping) return document;
  const remap = (note: NuvrelNote): NuvrelNote => ({ ...note, id: mapNoteId(mapping, note.id) });
  const { live, active, pins } = document;
  return { ...document, live: remap(live), active: remap(active), pins: pins.map(remap) };
}

export const remapHistoryEntry = (entry: AutoDeletedNote, mapping: Mapping): AutoDeletedNote =>
  mapping
    ? {
        ...entry,
        id: mapGroupDocumentImportedId(mapping, entry.id, "history"),
        note: { ...entry.note, id: mapNoteId(mapping, entry.note.id) },
      }
    : entry;

/** What the windows' clients have in a room, under the ids of the new group. */
export function readClientJournals(
  storage: WindowStorage,
  code: string,
  clientIds: readonly string[],
  mapping?: Mapping,
): Map<string, DocumentJournal | null> {
  const [primaryId = ""] = clientIds;
  const primary = readRoomClientJournal(storage, code, primaryId);
  return new Map(
    clientIds.map((clientId) => {
      const journal =
        clientId === primaryId ? primary : readRoomClientJournal(storage, code, clientId, primary);
      return [clientId, journal && remapJournal(journal, mapping)];
    }),
  );
}

function remapJournal(journal: DocumentJournal, mapping: Mapping): DocumentJournal {
  if (!mapping) return journal;
  const deletedPinIds = journal.deletedPinIds.map((id) => mapNoteId(mapping, id));
  if (journal.state === "acknowledged")
    return { ...journal, document: remapDocumentIds(journal.document, mapping), deletedPinIds };
  const { baseDocument, document } = journal.outbox;
  const outbox = {
    ...journal.outbox,
    baseDocument: baseDocument && remapDocumentIds(baseDocument, mapping),
    document: remapDocumentIds(document, mapping),
  };
  return { ...journal, outbox, deletedPinIds };
}

/** The store with the layout of one room under the ids of the new group. */
export function createImportedLayoutView(
  storage: LayoutReader,
  code: string,
  mapping: Mapping,
): LayoutReader {
  if (!mapping) return storage;
  const [positionsKey, , sizesKey, orderKey] = pinBoardLayoutKeys(code);
  const remapEntries = (entries: ReadonlyMap<string, unknown> | null) =>
    entries && Object.fromEntries([...entries].map(([id, entry]) => [mapNoteId(mapping, id), entry]));
  const read = (key: string): unknown => {
    if (key === positionsKey) return remapEntries(readPinBoardPositions(storage, key));
    if (key === sizesKey) return remapEntries(readPinBoardSizes(storage, key));
    return readPinBoardOrder(storage, key)?.map((id) => mapNoteId(mapping, id)) ?? null;
  };
  return {
    getItem(key) {
      if (key !== positionsKey && key !== sizesKey && key !== orderKey) return storage.getItem(key);
      const value = read(key);
      return value === null ? null : JSON.stringify(value);
    },
  };
}
