import { isRecord, isValidLiveDocument, isWholeNumber } from "@vantorel/protocol";
import type { DocumentJournal, PendingJournal, PendingOutbox } from "./documentJournal.js";
import { recoverLiveNoteIdCollision } from "./recoverLiveNoteIdCollision.js";
import { normalizeJournalTombstones } from "./tombstones.js";
import { readStorageKey, removeStorageKey, type WindowStorage, writeStorageKey } from "./windowStorage.js";

/** The journal under the key; null when there is none that can be read. */
export const readDocumentJournal = (storage: WindowStorage, key: string): DocumentJournal | null =>
  parseDocumentJournal(readStorageKey(storage, key));

/**
 * Whether the journal was stored. A waiting document that doesn't fit together with what it was made from is stored
 * alone: the relay can join it without that, if less well.
 */
export function writeDocumentJournal(storage: WindowStorage, key: string, journal: DocumentJournal): boolean {
  if (writeStorageKey(storage, key, JSON.stringify(journal))) return true;
  if (journal.state !== "pending" || journal.outbox.baseDocument === null) return false;
  const outbox: PendingOutbox = {
    baseDocument: null,
    document: journal.outbox.document,
    unknownBase: true,
  };
  return writeStorageKey(storage, key, JSON.stringify({ ...journal, outbox }));
}

export const removeDocumentJournal = (storage: WindowStorage, key: string): void =>
  removeStorageKey(storage, key);

/** The journal in a stored text; null when that isn't one. */
export function parseDocumentJournal(text: string | null): DocumentJournal | null {
  const value = parseJson(text);
  if (!isRecord(value) || value.schemaVersion !== 1) return null;
  const fields = {
    schemaVersion: 1,
    deletedPinIds: normalizeJournalTombstones(value.deletedPinIds),
    ...(isWholeNumber(value.acceptedRevision) && { acceptedRevision: value.acceptedRevision }),
    ...(isValidLiveDocument(value.acceptedDocument) && { acceptedDocument: value.acceptedDocument }),
    ...(value.sandboxDocumentImport !== undefined && { sandboxDocumentImport: value.sandboxDocumentImport }),
  } as const;
  if (value.state === "acknowledged") {
    const document = recoverLiveNoteIdCollision(value.document);
    return isValidLiveDocument(document) ? { ...fields, state: "acknowledged", document } : null;
  }
  if (value.state !== "pending") return null;
  const outbox = readPendingOutbox(value.outbox);
  return outbox && { ...fields, state: "pending", outbox, ...readRevisions(value) };
}

const readRevisions = (
  value: Record<string, unknown>,
): Pick<PendingJournal, "revision" | "firstRevision" | "awaitsPrimary" | "acceptedByPrimary"> => ({
  ...(isWholeNumber(value.revision) && { revision: value.revision }),
  ...(isWholeNumber(value.firstRevision) && { firstRevision: value.firstRevision }),
  ...(value.awaitsPrimary === true && { awaitsPrimary: true }),
  ...(value.acceptedByPrimary === true && { acceptedByPrimary: true }),
});

/** A waiting document as it was stored; null when it can't be used. */
export function readPendingOutbox(value: unknown): PendingOutbox | null {
  if (!isRecord(value)) return null;
  const baseDocument = recoverLiveNoteIdCollision(value.baseDocument);
  const document = recoverLiveNoteIdCollision(value.document);
  if (!isValidLiveDocument(document) || !(value.unknownBase === undefined || value.unknownBase === true))
    return null;
  if (baseDocument === null) return { baseDocument, document, unknownBase: true };
  if (!isValidLiveDocument(baseDocument)) return null;
  return { baseDocument, document, ...(value.unknownBase && { unknownBase: true }) };
}

export function parseJson(text: string | null): unknown {
  try {
    return text === null ? undefined : JSON.parse(text);
  } catch {
    return undefined;
  }
}
