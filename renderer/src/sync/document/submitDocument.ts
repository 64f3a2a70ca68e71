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
    ...tellBase(state, baseDocument),
  };
  const interval = getAutoClearSeconds(document) * 1000;
  const reference = previous?.document ?? baseDocument;
  if (document.autoClearDeadline !== null && reference?.autoClearDeadline !== document.autoClearDeadline)
    submission.autoClearIntervalMs = interval as DocumentSubmission["autoClearIntervalMs"];
  const way = previous
    ? []
    : submission.unknownBase
      ? recallBase(submission, outbox)
      : chooseWay(state, baseDocument!).map((step) => ({ document: step }));
  const submissions = [
    ...way.map((step) => ({ ...submission, ...step, transient: true as const })),
    submission,
  ];
  const sent = [...way.map((step) => ({ ...outbox, document: step.document })), outbox];
  return { state: { ...state, inFlight: [...inFlight, ...sent], isSent: true }, submissions };
}

/**
 * What was written without a connection, as far as the relay has to see it step by step: others have changed the same notes.
 * All of it takes no more than one message may, beside the base that goes with each.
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
 * How the relay learns what the document was made from. It goes on from what it has answered. Until then it may have refused
 * all that went before, and would take the newest document for the base: what others did meanwhile would look deleted.
 */
function tellBase(
  state: DocumentState,
  base: LiveDocument | null,
): Pick<DocumentSubmission, "baseDocument" | "unknownBase"> {
  if (state.answered || (base && isKept(state, base))) return {};
  return base && fitsInMessage(state.outbox!.document, base) ? { baseDocument: base } : { unknownBase: true };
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
 * What this window began with goes ahead where it is too long to go with the document, or the relay has lost it. So the relay
 * can tell it from what was written here since, and others may still have it.
 */
function recallBase(
  { document: { version }, deletedPinIds }: DocumentSubmission,
  { baseDocument, unknownBase }: PendingOutbox,
): Pick<DocumentSubmission, "document" | "deletedPinIds" | "baseVersion">[] {
  if (!baseDocument) return [];
  const base = { ...baseDocument, version };
  return unknownBase
    ? [{ document: applyPinTombstones(base, new Set(deletedPinIds)) }]
    : [{ document: base, deletedPinIds: [], baseVersion: baseDocument.version }];
}

/** What the waiting document was made from; null where the relay has lost that, as after a power failure. */
function chooseUploadBaseDocument({ outbox, server }: DocumentState): LiveDocument | null {
  const base = outbox?.unknownBase ? null : (outbox?.baseDocument ?? null);
  return base && server && base.version > server.version ? null : base;
}
