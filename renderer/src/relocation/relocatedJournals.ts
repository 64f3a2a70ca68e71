import {
  type AutoDeletedNote,
  deepEqual,
  isValidMediaAssetId,
  type LiveDocument,
  type NuvrelNote,
} from "@vantorel/protocol";
import { type DocumentJournal, journalDocument, type PendingJournal } from "../storage/documentJournal.js";
import { unionTombstones } from "../storage/tombstones.js";
import { mergeRelocatedDocuments } from "./mergeRelocatedDocuments.js";

/** What each window's client takes along, the main window's first. */
export type CarriedJournals = ReadonlyMap<string, DocumentJournal | null>;

/** A document that the relay is to merge without a base: what it was made from means nothing in another room. */
export const createBaselessJournal = (
  document: LiveDocument,
  deletedPinIds: readonly string[],
): PendingJournal => ({
  schemaVersion: 1,
  state: "pending",
  outbox: { baseDocument: null, document, unknownBase: true },
  deletedPinIds,
});

/** One journal with what both rooms have of a client. Throws when that is more than a document holds. */
export function mergeDocumentJournals(
  canonical: DocumentJournal | null,
  shadow: DocumentJournal | null,
): DocumentJournal | null {
  if (!shadow) return canonical;
  const deletedPinIds = unionTombstones(canonical?.deletedPinIds ?? [], shadow.deletedPinIds);
  const incoming = journalDocument(shadow, deletedPinIds);
  if (!canonical)
    return shadow.state === "acknowledged"
      ? { ...shadow, deletedPinIds }
      : createBaselessJournal(incoming, deletedPinIds);

  const document = journalDocument(canonical, deletedPinIds);
  if (!deepEqual(document, incoming))
    return createBaselessJournal(mergeRelocatedDocuments(document, incoming), deletedPinIds);
  if (canonical.state === "pending")
    return { ...canonical, outbox: { ...canonical.outbox, document }, deletedPinIds };
  return shadow.state === "pending"
    ? createBaselessJournal(incoming, deletedPinIds)
    : { ...canonical, document, deletedPinIds };
}

/** Every journal as an upload without a base, and without the pins that any of them knows to be deleted. */
export function normalizeRelocatedJournals(
  journals: CarriedJournals,
  extraDeletedPinIds: readonly string[] = [],
): CarriedJournals {
  const known = [...journals.values()].map((journal) => journal?.deletedPinIds ?? []);
  const deletedPinIds = unionTombstones(...known, extraDeletedPinIds);
  return new Map(
    [...journals].map(([clientId, journal]) => [
      clientId,
      journal && createBaselessJournal(journalDocument(journal, deletedPinIds), deletedPinIds),
    ]),
  );
}

/** The same journals, that of one client with everything from the others. */
export function foldJournalsIntoClient(journals: CarriedJournals, clientId: string): CarriedJournals {
  const folded = [...journals].reduce(
    (joined, [other, journal]) => (other === clientId ? joined : mergeDocumentJournals(joined, journal)),
    journals.get(clientId) ?? null,
  );
  return normalizeRelocatedJournals(new Map([...journals, [clientId, folded]]));
}

const listDocuments = (journals: CarriedJournals): LiveDocument[] =>
  [...journals.values()].flatMap((journal) => (journal ? [journalDocument(journal)] : []));

/** Ids of all live notes and pins. */
export const journalNoteIds = (journals: CarriedJournals): Set<string> =>
  new Set(listDocuments(journals).flatMap(({ live, pins }) => [live, ...pins].map(({ id }) => id)));

/**
 * Ids of the pins that the history has taken. A cleared live note lends its id to the entry, and a pin may have it too:
 * one that was written in after the deletion is no deleted pin.
 */
export function findPinsInHistory(
  journals: CarriedJournals,
  history: readonly AutoDeletedNote[],
): readonly string[] {
  const writtenAt = new Map<string, number>();
  for (const { id, updatedAt } of listDocuments(journals).flatMap(({ pins }) => pins))
    writtenAt.set(id, Math.max(updatedAt, writtenAt.get(id) ?? 0));
  const deletedAt = new Map<string, number>();
  for (const entry of history)
    deletedAt.set(entry.note.id, Math.max(entry.deletedAt, deletedAt.get(entry.note.id) ?? 0));
  return [...deletedAt].filter(([id, time]) => (writtenAt.get(id) ?? Infinity) <= time).map(([id]) => id);
}

/** The pictures and files that the notes show, pictures with their previews. */
export function collectRelocationAssetIds(
  journals: CarriedJournals,
  history: readonly AutoDeletedNote[],
): string[] {
  const notes: NuvrelNote[] = listDocuments(journals).flatMap(({ active, live, pins }) => [
    active,
    live,
    ...pins,
  ]);
  notes.push(...history.map((entry) => entry.note));
  const ids = notes
    .flatMap(({ attachments }) => attachments)
    .flatMap(({ assetId, kind, mimeType }) => {
      if (!assetId) return [];
      const isImage = kind === "image" || mimeType?.startsWith("image/");
      return isImage ? [assetId, `${assetId}-preview`] : [assetId];
    });
  return [...new Set(ids)].filter(isValidMediaAssetId);
}
