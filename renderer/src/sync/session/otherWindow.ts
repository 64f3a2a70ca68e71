import { isSixDigits } from "@vantorel/protocol";
import { readJournalAnnouncement } from "../../storage/journalAnnouncement.js";
import { parseDocumentJournal } from "../../storage/journalRecord.js";
import {
  documentJournalKey,
  historyArchiveOutboxKey,
  historyDeleteOutboxKey,
  historyRestoreOutboxKey,
  PAIRING_CODE_KEY,
} from "../../storage/storageKeys.js";
import { readStorageKey } from "../../storage/windowStorage.js";
import { repeat } from "../connection/clock.js";
import { ABANDONED_BOARD_MS, followPrimary, takeOverBoard } from "../document/otherWindow.js";
import { readHistoryCommands } from "../history/historyCommands.js";
import { followOtherCommands, listHistoryMessages } from "../history/historyState.js";
import { changeDocuments, changeHistory, ownerOf } from "./changes.js";
import { type SessionContext, send } from "./context.js";
import { announceJournal, ownJournalKey } from "./journal.js";

/** For news that got lost, and where pages can't talk to each other. */
const POLL_INTERVAL_MS = 200;

/** Follows what the other window of this desktop stores; returns what ends it. */
export function followOtherWindow(context: SessionContext): () => void {
  const { environment, window } = context;
  const { code, deviceId, boardId, isBoard } = window;
  const key = documentJournalKey(code, isBoard ? deviceId : boardId);
  const look = isBoard ? createPrimaryFollower(context) : createBoardFollower(context);
  const read = () => look(readStorageKey(environment.storage, key));

  const owner = ownerOf(!isBoard);
  const queueKeys = [historyArchiveOutboxKey, historyRestoreOutboxKey, historyDeleteOutboxKey].map(
    (queueKey) => queueKey(code, owner),
  );
  const stopFollowing = environment.followStorage((changed) => {
    if (changed === null || changed === key) read();
    if (changed === null || queueKeys.includes(changed)) followHistory(context);
    if (isBoard && (changed === null || changed === PAIRING_CODE_KEY)) followRoomCode(context);
  });
  const stopPolling = repeat(environment.clock, POLL_INTERVAL_MS, read);

  const primaryKey = isBoard ? key : ownJournalKey(context);
  context.channel = environment.joinChannel((message) => {
    const announcement = readJournalAnnouncement(message, primaryKey);
    if (announcement?.type === "request-primary-document-journal") announceJournal(context);
    if (isBoard && announcement?.type === "primary-document-journal") look(announcement.serializedJournal);
    if (isBoard && announcement?.type === "primary-connected") context.connection?.resume();
  });
  if (isBoard) context.channel?.post({ type: "request-primary-document-journal", key });
  read();
  return () => {
    stopFollowing();
    stopPolling();
    context.channel?.close();
    context.channel = null;
  };
}

/** The pin board: gets each text of the main window's journal. */
function createPrimaryFollower(context: SessionContext): (text: string | null) => void {
  let seen: string | null = null;
  let wasReady = false;
  return (text) => {
    const { isReady, outbox } = context.documents;
    if (text === seen && wasReady === isReady) return;
    // What the relay tells is newer, and reading a whole document takes time.
    if (isReady && !outbox) return;
    seen = text;
    wasReady = isReady;
    const journal = parseDocumentJournal(text);
    const next = journal ? followPrimary(context.documents, journal) : context.documents;
    if (next === context.documents) return;
    changeDocuments(context, next);
    context.show({ primaryJournalArrivalRevision: context.view.primaryJournalArrivalRevision + 1 });
  };
}

/** The main window: gets each text of the pin board's journal, and the same one again as long as it stands. */
function createBoardFollower(context: SessionContext): (text: string | null) => void {
  const { clock } = context.environment;
  let seen: string | null = null;
  let seenAt = clock.now();
  let isTaken = true;
  return (text) => {
    const isNew = text !== seen;
    const isAbandoned =
      !isNew && !isTaken && clock.now() - seenAt >= ABANDONED_BOARD_MS && !isBoardConnected();
    if (!isNew && !isAbandoned) return;
    seen = text;
    if (isNew) seenAt = clock.now();
    const journal = parseDocumentJournal(text);
    const next = journal ? takeOverBoard(context.documents, journal, isAbandoned) : context.documents;
    isTaken = !journal || next !== context.documents;
    if (next !== context.documents) changeDocuments(context, next);
  };

  function isBoardConnected(): boolean {
    return context.view.peers.some(({ clientId }) => clientId === context.window.boardId);
  }
}

/** The other window has queued or settled commands. If it has no way to the relay, this window is it. */
function followHistory(context: SessionContext): void {
  const { environment, window, history } = context;
  const other = readHistoryCommands(environment.storage, window.code, ownerOf(!window.isBoard));
  changeHistory(context, followOtherCommands(history, other));
  if (context.documents.isReady)
    for (const message of listHistoryMessages(context.history)) send(context, message);
}

/** The main window has moved to another room. */
function followRoomCode({ environment, window }: SessionContext): void {
  const code = readStorageKey(environment.storage, PAIRING_CODE_KEY);
  if (isSixDigits(code) && code !== window.code) environment.reopen();
}
