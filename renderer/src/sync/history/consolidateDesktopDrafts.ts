/*
 * Gathers a room's unsent work from three sources: the state passed in, the stored journals of one
 * or two clients, and the stored history queues. The request is checked first, then the documents
 * are joined, then the histories. That order matters, because notes left over from the join become
 * history entries.
 */
import {
  type AutoDeletedNote,
  archiveHomelessNotes,
  deepEqual,
  isSixDigits,
  isValidAutoDeletedNoteForSync,
  isValidLiveDocument,
  type LiveDocument,
  type NuvrelNote,
  preserveLocalActiveNavigation,
} from "@vantorel/protocol";
import { readRoomClientJournal } from "../../storage/loadDocumentJournal.js";
import { unionTombstones } from "../../storage/tombstones.js";
import type { WindowStorage } from "../../storage/windowStorage.js";
import { joinBoardChange } from "../document/otherWindow.js";
import { mergeHistoryEntries, pendingHistoryCommandIds, readHistoryArchiveOutbox } from "./historyQueues.js";

export interface ConsolidationRequest {
  code: string;
  /** The main window's client id, and what that window has now. */
  primaryClientId: string;
  currentDocument: LiveDocument;
  currentDeletedPinIds: readonly string[];
  currentHistory: readonly AutoDeletedNote[];
  /** The pin board's client id. */
  auxiliaryClientId?: string;
}

/** All that exists on this desktop alone, in one piece, for a device that is about to join. */
export interface ConsolidatedDrafts {
  document: LiveDocument;
  deletedPinIds: readonly string[];
  /** Newest first. */
  history: AutoDeletedNote[];
  /** Those of the history that the relay doesn't have yet. */
  pendingHistoryArchives: AutoDeletedNote[];
  /** Entries that are deleted by commands under way. */
  pendingHistoryCommandIds: string[];
  documentChanged: boolean;
  tombstonesChanged: boolean;
}

/** Null when something can't be read or isn't valid: then the caller keeps what it has. */
export function consolidateDesktopDrafts(
  storage: WindowStorage,
  request: ConsolidationRequest,
): ConsolidatedDrafts | null {
  const { code, primaryClientId, auxiliaryClientId, currentDocument, currentHistory } = request;
  // A missing board id gives undefined here and passes; only an id that is present but empty or
  // all spaces is refused.
  const isBlank = (id: string | undefined) => id?.trim() === "";
  if (!isSixDigits(code) || isBlank(primaryClientId) || isBlank(auxiliaryClientId)) return null;
  if (!isValidLiveDocument(currentDocument) || !currentHistory.every(isValidAutoDeletedNoteForSync))
    return null;
  // Reading the archive queue throws if either window's list is malformed. Null then stands for
  // the whole result, so no partial history gets out.
  try {
    return consolidate(storage, request);
  } catch {
    return null;
  }
}

function consolidate(storage: WindowStorage, request: ConsolidationRequest): ConsolidatedDrafts | null {
  const { code, primaryClientId, auxiliaryClientId, currentDocument, currentDeletedPinIds } = request;
  const main = readRoomClientJournal(storage, code, primaryClientId);
  // With equal ids, the same journal would be joined to itself as if it were a second change.
  const hasBoard = auxiliaryClientId !== undefined && auxiliaryClientId !== primaryClientId;
  const board = hasBoard ? readRoomClientJournal(storage, code, auxiliaryClientId, main) : null;
  const deletedPinIds = unionTombstones(
    currentDeletedPinIds,
    main?.deletedPinIds ?? [],
    board?.deletedPinIds ?? [],
  );

  const outbox = main?.state === "pending" ? main.outbox : null;
  // A pending journal takes precedence over the document passed in, so documentChanged can be true
  // even without a board.
  const own = outbox?.document ?? currentDocument;
  // Filled by the callback during the join below, so it must not be read earlier.
  const homeless: NuvrelNote[] = [];
  // A board journal that isn't pending adds only its deleted pin ids.
  const joined =
    board?.state === "pending"
      ? joinBoardChange({ document: own, outbox }, board.outbox, deletedPinIds, (note) => homeless.push(note))
          .joined
      : own;
  const document = preserveLocalActiveNavigation(own, joined);
  if (!isValidLiveDocument(document)) return null;

  const usedUp = pendingHistoryCommandIds(storage, code);
  // Applied to both sources below; filtering one alone would let the entry return from the other.
  const isLeft = ({ id }: AutoDeletedNote) => !usedUp.has(id);
  const archives = archiveHomelessNotes(readHistoryArchiveOutbox(storage, code).filter(isLeft), homeless);
  // The pending archives are picked from this merged, cut list: history a, b and archives b, c
  // give a, b, c if all fit, with b and c pending.
  const { entries } = mergeHistoryEntries(request.currentHistory.filter(isLeft), archives);
  return {
    document,
    deletedPinIds,
    history: entries,
    pendingHistoryArchives: entries.flatMap(({ id }) => archives.find((entry) => entry.id === id) ?? []),
    pendingHistoryCommandIds: [...usedUp],
    documentChanged: !deepEqual(document, currentDocument),
    tombstonesChanged: !deepEqual(deletedPinIds, currentDeletedPinIds),
  };
}
