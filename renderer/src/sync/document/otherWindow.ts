import {
  findNote,
  isValidLiveDocument,
  type LiveDocument,
  type NuvrelNote,
  preserveLocalActiveNavigation,
  reconcileUnknownStaleDocument,
  renameNotes,
  replaceNote,
} from "@vantorel/protocol";
import type { DocumentJournal, PendingOutbox } from "../../storage/documentJournal.js";
import { unionTombstones } from "../../storage/tombstones.js";
import { continueOutbox } from "./continueOutbox.js";
import { findDeletedPinIds, findRemovedPinIds, noteDeletedLive } from "./deletedPins.js";
import { adoptDocument, type DocumentState } from "./documentState.js";
import { joinDocuments, type KeepElsewhere } from "./joinDocuments.js";
import { keepUnchangedNotes } from "./keepUnchangedNotes.js";
import { listNotes } from "./listNotes.js";
import { findRenamedNotes, renameInOutbox } from "./renamedNotes.js";

/**
 * The relay doesn't let the pin board in: until it does, the main window sends the board's changes. What the board has
 * sent itself it must send again itself, or the relay might get it twice.
 */
export function awaitPrimary(state: DocumentState): DocumentState {
  if (state.role === "primary" || state.followsPrimary) return state;
  return { ...state, followsPrimary: true, awaitsPrimary: state.outbox !== null && !state.isSent };
}

/**
 * The pin board reads the main window's journal. Where that names the board's newest change, the change is the main
 * window's from now on.
 */
export function followPrimary(state: DocumentState, journal: DocumentJournal): DocumentState {
  if (!state.followsPrimary) return state;
  const { server, isReady } = state;
  const isAccepted = state.outbox !== null && journal.acceptedRevision === state.revision;
  if (state.outbox && !isAccepted) return state;
  const next = { ...state, deletedPinIds: unionTombstones(state.deletedPinIds, journal.deletedPinIds) };
  if (journal.state === "pending") {
    const { document, baseDocument } = journal.outbox;
    // So that the main window sees that nothing newer went into what is made from this.
    const adopted = adoptDocument(next, { ...document, version: baseDocument?.version ?? document.version });
    // A relay that lets the board in before it has heard of the change would take the user's last letters off the screen.
    return { ...adopted, awaitsPrimary: isAccepted || state.awaitsPrimary };
  }
  const isServerNewer = server !== null && server.version >= journal.document.version;
  return adoptDocument({ ...next, followsPrimary: !isReady }, isServerNewer ? server : journal.document);
}

/**
 * The main window is gone, and the relay has all that it had taken over. What it hadn't is the board's own again: of a
 * change that went on, only the rest.
 */
export function leavePrimary(state: DocumentState, journal: DocumentJournal | null): DocumentState {
  const { outbox, awaitsPrimary, firstRevision } = state;
  const next = { ...state, followsPrimary: false, awaitsPrimary: false };
  const { acceptedRevision = 0, acceptedDocument } = journal ?? {};
  if (!outbox || !awaitsPrimary || !acceptedDocument || acceptedRevision < firstRevision) return next;
  const deleted = outbox.baseDocument ? findDeletedPinIds(outbox, outbox.baseDocument) : [];
  const rest = { baseDocument: acceptedDocument, document: outbox.document };
  return { ...next, outbox: noteDeletedLive(rest, deleted) };
}

/**
 * The main window joins what waits in the pin board's journal into its own document, which it then sends. `hasRelay`: the
 * main window is connected or will be soon.
 */
export function takeOverBoard(
  state: DocumentState,
  journal: DocumentJournal | null,
  hasRelay: boolean,
  keepElsewhere: KeepElsewhere,
): DocumentState {
  if (journal?.state !== "pending" || journal.acceptedByPrimary)
    return state.accepted?.document ? { ...state, accepted: { ...state.accepted, document: null } } : state;
  const { revision = 0, firstRevision = revision } = journal;
  if (revision === state.accepted?.revision || !journal.awaitsPrimary) return state;
  const { baseDocument, document: written } = journal.outbox;
  const renamed = findRenamedNotes(baseDocument ?? written, state.document, state.groupIds);
  const outbox = renameInOutbox(journal.outbox, renamed);

  // Of a change that goes on, the first part is here already.
  const taken = state.accepted && state.accepted.revision >= firstRevision ? state.accepted.document : null;
  const change = taken ? { ...outbox, baseDocument: renameNotes(taken, renamed) } : outbox;
  // The board knows what others wrote meanwhile, and the relay will bring it here as well. Without the relay, nobody can
  // tell which of this window's words are among it, once some were sent.
  if (isAhead(change, state) && state.outbox && (hasRelay || state.isSent)) return state;
  const deletedPinIds = unionTombstones(state.deletedPinIds, journal.deletedPinIds);
  const { ancestor, current, joined } = joinBoardChange(state, change, deletedPinIds, keepElsewhere);
  // By its version the relay knows what has been sent of a document that goes on.
  const versioned = { ...joined, version: current.version };
  const document = preserveLocalActiveNavigation(
    state.document,
    keepUnchangedNotes(state.document, versioned),
  );
  if (!isValidLiveDocument(document)) return state;
  const waiting = state.outbox ? continueOutbox(state, document) : { baseDocument: current, document };
  // An older document has been with the relay. What this window has made of the present one, it may still have to send.
  const isTold = ancestor && (state.isSent || ancestor.version < (waiting.baseDocument?.version ?? 0));
  const begun = isTold ? beginWithResumed(waiting, ancestor, current) : waiting;
  const deletedOnBoard = outbox.baseDocument ? findDeletedPinIds(outbox, outbox.baseDocument) : [];
  return {
    ...state,
    document,
    outbox: noteDeletedLive(begun, deletedOnBoard),
    deletedPinIds,
    // With this window's own pins: the journal has them already.
    accepted: { revision, document: keepUnchangedNotes(document, outbox.document) },
  };
}

/** Whether the board made its change from a newer document of the relay than the main window has. */
function isAhead({ baseDocument }: PendingOutbox, { document, outbox }: MainDocument): boolean {
  // A document that waits has the version of its last connection, whatever it was made from.
  const known = outbox ? outbox.baseDocument : document;
  return baseDocument !== null && (!known || baseDocument.version > known.version);
}

type MainDocument = Pick<DocumentState, "document" | "outbox">;

/** The main window's document with the board's change in it, and what it was before, as far as the relay knows that. */
function joinBoardChange(
  main: MainDocument,
  change: PendingOutbox,
  deletedPinIds: readonly string[],
  keepElsewhere: KeepElsewhere,
): { ancestor: LiveDocument | null; current: LiveDocument; joined: LiveDocument } {
  const { document, outbox } = main;
  const isBehind = isAhead(change, main);
  const current = isBehind && !outbox ? change.baseDocument! : document;
  // Against the newer of two bases, what the other window never had would look deleted.
  const ancestor = isBehind && outbox ? outbox.baseDocument : change.baseDocument;
  const joined = ancestor
    ? joinDocuments(ancestor, current, change.document, keepElsewhere)
    : reconcileUnknownStaleDocument(current, change.document, new Set(deletedPinIds));
  return { ancestor, current, joined };
}

/**
 * The waiting change, begun with the pins that this window had deleted while somebody wrote in them on the board, as they were before
 * that: else the relay would take all of their text for new, or for what this window had there.
 */
function beginWithResumed(outbox: PendingOutbox, known: LiveDocument, current: LiveDocument): PendingOutbox {
  const { baseDocument, document } = outbox;
  const resumed = new Set(findRemovedPinIds(document, current));
  if (!baseDocument || resumed.size === 0) return outbox;
  const begin = (base: LiveDocument, note: NuvrelNote) =>
    findNote(base, note.id) ? replaceNote(base, note) : { ...base, pins: [...base.pins, note] };
  const notes = listNotes(known).filter(({ id }) => resumed.has(id));
  return { ...outbox, baseDocument: notes.reduce(begin, baseDocument) };
}
