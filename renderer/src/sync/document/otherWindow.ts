import {
  isValidLiveDocument,
  type LiveDocument,
  preserveLocalActiveNavigation,
  reconcileUnknownStaleDocument,
} from "@vantorel/protocol";
import type { DocumentJournal, PendingOutbox } from "../../storage/documentJournal.js";
import { unionTombstones } from "../../storage/tombstones.js";
import { adoptDocument, type DocumentState } from "./documentState.js";
import { joinDocuments } from "./joinDocuments.js";
import { keepUnchangedNotes } from "./keepUnchangedNotes.js";

/** The pin board's journal is answered within moments; after that time without a change, its window is gone. */
export const ABANDONED_BOARD_MS = 5000;

/** The pin board can't reach the relay: the main window is to send its changes, until it has them all. */
export const awaitPrimary = (state: DocumentState): DocumentState =>
  state.awaitsPrimary || state.role === "primary" ? state : { ...state, awaitsPrimary: true };

/**
 * The pin board reads the main window's journal. Without a connection of its own it shows that window's document, unless
 * it has a change under way that isn't in there yet.
 */
export function followPrimary(state: DocumentState, journal: DocumentJournal): DocumentState {
  const isAccepted = state.outbox !== null && journal.acceptedRevision === state.revision;
  const next = isAccepted ? { ...state, outbox: null, awaitsPrimary: !state.isReady } : state;
  if (next.outbox || next.isReady) return next;
  const document = readPrimaryDocument(journal, state.server);
  if (!document) return next;
  const deletedPinIds = unionTombstones(state.deletedPinIds, journal.deletedPinIds);
  return adoptDocument({ ...next, deletedPinIds }, document);
}

/**
 * The main window's document; null when it is older than what the relay has told the pin board. Its unsent changes
 * always count.
 */
function readPrimaryDocument(journal: DocumentJournal, server: LiveDocument | null): LiveDocument | null {
  if (journal.state === "pending") return rebasePendingDocument(server, journal.outbox);
  return server && server.version > journal.document.version ? null : journal.document;
}

/** A waiting document with what the relay has learned since the waiting one was begun. */
function rebasePendingDocument(
  server: LiveDocument | null,
  { baseDocument, document }: PendingOutbox,
): LiveDocument {
  if (!server || !baseDocument || baseDocument.version >= server.version) return document;
  return joinDocuments(baseDocument, server, document);
}

/**
 * The main window joins what waits in the pin board's journal into its own document, which it then sends. `isAbandoned`:
 * the journal has stood for `ABANDONED_BOARD_MS`.
 */
export function takeOverBoard(
  state: DocumentState,
  journal: DocumentJournal | null,
  isAbandoned: boolean,
): DocumentState {
  if (journal?.state !== "pending" || journal.acceptedByPrimary)
    return state.accepted?.document ? { ...state, accepted: { ...state.accepted, document: null } } : state;
  const { outbox, revision = 0, firstRevision = revision } = journal;
  if (revision === state.accepted?.revision || !(journal.awaitsPrimary || isAbandoned)) return state;

  // Of a change that goes on, the first part is here already.
  const taken = state.accepted && state.accepted.revision >= firstRevision ? state.accepted.document : null;
  const base = taken ?? outbox.baseDocument;
  const isBehind = base !== null && base.version > state.document.version;
  // What others wrote meanwhile would look as if this window had deleted it. The relay will bring it.
  if (isBehind && state.outbox) return state;
  const current = isBehind ? base : state.document;

  const deletedPinIds = unionTombstones(state.deletedPinIds, journal.deletedPinIds);
  const joined = base
    ? joinDocuments(base, current, outbox.document)
    : reconcileUnknownStaleDocument(current, outbox.document, new Set(deletedPinIds));
  const document = preserveLocalActiveNavigation(state.document, keepUnchangedNotes(state.document, joined));
  if (!isValidLiveDocument(document)) return state;
  return {
    ...state,
    document,
    outbox: state.outbox ? { ...state.outbox, document } : { baseDocument: current, document },
    deletedPinIds,
    accepted: { revision, document: outbox.document },
  };
}
