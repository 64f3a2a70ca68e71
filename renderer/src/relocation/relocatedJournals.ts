import {
  type AutoDeletedNote,
  addsContent,
  applyPinTombstones,
  deepEqual,
  isValidMediaAssetId,
  type LiveDocument,
  type NuvrelNote,
} from "@vantorel/protocol";
import { type DocumentJournal, journalDocument, type PendingJournal } from "../storage/documentJournal.js";
import { unionTombstones } from "../storage/tombstones.js";
import { joinDocuments, type KeepElsewhere } from "../sync/document/joinDocuments.js";
import { listNotes } from "../sync/document/listNotes.js";
import { mergeRelocatedDocuments } from "./mergeRelocatedDocuments.js";

/** A document that the relay is to merge without a base: what it was made from means nothing in another room. */
export const createBaselessJournal = (
  document: LiveDocument,
  deletedPinIds: readonly string[],
): PendingJournal => ({
  schemaVersion: 1,
  state: "pending",
  outbox: {
    baseDocument: null,
    document: applyPinTombstones(document, new Set(deletedPinIds)),
    unknownBase: true,
  },
  deletedPinIds,
});

/** One journal with what both rooms have. Throws when that is more than a document holds. */
export function mergeDocumentJournals(
  canonical: DocumentJournal | null,
  shadow: DocumentJournal | null,
  keepElsewhere: KeepElsewhere,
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
    return createBaselessJournal(mergeRelocatedDocuments(document, incoming, keepElsewhere), deletedPinIds);
  if (canonical.state === "pending")
    return { ...canonical, outbox: { ...canonical.outbox, document }, deletedPinIds };
  return shadow.state === "pending"
    ? createBaselessJournal(incoming, deletedPinIds)
    : { ...canonical, document, deletedPinIds };
}

/**
 * The main window's journal with everything from the other windows'. They need none in the new room: a window without one
 * begins with the main window's.
 */
export const foldJournals = (
  primary: DocumentJournal | null,
  others: Iterable<DocumentJournal | null>,
  keepElsewhere: KeepElsewhere,
): DocumentJournal | null =>
  [...others].reduce((folded, other) => foldJournal(folded, other, keepElsewhere), primary);

function foldJournal(
  primary: DocumentJournal | null,
  other: DocumentJournal | null,
  keepElsewhere: KeepElsewhere,
): DocumentJournal | null {
  const base = other?.state === "pending" ? other.outbox.baseDocument : null;
  if (!primary || !other || !base) return mergeDocumentJournals(primary, other, keepElsewhere);
  const deletedPinIds = unionTombstones(primary.deletedPinIds, other.deletedPinIds);
  const document = journalDocument(primary, deletedPinIds);
  // What the main window never had would count as deleted by it.
  const known = new Map(listNotes(document).map((note) => [note.id, note]));
  const isKnown = listNotes(applyPinTombstones(base, new Set(deletedPinIds))).every((note) => {
    const held = known.get(note.id);
    return held && !addsContent(note, [held]);
  });
  if (!isKnown) return mergeDocumentJournals(primary, other, keepElsewhere);
  return joinJournals(primary, other, base, keepElsewhere);
}

/** Both journals' changes to a document that the main window has had as well. */
export function joinJournals(
  primary: DocumentJournal,
  other: DocumentJournal,
  base: LiveDocument,
  keepElsewhere: KeepElsewhere,
): DocumentJournal {
  const deletedPinIds = unionTombstones(primary.deletedPinIds, other.deletedPinIds);
  const [current, incoming] = [primary, other].map((journal) => journalDocument(journal, deletedPinIds));
  return createBaselessJournal(joinDocuments(base, current!, incoming!, keepElsewhere), deletedPinIds);
}

/** The journal as an upload without a base, and without the pins that are deleted. */
export function normalizeRelocatedJournal(
  journal: DocumentJournal | null,
  extraDeletedPinIds: readonly string[] = [],
): PendingJournal | null {
  if (!journal) return null;
  return createBaselessJournal(
    journalDocument(journal),
    unionTombstones(journal.deletedPinIds, extraDeletedPinIds),
  );
}

/**
 * Ids of the pins that the history has taken. A cleared live note lends its id to the entry, and a pin may have it too:
 * one that was written in after the deletion is no deleted pin.
 */
export function findPinsInHistory(
  journal: DocumentJournal | null,
  history: readonly AutoDeletedNote[],
): readonly string[] {
  const isDeleted = (pin: NuvrelNote) =>
    history.some(({ note, deletedAt }) => note.id === pin.id && pin.updatedAt <= deletedAt);
  return journal ? journalDocument(journal).pins.flatMap((pin) => (isDeleted(pin) ? [pin.id] : [])) : [];
}

/** The pictures and files that the notes show, pictures with their previews. */
export function collectRelocationAssetIds(
  journal: DocumentJournal | null,
  history: readonly AutoDeletedNote[],
): string[] {
  const document = journal && journalDocument(journal);
  const notes = document ? [document.active, ...listNotes(document)] : [];
  const ids = [...notes, ...history.map((entry) => entry.note)]
    .flatMap(({ attachments }) => attachments)
    .flatMap(({ assetId, kind, mimeType }) => {
      if (!assetId) return [];
      const isImage = kind === "image" || mimeType.startsWith("image/");
      return isImage ? [assetId, `${assetId}-preview`] : [assetId];
    });
  return [...new Set(ids)].filter(isValidMediaAssetId);
}
