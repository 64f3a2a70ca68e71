import {
  applyPinTombstones,
  type DocumentUpdateMessage,
  fitsInMessage,
  getAutoClearSeconds,
  type LiveDocument,
  listWay,
  type NuvrelNote,
} from "@vantorel/protocol";
import type { PendingOutbox } from "../../storage/documentJournal.js";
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
 * piece: each has the whole document with it, and what comes faster than it can be read makes others see it ever later.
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
  };
  // The relay goes by what this connection has sent last, so a burst of letters needs no base of its own.
  if (!previous && !baseDocument) submission.unknownBase = true;
  // Else it goes by the version, as long as it has that.
  else if (!previous && !isKept(state, baseDocument!) && fitsInMessage(document, baseDocument!))
    submission.baseDocument = baseDocument!;
  const interval = getAutoClearSeconds(document) * 1000;
  const reference = previous?.document ?? baseDocument;
  if (document.autoClearDeadline !== null && reference?.autoClearDeadline !== document.autoClearDeadline)
    submission.autoClearIntervalMs = interval as DocumentSubmission["autoClearIntervalMs"];
  const way = previous
    ? []
    : baseDocument
      ? chooseWay(state, baseDocument)
      : recallLostBase(submission, outbox);
  // The relay goes on from what it was sent before.
  const { baseDocument: _, ...next } = submission;
  const submissions = [...way, document].map((step, index) => ({
    ...(index === 0 ? submission : next),
    document: step,
    ...(index < way.length && { transient: true as const }),
  }));
  const sent = [...way.map((earlier) => ({ ...outbox, document: earlier })), outbox];
  return { state: { ...state, inFlight: [...inFlight, ...sent], isSent: true }, submissions };
}

/**
 * What was written without a connection, as far as the relay has to see it step by step: others have changed the same notes.
 * All of it takes no more than one message may: the first one has the base with it.
 */
function chooseWay({ outbox, server, deletedPinIds }: DocumentState, base: LiveDocument): LiveDocument[] {
  const { document, waypoints = [] } = outbox!;
  // What was cleared or deleted meanwhile comes back as a whole or goes to the history: there is no text to join it with.
  const deleted = new Set(waypoints.length > 0 ? deletedPinIds : []);
  const joined = waypoints.filter(({ id }) => !deleted.has(id));
  let way = server ? listWay(joined, base, document, server) : [];
  while (way.length > 0 && !fitsInMessage(base, ...way)) way = way.filter((_, index) => index % 2 === 1);
  return way;
}

/**
 * Whether the relay surely has that document. Who turns the timer off sends it all the same: by that the relay sees whether
 * the note was cleared meanwhile.
 */
const isKept = ({ document, confirmed }: DocumentState, base: LiveDocument): boolean =>
  base === confirmed && base.autoClearSeconds === document.autoClearSeconds;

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

/**
 * The relay has lost what this window began with, and gets it first: so it can tell that from what was written here since, and
 * others may still have it.
 */
function recallLostBase(
  { document: { version }, deletedPinIds }: DocumentSubmission,
  { baseDocument }: PendingOutbox,
): LiveDocument[] {
  return baseDocument ? [{ ...applyPinTombstones(baseDocument, new Set(deletedPinIds)), version }] : [];
}

/** What the waiting document was made from; null where the relay has lost that, as after a power failure. */
function chooseUploadBaseDocument({ outbox, server }: DocumentState): LiveDocument | null {
  const base = outbox?.unknownBase ? null : (outbox?.baseDocument ?? null);
  return base && server && base.version > server.version ? null : base;
}
