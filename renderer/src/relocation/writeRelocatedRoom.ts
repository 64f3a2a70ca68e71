import { type AutoDeletedNote, isBoundedIdentifier } from "@vantorel/protocol";
import { type DocumentJournal, journalDocument } from "../storage/documentJournal.js";
import { writeDocumentJournal } from "../storage/journalRecord.js";
import {
  documentJournalKey,
  historyArchiveOutboxKey,
  PIN_BOARD_CLIENT_ID_KEY,
} from "../storage/storageKeys.js";
import type { WindowStorage } from "../storage/windowStorage.js";
import type { PinBoardLayoutWrite } from "./mergePinBoardLayout.js";

/** What arrives in the other room. */
export interface RelocatedRoom {
  /** The main window's, with everything from the others. */
  journal: DocumentJournal | null;
  history: readonly AutoDeletedNote[];
  layout: readonly PinBoardLayoutWrite[];
}

export function writeRelocatedRoom(
  storage: WindowStorage,
  code: string,
  clientId: string,
  { journal, history, layout }: RelocatedRoom,
): void {
  if (journal && !writeDocumentJournal(storage, documentJournalKey(code, clientId), journal))
    throw new Error("A relocated document journal could not be stored.");
  // Both windows' entries are in the one queue now.
  writeKey(storage, historyArchiveOutboxKey(code, "board"), null);
  writeKey(storage, historyArchiveOutboxKey(code), history.length > 0 ? JSON.stringify(history) : null);
  for (const { key, value } of layout) writeKey(storage, key, value);
}

/** Null removes the key. */
export function writeKey(storage: WindowStorage, key: string, text: string | null): void {
  if (text !== null) storage.setItem(key, text);
  else if (storage.getItem(key) !== null) storage.removeItem(key);
}

export const listPinIds = (journal: DocumentJournal | null): ReadonlySet<string> =>
  new Set(journal ? journalDocument(journal).pins.map(({ id }) => id) : []);

/** The clients once each, with the pin board's that is stored now. Throws for an id that no client has. */
export function listClients(storage: WindowStorage, clientIds: readonly string[]): string[] {
  const boardId = storage.getItem(PIN_BOARD_CLIENT_ID_KEY)?.trim();
  const clients = [...new Set([...clientIds, ...(boardId ? [boardId] : [])])];
  if (!clients.every((id) => isBoundedIdentifier(id) && id.trim() !== ""))
    throw new Error("A window's client id is invalid.");
  return clients;
}
