import { isRecord, type RoomSnapshot } from "@vantorel/protocol";
import { type GroupDocumentImportMapping, isGroupDocumentImportMapping } from "@vantorel/protocol/group";
import type { DocumentJournal } from "../storage/documentJournal.js";
import { readDocumentJournal, writeDocumentJournal } from "../storage/journalRecord.js";
import {
  documentJournalKey,
  type StorageOwner,
  sandboxDocumentImportPendingKey,
} from "../storage/storageKeys.js";
import { parseJson, readStorageKey, type WindowStorage } from "../storage/windowStorage.js";
import { readHistoryCommands, writeHistoryCommands } from "../sync/history/historyCommands.js";
import {
  followImport,
  type ImportedIds,
  remapHistoryEntry,
  remapJournal,
  renameInBoardLayout,
} from "./importedRoomView.js";
import { StagedStorage } from "./StagedStorage.js";

// A sandbox that leaves the group of the real users gets new ids for all its notes, while the windows' own records still
// have the old ones. Each window renames what it alone writes: the other may be typing.

export interface ImportingWindow {
  readonly code: string;
  readonly clientId: string;
  readonly owner: StorageOwner;
}

/** Says all that is needed to begin anew after a kill: a new id doesn't change again. */
interface PendingImport {
  readonly version: 1;
  readonly code: string;
  readonly mapping: GroupDocumentImportMapping;
  /** What the room had under ids of its own when it told of the import: made since, and known to others. */
  readonly keptIds: readonly string[];
}

type RoomContent = Pick<RoomSnapshot, "document" | "autoDeletedNotes" | "deletedPinIds">;

/**
 * Takes over how a room's ids have changed. The main window's records follow at once, the pin board's when its page is
 * loaded next. Returns the new ids; null when that couldn't be stored, and then nothing has changed.
 */
export function stageSandboxDocumentImport(
  storage: WindowStorage,
  window: ImportingWindow,
  mapping: GroupDocumentImportMapping,
  { document, autoDeletedNotes, deletedPinIds }: RoomContent,
): ImportedIds | null {
  const { noteId, entryId } = followImport(mapping)!;
  const noteIds = [document.live.id, ...document.pins.map(({ id }) => id), ...deletedPinIds];
  const entryIds = autoDeletedNotes.map(({ id }) => id);
  const keptIds = [
    ...noteIds.filter((id) => noteId(id) !== id),
    ...entryIds.filter((id) => entryId(id) !== id),
  ];
  const record: PendingImport = { version: 1, code: window.code, mapping, keptIds };
  const staged = new StagedStorage(storage);
  for (const owner of ["board", "main"] as const)
    staged.setItem(sandboxDocumentImportPendingKey(window.code, owner), JSON.stringify(record));
  if (!staged.commit()) return null;
  finishSandboxDocumentImport(storage, window);
  return createImportedIds(record);
}

/**
 * Renames the window's records where an import waits for that. False: there is none, or it couldn't be stored and waits
 * on. Only while the window has nothing of them in its memory, or renames that too.
 */
export function finishSandboxDocumentImport(storage: WindowStorage, window: ImportingWindow): boolean {
  const key = sandboxDocumentImportPendingKey(window.code, window.owner);
  const record = parseJson(readStorageKey(storage, key));
  if (!isPendingImport(record, window.code)) return false;
  try {
    const staged = new StagedStorage(storage);
    renameRecords(staged, window, record);
    staged.removeItem(key);
    return staged.commit();
  } catch {
    return false;
  }
}

/** The pin board's journal as it will be once its page has been loaded anew. */
export function readImportedBoardJournal(
  storage: WindowStorage,
  code: string,
  journal: DocumentJournal | null,
): DocumentJournal | null {
  const record = parseJson(readStorageKey(storage, sandboxDocumentImportPendingKey(code, "board")));
  return journal && isPendingImport(record, code)
    ? remapJournal(journal, createImportedIds(record))
    : journal;
}

const isPendingImport = (value: unknown, code: string): value is PendingImport =>
  isRecord(value) &&
  value.version === 1 &&
  value.code === code &&
  isGroupDocumentImportMapping(value.mapping) &&
  Array.isArray(value.keptIds);

function createImportedIds({ mapping, keptIds }: PendingImport): ImportedIds {
  const { noteId, entryId } = followImport(mapping)!;
  const kept = new Set(keptIds);
  return {
    noteId: (id) => (kept.has(id) ? id : noteId(id)),
    entryId: (id) => (kept.has(id) ? id : entryId(id)),
  };
}

function renameRecords(
  staged: StagedStorage,
  { code, clientId, owner }: ImportingWindow,
  record: PendingImport,
): void {
  const ids = createImportedIds(record);
  const journalKey = documentJournalKey(code, clientId);
  const journal = readDocumentJournal(staged, journalKey);
  if (journal) {
    const renamed = { ...remapJournal(journal, ids), sandboxDocumentImport: record.mapping };
    writeDocumentJournal(staged, journalKey, renamed);
  }
  const { archives, deletes } = readHistoryCommands(staged, code, owner);
  writeHistoryCommands(staged, code, owner, {
    archives: archives.map((entry) => remapHistoryEntry(entry, ids)),
    deletes: deletes.map((deletion) =>
      typeof deletion === "string" ? ids.entryId(deletion) : remapHistoryEntry(deletion, ids),
    ),
  });
  if (owner === "board") renameInBoardLayout(staged, code, ids);
}
