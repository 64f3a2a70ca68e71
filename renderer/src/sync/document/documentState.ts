import {
  type ClientRole,
  composeRenames,
  EMPTY_DOCUMENT,
  type KeptTexts,
  type LiveDocument,
  NO_RENAMES,
  type NoteRenames,
  normalizeTimerOff,
  preserveLocalActiveNavigation,
  renameNotes,
} from "@vantorel/protocol";
import type { GroupDocumentImportMapping } from "@vantorel/protocol/group";
import {
  type DocumentJournal,
  isAcceptedByPrimary,
  journalDocument,
  type PendingOutbox,
} from "../../storage/documentJournal.js";
import { keepUnchangedNotes } from "./keepUnchangedNotes.js";
import { findRenamedNotes } from "./renamedNotes.js";

/** A document that was sent on the present connection. */
export type InFlightUpdate = PendingOutbox;

export interface AcceptedRevision {
  readonly revision: number;
  /** The board's document of that moment, as long as the board works on with the same change. */
  readonly document: LiveDocument | null;
}

export const NO_KEPT_TEXTS: KeptTexts = new Map();

/** All that a window knows of the shared document. Never changed in place. */
export interface DocumentState {
  readonly role: ClientRole;
  /** What the user sees; every change starts from it. */
  readonly document: LiveDocument;
  /** What nobody has confirmed yet; null when there is nothing. */
  readonly outbox: PendingOutbox | null;
  /** What the relay hasn't answered yet, oldest first. */
  readonly inFlight: readonly InFlightUpdate[];
  /** What the relay has answered last of the change that still waits. It goes on from there; null before, and after. */
  readonly answered: InFlightUpdate | null;
  /** The relay's document as it came last, without its deleted pins. */
  readonly server: LiveDocument | null;
  /** What the document has of the texts that the window showed until others' came in, as far as the relay has told. */
  readonly keptTexts: KeptTexts;
  /** Known deletions, oldest first. */
  readonly deletedPinIds: readonly string[];
  /** The relay has sent its snapshot on the present connection. */
  readonly isReady: boolean;
  /** Grows with each change of this window. */
  readonly revision: number;
  /** That of the first change in the outbox. */
  readonly firstRevision: number;
  /** Some of what waits has been sent. Whether it arrived, only the relay can tell, and only to this window. */
  readonly isSent: boolean;
  /**
   * The pin board shows the main window's document, and what is changed in it goes by that window. It began without a way
   * to the relay, and ends when the relay has all that the main window shows.
   */
  readonly followsPrimary: boolean;
  /** The main window is to send what was written here, or has yet to hear that it arrived. */
  readonly awaitsPrimary: boolean;
  /** The main window: the pin board's revision that it took over last. */
  readonly accepted: AcceptedRevision | null;
  /** The groups that the room has belonged to, the present one last. */
  readonly groupIds: readonly string[];
  /** What has got new ids since the window opened. */
  readonly renamedNotes: NoteRenames;
  /** The user is in the middle of a sentence in the open note. */
  readonly isWriting: boolean;
  /** He has just pressed a key in it, and others see him write. */
  readonly isTyping: boolean;
  readonly sandboxDocumentImport?: GroupDocumentImportMapping;
}

/** What a window begins with. The pin board also gets the main window's journal. */
export interface StoredDocuments {
  role: ClientRole;
  journal: DocumentJournal | null;
  primaryJournal?: DocumentJournal | null;
  /** The group that the room belonged to last. */
  groupId?: string;
}

export function openDocument(
  { role, journal, primaryJournal = null, groupId }: StoredDocuments,
  now: number = Date.now(),
): DocumentState {
  const isWaiting = journal?.state === "pending" && !isAcceptedByPrimary(journal, primaryJournal);
  const outbox = isWaiting ? journal.outbox : null;
  const confirmed = journal?.state === "acknowledged" ? journal : primaryJournal;
  const document = outbox?.document ?? (confirmed && journalDocument(confirmed)) ?? EMPTY_DOCUMENT(now);
  const own = journal?.state === "pending" ? journal : null;
  const revision = Math.max(own?.revision ?? 0, primaryJournal?.acceptedRevision ?? 0);
  const state: DocumentState = {
    role,
    document: normalizeTimerOff(document),
    outbox,
    inFlight: [],
    answered: null,
    server: null,
    keptTexts: NO_KEPT_TEXTS,
    deletedPinIds: (journal ?? primaryJournal)?.deletedPinIds ?? [],
    isReady: false,
    revision,
    firstRevision: own?.firstRevision ?? revision,
    isSent: outbox !== null && !own?.awaitsPrimary,
    followsPrimary: role === "auxiliary" && (!outbox || own?.awaitsPrimary === true),
    awaitsPrimary: outbox !== null && own?.awaitsPrimary === true,
    accepted:
      journal?.acceptedRevision === undefined
        ? null
        : { revision: journal.acceptedRevision, document: journal.acceptedDocument ?? null },
    groupIds: groupId === undefined ? [] : [groupId],
    renamedNotes: NO_RENAMES,
    isWriting: false,
    isTyping: false,
  };
  const sandboxDocumentImport = (journal ?? primaryJournal)?.sandboxDocumentImport;
  return sandboxDocumentImport === undefined ? state : { ...state, sandboxDocumentImport };
}

/** What to store; null when the key is to be removed: the pin board keeps a journal only while something waits. */
export function createJournal(state: DocumentState): DocumentJournal | null {
  const { role, document, outbox, accepted, revision, firstRevision, sandboxDocumentImport } = state;
  const isBoard = role === "auxiliary";
  if (!outbox && isBoard) return null;
  return {
    schemaVersion: 1,
    ...(outbox ? { state: "pending", outbox } : { state: "acknowledged", document }),
    deletedPinIds: state.deletedPinIds,
    ...(isBoard && { revision, firstRevision }),
    ...(state.awaitsPrimary && { awaitsPrimary: true }),
    ...(accepted && { acceptedRevision: accepted.revision }),
    ...(accepted?.document && { acceptedDocument: accepted.document }),
    ...(sandboxDocumentImport !== undefined && { sandboxDocumentImport }),
  };
}

/** Shows a document in which nothing of this window is missing. The user's choice of note stays. */
export function adoptDocument(state: DocumentState, incoming: LiveDocument): DocumentState {
  const renamed = findRenamedNotes(state.document, incoming, state.groupIds);
  const shown = renameNotes(state.document, renamed);
  const kept = keepUnchangedNotes(shown, normalizeTimerOff(incoming));
  // Others may have put the live note on the board. Nobody is to end a word in the new one.
  const isMoved = state.isWriting && kept.pins.some(({ id }) => id === shown.live.id);
  const document = preserveLocalActiveNavigation(isMoved ? { ...shown, live: kept.live } : shown, kept);
  return {
    ...state,
    outbox: null,
    answered: null,
    keptTexts: NO_KEPT_TEXTS,
    isSent: false,
    awaitsPrimary: false,
    document,
    renamedNotes: composeRenames(state.renamedNotes, renamed),
  };
}
