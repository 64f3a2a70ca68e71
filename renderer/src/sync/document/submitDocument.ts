import {
  type DocumentUpdateMessage,
  findDifference,
  fitsSurely,
  getAutoClearSeconds,
  type LiveDocument,
  listWay,
  MAX_SYNC_DOCUMENT_BYTES,
  type NuvrelNote,
} from "@vantorel/protocol";
import { findDeletedPinIds } from "./deletedPins.js";
import type { DocumentState } from "./documentState.js";
import { listNotes } from "./listNotes.js";

/** `document:update` without the fields that every message has. */
export type DocumentSubmission = Omit<DocumentUpdateMessage, "type" | "code" | "clientId">;

interface Submitted {
  state: DocumentState;
  /** To be sent in this order: the newest document is the last, behind those by way of which it came about. */
  submissions: DocumentSubmission[];
}

/**
 * What the relay hasn't been sent yet, and the state after sending it; null when there is nothing or no connection, or
 * when only a stroke has grown since the last one, which the relay hasn't answered. The answer is the time for the next
 * piece: phones get the whole document with each, and what comes faster than they read makes them see it ever later.
 */
export function submitDocument(state: DocumentState): Submitted | null {
  const { outbox, inFlight, answered, isReady, awaitsPrimary } = state;
  const waiting = inFlight.at(-1);
  const previous = waiting ?? answered;
  if (!isReady || awaitsPrimary || !outbox || previous?.document === outbox.document) return null;
  if (waiting && isOnlyDrawn(waiting.document, outbox.document)) return null;
  const { document } = outbox;
  const baseDocument = chooseUploadBaseDocument(state);
  const submission: DocumentSubmission = {
    document,
    deletedPinIds: baseDocument ? findDeletedPinIds(outbox, baseDocument) : [...state.deletedPinIds],
    // With each one: the relay may refuse the first letter after a reconnect, and take the second.
    ...(baseDocument && fitsWithBase(state, document, baseDocument)
      ? { baseDocument }
      : { unknownBase: true }),
  };
  const interval = getAutoClearSeconds(document) * 1000;
  const reference = previous?.document ?? baseDocument;
  if (document.autoClearDeadline !== null && reference?.autoClearDeadline !== document.autoClearDeadline)
    submission.autoClearIntervalMs = interval as DocumentSubmission["autoClearIntervalMs"];
  const way = previous || !baseDocument ? [] : chooseWay(state, baseDocument);
  const submissions = [
    ...way.map((step) => ({ ...submission, document: step, transient: true as const })),
    submission,
  ];
  const sent = [...way.map((step) => ({ ...outbox, document: step })), outbox];
  return { state: { ...state, inFlight: [...inFlight, ...sent], isSent: true }, submissions };
}

/**
 * What was written without a connection, as far as the relay has to see it step by step: others have changed the same notes.
 */
function chooseWay(state: DocumentState, base: LiveDocument): LiveDocument[] {
  const { outbox, server, deletedPinIds } = state;
  const { document, waypoints = [] } = outbox!;
  // What was cleared or deleted meanwhile comes back as a whole or goes to the history: there is no text to join it with.
  const deleted = new Set(waypoints.length > 0 ? deletedPinIds : []);
  const joined = waypoints.filter(({ id }) => !deleted.has(id));
  const way = server ? listWay(joined, base, document, server) : [];
  return way.filter((step) => fitsWithBase(state, step, base));
}

/** Of both, the relay is told only what it lacks (`SharedDocuments`). */
function fitsWithBase({ server }: DocumentState, document: LiveDocument, base: LiveDocument): boolean {
  if (fitsSurely(document, base)) return true;
  const told = JSON.stringify([findDifference(server, document), findDifference(document, base)]);
  return new TextEncoder().encode(told).length <= MAX_SYNC_DOCUMENT_BYTES;
}

/** Whether somebody has drawn and nobody has written. */
function isOnlyDrawn(before: LiveDocument, document: LiveDocument): boolean {
  const notes = listNotes(document);
  const known = listNotes(before);
  return (
    notes.length === known.length &&
    notes.some((note, index) => note.drawings !== known[index]!.drawings) &&
    notes.every((note, index) => note === known[index] || hasSameWords(note, known[index]!))
  );
}

const hasSameWords = (left: NuvrelNote, right: NuvrelNote): boolean =>
  left.id === right.id &&
  left.text === right.text &&
  left.richText === right.richText &&
  left.attachments === right.attachments;

/** What the waiting document was made from; null where the relay has lost that. */
function chooseUploadBaseDocument({ outbox, server }: DocumentState): LiveDocument | null {
  const base = outbox?.unknownBase ? null : (outbox?.baseDocument ?? null);
  return base && server && base.version > server.version ? null : base;
}
