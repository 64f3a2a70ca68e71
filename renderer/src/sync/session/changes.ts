import { getAutoClearSeconds, hasSameItems, type LiveDocument } from "@vantorel/protocol";
import { renameInBoardLayout } from "../../relocation/importedRoomView.js";
import { AUTO_CLEAR_SECONDS_KEY, type StorageOwner } from "../../storage/storageKeys.js";
import { writeStorageKey } from "../../storage/windowStorage.js";
import type { DocumentState } from "../document/documentState.js";
import { submitDocument } from "../document/submitDocument.js";
import { writeHistoryCommands } from "../history/historyCommands.js";
import { type HistoryState, listDeletions, listHistory } from "../history/historyState.js";
import { type SessionContext, send } from "./context.js";
import { followDelivery } from "./delivery.js";
import { prepareInvitation } from "./invitation.js";
import { recordDocuments } from "./journal.js";
import { playDocument, stopPlayback } from "./playback.js";
import { resolveAutoClearPresentation } from "./presentation.js";

/**
 * Takes the next state of the documents: stored first, then sent, so that whatever happens between the two, the text
 * is somewhere. `remainingMs`: what the relay says of the live note's time.
 */
export function changeDocuments(
  context: SessionContext,
  next: DocumentState,
  remainingMs?: number | null,
): void {
  const previous = context.documents;
  context.documents = next;
  recordDocuments(context, previous);
  const { environment, window } = context;
  const { renamedNotes } = next;
  // An open board sees to that itself.
  if (renamedNotes !== previous.renamedNotes && !window.isBoard)
    renameInBoardLayout(environment.storage, window.code, { noteId: (id) => renamedNotes.get(id) ?? id });
  showDocument(context, next.document, remainingMs);
  submitDocuments(context);
  followDelivery(context);
  prepareInvitation(context);
}

/** Takes a document in which another device is still drawing. It is neither stored nor shown as a whole. */
export function followStroke(context: SessionContext, next: DocumentState, remainingMs: number | null): void {
  context.documents = next;
  showDeadline(context, next.document, remainingMs);
  playDocument(context, next.document);
}

function showDeadline(context: SessionContext, document: LiveDocument, remainingMs?: number | null): void {
  const { environment, presentation } = context;
  const now = environment.clock.now();
  const { autoClearDeadline } = document;
  context.presentation = resolveAutoClearPresentation(presentation, autoClearDeadline, remainingMs, now);
  context.show({ autoClearPresentationDeadline: context.presentation.localDeadline });
}

function showDocument(context: SessionContext, document: LiveDocument, remainingMs?: number | null): void {
  const { environment, view } = context;
  stopPlayback(context);
  const seconds = getAutoClearSeconds(document);
  if (seconds !== getAutoClearSeconds(view.document))
    writeStorageKey(environment.storage, AUTO_CLEAR_SECONDS_KEY, String(seconds));
  showDeadline(context, document, remainingMs);
  const { renamedNotes, keptTexts } = context.documents;
  context.show({ document, renamedNotes, keptTexts });
}

/** Sends what the relay hasn't been sent yet, if there is anything and a way. */
export function submitDocuments(context: SessionContext): void {
  const next = submitDocument(context.documents);
  if (!next) return;
  const isSent = next.submissions.every((submission) =>
    send(context, { type: "document:update", ...submission }),
  );
  if (isSent) context.documents = next.state;
}

export const ownerOf = (isBoard: boolean): StorageOwner => (isBoard ? "board" : "main");

/**
 * Takes the next state of the history, and tells the relay what is new in it. What the storage doesn't take stays in memory: it may
 * be nowhere else.
 */
export function changeHistory(context: SessionContext, next: HistoryState): void {
  storeHistory(context, next);
  takeHistory(context, next);
}

/** The same for notes that leave the document only when they are kept. False: they could not be stored, and nothing has changed. */
export function archive(context: SessionContext, next: HistoryState): boolean {
  const isStored = storeHistory(context, next);
  if (isStored) takeHistory(context, next);
  return isStored;
}

const storeHistory = ({ environment, history, window }: SessionContext, { own }: HistoryState): boolean =>
  writeHistoryCommands(environment.storage, window.code, ownerOf(window.isBoard), own, history.own);

function takeHistory(context: SessionContext, next: HistoryState): void {
  const { documents, history } = context;
  context.history = next;
  if (documents.isReady) {
    const deleted = new Set(listDeletions(history).map(({ historyId }) => historyId));
    for (const message of listDeletions(next)) if (!deleted.has(message.historyId)) send(context, message);
    const archived = new Set(history.own.archives);
    for (const entry of next.own.archives)
      if (!archived.has(entry)) send(context, { type: "history:archive", entry });
  }
  showHistory(context);
  prepareInvitation(context);
}

function showHistory(context: SessionContext): void {
  const entries = listHistory(context.history);
  const shown = context.view.autoDeletedNotes;
  if (!hasSameItems(entries, shown)) context.show({ autoDeletedNotes: entries });
}
