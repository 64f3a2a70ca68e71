import { isSixDigits, type NuvrelNote } from "@vantorel/protocol";
import { repeat } from "../../clock.js";
import { readImportedBoardJournal } from "../../relocation/sandboxImport.js";
import type { DocumentJournal, PendingJournal } from "../../storage/documentJournal.js";
import { readJournalAnnouncement } from "../../storage/journalAnnouncement.js";
import { parseDocumentJournal } from "../../storage/journalRecord.js";
import {
  historyArchiveOutboxKey,
  historyDeleteOutboxKey,
  PAIRING_CODE_KEY,
  relayHistoryKey,
  sandboxDocumentImportPendingKey,
} from "../../storage/storageKeys.js";
import { readStorageKey } from "../../storage/windowStorage.js";
import { followPrimary, takeOverBoard } from "../document/otherWindow.js";
import { readHistoryCommands, readRelayHistory } from "../history/historyCommands.js";
import {
  archiveHomeless,
  followOtherCommands,
  listArchives,
  receiveHistory,
} from "../history/historyState.js";
import { archive, changeDocuments, changeHistory, ownerOf } from "./changes.js";
import { finishForBoard } from "./closedBoard.js";
import { finishForMain } from "./closedMain.js";
import { type SessionContext, send, willReconnect } from "./context.js";
import { createHeir, type Heir } from "./heir.js";
import { announceJournal, otherJournalKey, ownJournalKey } from "./journal.js";

/** For news that got lost, and where pages can't talk to each other. */
const POLL_INTERVAL_MS = 200;
/** A board that is connected has its answer long before. */
const ANSWERED_WITHIN_MS = 5000;
/** A relay that is only starting again is back by then. */
const RELAY_RETURNS_WITHIN_MS = 60_000;

/** Follows what the other window of this desktop stores; returns what ends it. */
export function followOtherWindow(context: SessionContext): () => void {
  const { environment, window } = context;
  const { code, isBoard } = window;
  const key = otherJournalKey(context);
  const other = ownerOf(!isBoard);
  const heir = createHeir(context, other);
  const look = isBoard ? createPrimaryFollower(context, heir) : createBoardFollower(context, heir);
  const read = () => look(readStorageKey(environment.storage, key));
  // Before anything is written here: who speaks for a window that is gone may know an older text of it.
  const release = environment.speakAs(
    ownerOf(isBoard),
    "take",
    () => {},
    () => {
      context.isDisplaced = true;
    },
  );

  const queueKeys = [historyArchiveOutboxKey, historyDeleteOutboxKey].map((queueKey) =>
    queueKey(code, other),
  );
  const stopFollowing = environment.followStorage((changed) => {
    if (changed === null || changed === key) read();
    if (changed === null || queueKeys.includes(changed)) followHistory(context);
    if (isBoard && (changed === null || changed === relayHistoryKey(code))) followRelayHistory(context);
    if (isBoard && (changed === null || changed === PAIRING_CODE_KEY)) followRoomCode(context);
    // Ids have changed, those of the board's layout too. The page takes that over when it begins.
    if (isBoard && changed === sandboxDocumentImportPendingKey(code, "board")) environment.reopen();
  });
  const stopPolling = repeat(environment.clock, POLL_INTERVAL_MS, read);

  const primaryKey = isBoard ? key : ownJournalKey(context);
  context.channel = environment.joinChannel((message) => {
    const announcement = readJournalAnnouncement(message, primaryKey);
    if (announcement?.type === "request-primary-document-journal") announceJournal(context);
    // The text in the message may be older than what the board has read since; words would go and come back.
    if (isBoard && announcement?.type === "primary-document-journal") read();
    if (isBoard && announcement?.type === "primary-connected") context.connection?.resume();
  });
  if (isBoard) {
    context.channel?.post({ type: "request-primary-document-journal", key });
    followRoomCode(context);
  }
  // A board that was alone may have taken something back just now: the main window hears of that before it looks.
  if (isBoard) read();
  return () => {
    stopFollowing();
    stopPolling();
    heir.stop();
    release();
    context.channel?.close();
    context.channel = null;
  };
}

/** The pin board: gets the text of the main window's journal, again and again. */
function createPrimaryFollower(context: SessionContext, heir: Heir): (text: string | null) => void {
  let seen: string | null = null;
  return (text) => {
    // Without a relay, what is written here waits for the main window.
    const isLeft = context.documents.followsPrimary && willReconnect(context);
    heir.look(isLeft ? () => finishForMain(context) : null);
    const { documents, environment } = context;
    // Reading a whole document for nothing takes time.
    if (!documents.followsPrimary) seen = null;
    if (!documents.followsPrimary || text === seen) return;
    const journal = parseDocumentJournal(environment.storage, text);
    // A word of the other window may come before what it has stored.
    seen = journal ? text : null;
    const next = journal ? followPrimary(documents, journal) : documents;
    if (next === documents) return;
    changeDocuments(context, next);
    context.show({ primaryJournalArrivalRevision: context.view.primaryJournalArrivalRevision + 1 });
  };
}

/** The main window: gets the text of the pin board's journal, again and again. */
function createBoardFollower(context: SessionContext, heir: Heir): (text: string | null) => void {
  const { clock, storage } = context.environment;
  let seen: string | null = null;
  let seenAt = 0;
  let followedImport: object | undefined;
  let journal: DocumentJournal | null = null;
  return (text) => {
    const now = clock.now();
    const { sandboxDocumentImport } = context.documents;
    if (text !== seen || sandboxDocumentImport !== followedImport) {
      seen = text;
      seenAt = now;
      followedImport = sandboxDocumentImport;
      journal = readImportedBoardJournal(storage, context.window.code, parseDocumentJournal(storage, text));
    }
    if (text !== null && !journal) {
      // What it names may come a moment later. Until then it counts neither as new nor as gone.
      seen = null;
      heir.look(null);
      return;
    }
    const hasRelay =
      context.documents.isReady ||
      (context.options.enabled !== false && now - seenAt < RELAY_RETURNS_WITHIN_MS);
    // What can't be taken over now can be later.
    const homeless: NuvrelNote[] = [];
    const next = takeOverBoard(context.documents, journal, hasRelay, (note) => homeless.push(note));
    const isKept = () =>
      homeless.length === 0 || archive(context, archiveHomeless(context.history, homeless));
    if (next !== context.documents && isKept()) changeDocuments(context, next);
    const left = now - seenAt >= ANSWERED_WITHIN_MS && hasLeftSomething(context, journal) ? journal : null;
    heir.look(left && (() => finishForBoard(context, left)));
  };
}

/** Whether something waits there that the board had sent itself and nobody has taken over. */
const hasLeftSomething = (
  { documents }: SessionContext,
  journal: DocumentJournal | null,
): journal is PendingJournal =>
  journal?.state === "pending" &&
  !journal.awaitsPrimary &&
  journal.revision !== documents.accepted?.revision &&
  documents.isReady;

/** The other window has queued or settled commands. If it has no way to the relay, this window is it. */
function followHistory(context: SessionContext): void {
  const { environment, window, history } = context;
  const other = readHistoryCommands(environment.storage, window.code, ownerOf(!window.isBoard));
  changeHistory(context, followOtherCommands(history, other));
  if (context.documents.isReady) for (const message of listArchives(context.history)) send(context, message);
}

/**
 * What the main window has the relay archive for a pin board without a connection. A board that doesn't hear of it has it
 * archived once more as soon as it connects, and a group that has joined another one by then takes it for another entry.
 */
function followRelayHistory(context: SessionContext): void {
  const { environment, window, documents, history } = context;
  if (documents.isReady) return; // it hears of that from the relay
  const autoDeletedNotes = readRelayHistory(environment.storage, window.code);
  if (autoDeletedNotes.length > 0) changeHistory(context, receiveHistory(history, { autoDeletedNotes }));
}

/** The main window has moved to another room. */
function followRoomCode({ environment, window }: SessionContext): void {
  const code = readStorageKey(environment.storage, PAIRING_CODE_KEY);
  if (isSixDigits(code) && code !== window.code) environment.reopen();
}
