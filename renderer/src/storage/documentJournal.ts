import { applyPinTombstones, type LiveDocument, type Waypoints } from "@vantorel/protocol";
import type { GroupDocumentImportMapping } from "@vantorel/protocol/group";

/** What a window has changed and no answer has confirmed yet. */
export interface PendingOutbox {
  /** What `document` was made from; null when that is not known. */
  baseDocument: LiveDocument | null;
  document: LiveDocument;
  /** How `document` came about, where the two alone don't tell. */
  waypoints?: Waypoints;
  /** The relay is to merge the document without a base. Always set where there is none. */
  unknownBase?: true;
  /** The live note of `baseDocument` was saved as a pin, and the pin deleted. */
  hasDeletedLive?: true;
}

interface JournalFields {
  schemaVersion: 1;
  /** Pins that this window knows to be deleted, oldest first; the newest 2000. */
  deletedPinIds: readonly string[];
  /** How the ids of this room's local data were changed when it came from another group. */
  sandboxDocumentImport?: GroupDocumentImportMapping;
  /** In the main window's journal: the pin board's revision up to which its changes are in this document. */
  acceptedRevision?: number;
  /** The board's document of that revision, as long as the board works on with the same change. */
  acceptedDocument?: LiveDocument;
}

/** Nothing of this window is under way. */
export interface AcknowledgedJournal extends JournalFields {
  state: "acknowledged";
  document: LiveDocument;
}

export interface PendingJournal extends JournalFields {
  state: "pending";
  outbox: PendingOutbox;
  /** In the pin board's journal: grows with every change, so that the main window can say which of them it has. */
  revision?: number;
  /** The revision of the first change in the outbox. */
  firstRevision?: number;
  /**
   * In the pin board's journal: it has no connection of its own, and the main window is to send this change. Without
   * it, the board does so itself, and the main window steps in only when the board is gone.
   */
  awaitsPrimary?: true;
  /** Earlier versions let the main window write this into the pin board's journal: it has the change. */
  acceptedByPrimary?: true;
}

/** What survives a window: its document, and whatever it couldn't tell the relay yet. */
export type DocumentJournal = AcknowledgedJournal | PendingJournal;

/** The newest document in a journal, sent or not, without the pins that others have deleted. */
export function journalDocument(
  journal: DocumentJournal,
  deletedPinIds: readonly string[] = [],
): LiveDocument {
  const document = journal.state === "pending" ? journal.outbox.document : journal.document;
  return applyPinTombstones(document, new Set(deletedPinIds));
}

/** Whether the main window has all that waits in the pin board's journal. */
export const isAcceptedByPrimary = (
  journal: DocumentJournal,
  primaryJournal: DocumentJournal | null,
): boolean =>
  journal.state === "pending" &&
  (journal.acceptedByPrimary === true ||
    (journal.revision !== undefined && journal.revision === primaryJournal?.acceptedRevision));
