import type { JournalAnnouncement } from "../../storage/journalAnnouncement.js";
import { removeDocumentJournal, writeDocumentJournal } from "../../storage/journalRecord.js";
import { documentJournalKey, relayHistoryKey } from "../../storage/storageKeys.js";
import { readStorageKey, removeStorageKey } from "../../storage/windowStorage.js";
import { createJournal, type DocumentState } from "../document/documentState.js";
import type { SessionContext } from "./context.js";
import { showTrouble } from "./troubles.js";

const NOT_STORED =
  "Storage is full. Keep Vantorel open until it’s connected, or your latest changes will be lost.";

const DISK_FULL =
  "Storage is full. Free some space and keep Vantorel open, or your latest changes will be lost.";

/** Tells the user of a full disk for as long as it is; returns what ends it. */
export const watchDisk = (context: SessionContext): (() => void) =>
  context.environment.followDisk((isFull) => showTrouble(context, "disk", isFull ? DISK_FULL : null));

/** The answer to a letter comes within that, and the other window hears of the storage itself. */
const ANNOUNCE_WITHIN_MS = 50;

export const ownJournalKey = ({ window }: SessionContext): string =>
  documentJournalKey(window.code, window.clientId);

export const otherJournalKey = ({ window: { code, deviceId, boardId, isBoard } }: SessionContext): string =>
  documentJournalKey(code, isBoard ? deviceId : boardId);

/** Stores the window's documents where they differ from what was stored before, and tells the other window. */
export function recordDocuments(context: SessionContext, previous: DocumentState): void {
  const { documents, environment } = context;
  const [before, now] = [createJournal(previous), createJournal(documents)];
  if (hasSameMembers(before, now)) return;
  const key = ownJournalKey(context);
  const isStored =
    !now ||
    writeDocumentJournal(environment.storage, key, now) ||
    (makeRoom(context) && writeDocumentJournal(environment.storage, key, now));
  if (!now) removeDocumentJournal(environment.storage, key);
  // While the relay has it, or will have it in a moment, it is safe without.
  const isAtRisk = !isStored && documents.outbox !== null && !documents.isReady;
  showTrouble(context, "storage", isAtRisk ? NOT_STORED : null);
  if (isStored) announceSoon(context);
}

/** What is typed comes before the copy of the relay's history. False when there was none. */
function makeRoom({ environment, window }: SessionContext): boolean {
  const key = relayHistoryKey(window.code);
  if (readStorageKey(environment.storage, key) === null) return false;
  removeStorageKey(environment.storage, key);
  return true;
}

/**
 * A long text takes milliseconds to hand over. So that doesn't hold up the letter, and several are announced at once. A
 * board that is connected hears of everything from the relay.
 */
function announceSoon(context: SessionContext): void {
  const { window, environment, view } = context;
  const isBoardConnected = view.peers.some(({ clientId }) => clientId === window.boardId);
  if (window.isBoard || isBoardConnected || context.isAnnouncing) return;
  context.isAnnouncing = true;
  environment.clock.after(ANNOUNCE_WITHIN_MS, () => {
    context.isAnnouncing = false;
    announceJournal(context);
  });
}

/** Records are made of the state's own values, so nobody has to look into these. */
function hasSameMembers(before: object | null, now: object | null): boolean {
  if (!before || !now) return before === now;
  const [known, next] = [Object.entries(before), now as Record<string, unknown>];
  return known.length === Object.keys(now).length && known.every(([name, value]) => next[name] === value);
}

/** The pin board follows the main window; nobody follows the pin board this way. */
export function announceJournal(context: SessionContext): void {
  if (context.window.isBoard) return;
  const key = ownJournalKey(context);
  const serializedJournal = readStorageKey(context.environment.storage, key);
  const announcement: JournalAnnouncement = { type: "primary-document-journal", key, serializedJournal };
  context.channel?.post(announcement);
}

/** The relay admits the pin board only beside the main window, so the board waits for this word. */
export function announceConnection(context: SessionContext): void {
  if (context.window.isBoard || !context.documents.isReady) return;
  const announcement: JournalAnnouncement = { type: "primary-connected", key: ownJournalKey(context) };
  context.channel?.post(announcement);
}
