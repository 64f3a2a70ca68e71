import {
  type ClientMessage,
  type RoomSnapshot,
  resetLiveNoteColor,
  type WithoutEnvelope,
} from "@vantorel/protocol";
import type { DocumentState } from "../document/documentState.js";
import { clearDueNote, editDocument } from "../document/editDocument.js";
import { receiveSnapshot } from "../document/receiveDocument.js";
import {
  archiveEntries,
  type HistoryState,
  listArchives,
  listDeletions,
  receiveHistory,
} from "../history/historyState.js";

export interface SnapshotPlan {
  documents: DocumentState;
  history: HistoryState;
  /** To be sent before the document. */
  messages: WithoutEnvelope<ClientMessage>[];
}

/**
 * What the first message on a connection makes of what the window knows. `beginsPlain`: the live note gets the plain
 * colour back.
 */
export function planSnapshot(
  before: { documents: DocumentState; history: HistoryState },
  snapshot: RoomSnapshot,
  { beginsPlain, now }: { beginsPlain: boolean; now: number },
): SnapshotPlan {
  let documents = receiveSnapshot(before.documents, snapshot, now);
  let history = receiveHistory(before.history, snapshot);
  const { autoClearDeadline: deadline } = documents.document;
  const isWaiting = documents.outbox !== null;
  // The note's time ran out while nobody but this window had its text.
  const cleared = isWaiting && deadline !== null && deadline <= now && clearDueNote(documents, deadline, now);
  if (cleared) {
    documents = cleared.state;
    if (cleared.entry) history = archiveEntries(history, [cleared.entry]);
  }
  if (beginsPlain)
    documents = editDocument(documents, resetLiveNoteColor(documents.document), now) ?? documents;

  // A full history takes no entry that is older than its own, until some of these are gone.
  const messages: SnapshotPlan["messages"] = [...listDeletions(history), ...listArchives(history)];
  // By the relay's clock, which alone counts for a note that it has.
  if (!isWaiting && deadline !== null && snapshot.autoClearRemainingMs === 0)
    messages.push({ type: "note:auto-delete", expectedDeadline: deadline });
  return { documents, history, messages };
}
