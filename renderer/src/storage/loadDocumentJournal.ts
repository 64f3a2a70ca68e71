import { isRecord, isValidLiveDocument } from "@vantorel/protocol";
import { type DocumentJournal, isAcceptedByPrimary } from "./documentJournal.js";
import {
  parseDocumentJournal,
  readDocumentJournal,
  readPendingOutbox,
  writeDocumentJournal,
} from "./journalRecord.js";
import { documentJournalKey, legacyDocumentCacheKey, legacyDocumentOutboxKey } from "./storageKeys.js";
import { parseJson, readStorageKey, removeStorageKey, type WindowStorage } from "./windowStorage.js";

/**
 * A window's journal at its start; null when it has none. What earlier versions stored in its place is taken over, and
 * removed once the journal lies safe.
 */
export function loadDocumentJournal(
  storage: WindowStorage,
  code: string,
  clientId: string,
): DocumentJournal | null {
  const key = documentJournalKey(code, clientId);
  const journal = readDocumentJournal(storage, key);
  if (journal) return journal;
  const legacy = readLegacyJournal(storage, (name) => readStorageKey(storage, name), code, clientId);
  if (legacy && writeDocumentJournal(storage, key, legacy)) {
    removeStorageKey(storage, legacyDocumentCacheKey(code, clientId));
    removeStorageKey(storage, legacyDocumentOutboxKey(code, clientId));
  }
  return legacy;
}

/**
 * What a client of a room has stored, in whichever form; the storage is left as it is. Null also for a pin board's
 * journal of which the main window has everything. Throws when the storage can't be read: that is not the same as nothing.
 */
export function readRoomClientJournal(
  storage: WindowStorage,
  code: string,
  clientId: string,
  primaryJournal: DocumentJournal | null = null,
): DocumentJournal | null {
  const journal = parseDocumentJournal(storage, storage.getItem(documentJournalKey(code, clientId)));
  if (journal) return isAcceptedByPrimary(journal, primaryJournal) ? null : journal;
  return readLegacyJournal(storage, (name) => storage.getItem(name), code, clientId);
}

const readLegacyJournal = (
  storage: WindowStorage,
  read: (key: string) => string | null,
  code: string,
  clientId: string,
): DocumentJournal | null =>
  parseLegacyDocumentOutbox(storage, read(legacyDocumentOutboxKey(code, clientId))) ??
  parseLegacyDocumentCache(read(legacyDocumentCacheKey(code, clientId)));

/** An unsent document: by itself in the oldest form, then together with what it was made from. */
function parseLegacyDocumentOutbox(storage: WindowStorage, text: string | null): DocumentJournal | null {
  const value = parseJson(text);
  const isBare = isRecord(value) && !("document" in value);
  const outbox = readPendingOutbox(storage, isBare ? { baseDocument: null, document: value } : value);
  return outbox && { schemaVersion: 1, state: "pending", outbox, deletedPinIds: [] };
}

/** The document that the relay confirmed last. */
function parseLegacyDocumentCache(text: string | null): DocumentJournal | null {
  const document = parseJson(text);
  if (!isValidLiveDocument(document)) return null;
  return { schemaVersion: 1, state: "acknowledged", document, deletedPinIds: [] };
}
