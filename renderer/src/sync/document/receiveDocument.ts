import {
  type AutoDeletedNote,
  addsContent,
  applyPinTombstones,
  composeRenames,
  createId,
  createManualDeleteHistoryEntry,
  deepEqualSameKeys,
  findNote,
  hasNuvrelNoteContent,
  hasSameItems,
  type LiveDocument,
  type NuvrelNote,
  normalizeTimerOff,
  type RelayMessage,
  rememberEach,
  renameNotes,
  startJoinedTimer,
  type TextRun,
} from "@vantorel/protocol";
import type { PendingOutbox } from "../../storage/documentJournal.js";
import { unionTombstones } from "../../storage/tombstones.js";
import { findRestoredId } from "./deletedPins.js";
import { adoptDocument, type DocumentState, type InFlightUpdate } from "./documentState.js";
import { editDocument } from "./editDocument.js";
import { isKnownInRoom, keepApart } from "./keepApart.js";
import { listNotes } from "./listNotes.js";

/** A document of the relay, and the deletions of its room. */
export interface RoomDocument {
  document: LiveDocument;
  /** Absent where the message doesn't tell. */
  deletedPinIds?: readonly string[];
  /** What its texts have of those that this window shows, unless that has written since. */
  keptTexts?: Iterable<readonly [noteId: string, runs: readonly TextRun[]]>;
}

const isPending = ({ outbox, inFlight }: DocumentState): boolean => outbox !== null || inFlight.length > 0;

/** Up to thousands of deletions come with each letter, and are nearly always the known ones. */
const keepKnownDeletions = ({ deletedPinIds: known }: DocumentState, update: RoomDocument): RoomDocument =>
  update.deletedPinIds && hasSameItems(known, update.deletedPinIds)
    ? { ...update, deletedPinIds: known }
    : update;

const asSet = rememberEach((ids: readonly string[]): ReadonlySet<string> => new Set(ids));

/** The state with what the relay has. What this window has yet to send is left alone: the relay will join it. */
function hearOf(state: DocumentState, { document, deletedPinIds }: RoomDocument): DocumentState {
  if (!deletedPinIds) return { ...state, server: document };
  return {
    ...state,
    server: applyPinTombstones(document, asSet(deletedPinIds)),
    deletedPinIds: isPending(state) ? unionTombstones(state.deletedPinIds, deletedPinIds) : deletedPinIds,
  };
}

/**
 * The relay's first message on a connection. What waits here is to be sent next, again if need be, unless the main window
 * has been asked to do so.
 */
export function receiveSnapshot(
  state: DocumentState,
  snapshot: RoomDocument,
  now: number = Date.now(),
): DocumentState {
  const connected = {
    ...state,
    isReady: true,
    followsPrimary: state.awaitsPrimary,
    inFlight: [],
    answered: null,
  };
  const heard = hearOf(connected, snapshot);
  const server = heard.server!;
  const { document, outbox } = state;
  if (isSameDocument(document, server)) return adoptDocument({ ...heard, followsPrimary: false }, server);
  if (state.awaitsPrimary) return heard;
  if (outbox && !state.isSent) {
    if (isOwnBeginning(outbox.baseDocument, heard)) return moveIntoRoom(heard, server, now);
    const apart = keepApart(heard, now);
    return beginSubmission(apart, apart.outbox ?? outbox, server.version);
  }
  if (outbox) return heard;
  if (!isAhead(state, server)) return showDocument(heard, snapshot);
  return {
    ...heard,
    outbox: { baseDocument: null, document, unknownBase: true },
    deletedPinIds: unionTombstones(state.deletedPinIds, heard.deletedPinIds),
  };
}

/**
 * The relay takes a document for the continuation of what this window has sent last if both have the same version. One
 * that was begun without it is none, even if it began from an old document, so it gets the newest version.
 */
function beginSubmission(state: DocumentState, outbox: PendingOutbox, version: number): DocumentState {
  const document = { ...outbox.document, version };
  return { ...state, document, outbox: { ...outbox, document } };
}

/** Whether it is the empty document that a window begins with where it has none: the room never knew its note. */
function isOwnBeginning(document: LiveDocument | null, state: DocumentState): boolean {
  const { server } = state;
  if (!document || !server || document.version > 0 || document.pins.length > 0) return false;
  return ![document.live, server.live].some(hasNuvrelNoteContent) && !isKnownInRoom(state, document.live.id);
}

/** What was written before the very first connection goes on in the room's live note, not in a second one beside it. */
function moveIntoRoom(state: DocumentState, server: LiveDocument, now: number): DocumentState {
  const { document: own } = state;
  const live = { ...own.live, id: server.live.id };
  const active = own.active.id === own.live.id ? live : own.active;
  const pins = [...server.pins, ...own.pins.filter(({ id }) => !server.pins.some((pin) => pin.id === id))];
  // Only what was chosen here stands over the room's.
  const hasTimer = own.autoClearSeconds !== 0;
  const joined = { ...(hasTimer ? own : server), live, active, pins, version: server.version };
  const document = startJoinedTimer(joined, [own, server], now);
  return { ...state, document, outbox: { baseDocument: server, document } };
}

/** Which note is open is each window's own choice. */
const isSameDocument = (document: LiveDocument, { active, version, ...server }: LiveDocument): boolean =>
  deepEqualSameKeys({ ...document, active, version }, { active, version, ...server });

/** The relay has lost what it once confirmed to this window, as with a state file from a backup, or begins anew. */
function isAhead({ role, document }: DocumentState, server: LiveDocument): boolean {
  if (role === "auxiliary" || document.version < server.version) return false;
  const hasContent = ({ active, live }: LiveDocument) => [active, live].some(hasNuvrelNoteContent);
  return (
    document.version > server.version ||
    (document.autoClearSeconds === 0 && hasContent(document) && !hasContent(server))
  );
}

/**
 * A document that the relay sends to everybody. `isOwn`: it answers what this window has sent. While something else is
 * under way, the window keeps what it shows, and the answer to that will hold both.
 */
export function receiveDocument(state: DocumentState, message: RoomDocument, isOwn: boolean): DocumentState {
  // The snapshot is to come. Only by that does a window see whether the relay has lost something.
  if (!state.isReady) return state;
  const update = keepKnownDeletions(state, message);
  const next = hearOf(state, update);
  if (!isOwn) return isPending(state) || state.followsPrimary ? next : showDocument(next, update);
  const [answered, ...inFlight] = state.inFlight;
  // The answer to something that an earlier connection has sent.
  if (!answered && state.outbox) return next;
  const isNewest = inFlight.length === 0 && (state.outbox ?? answered)?.document === answered?.document;
  if (!isNewest) return { ...next, inFlight, answered: answered ?? null };
  // Pins that this window had deleted live on where others wrote in them.
  const { deletedPinIds = next.deletedPinIds } = update;
  return showDocument({ ...next, inFlight, deletedPinIds }, update);
}

/** Shows the relay's newest document, with what is known of its texts. */
function showDocument(state: DocumentState, { keptTexts }: RoomDocument): DocumentState {
  const shown = adoptDocument(state, state.server!);
  return goOnWriting(state, keptTexts ? { ...shown, keptTexts: new Map(keptTexts) } : shown);
}

/** Others have deleted the pin in which the user is typing. The next letters need a place: it goes on under another id. */
function goOnWriting(
  { isTyping, document: { active, live } }: DocumentState,
  next: DocumentState,
): DocumentState {
  const { document, renamedNotes } = next;
  const deletedId = renamedNotes.get(active.id) ?? active.id;
  if (!isTyping || active.id === live.id || document.active.id === deletedId) return next;
  const continued = { ...active, id: createId("note") };
  const pins = [continued, ...document.pins];
  const edited = editDocument(next, { ...document, active: continued, pins });
  const renames = new Map([[deletedId, continued.id]]);
  return edited ? { ...edited, renamedNotes: composeRenames(renamedNotes, renames) } : next;
}

/** What the relay says of a pin that somebody has brought back from the history. */
type RestoredPin = Extract<RelayMessage, { type: "history:restored" }>;

/** A restored pin has its id back, should that have counted as deleted. */
export function receiveRestoredPin(state: DocumentState, restored: RestoredPin): DocumentState {
  const deletedPinIds = state.deletedPinIds.filter((id) => id !== restored.restoredNoteId);
  const { document } = restored;
  return receiveDocument(shareRestoredPin({ ...state, deletedPinIds }, restored), { document }, false);
}

/** Somebody else has restored the pin that this window brings back in the same moment. Both mean his, which the room has. */
function shareRestoredPin(state: DocumentState, restored: RestoredPin): DocumentState {
  const { document, renamedNotes } = state;
  const ownId = findRestoredId(state, restored.historyId);
  if (!findNote(document, ownId) || findNote(restored.document, ownId)) return state;
  const renames = new Map([[ownId, restored.restoredNoteId]]);
  const edited = editDocument(state, renameNotes(document, renames));
  return edited ? { ...edited, renamedNotes: composeRenames(renamedNotes, renames) } : state;
}

export const loseConnection = (state: DocumentState): DocumentState =>
  state.isReady || state.inFlight.length > 0
    ? { ...state, isReady: false, inFlight: [], answered: null }
    : state;

/**
 * The relay has answered everything up to that update, and an error doesn't say what it is about: what has no
 * confirmation by now was refused. It still waits, and is sent again with the next submission.
 */
export function dropRefused(state: DocumentState, last: InFlightUpdate): DocumentState {
  const count = state.inFlight.indexOf(last) + 1;
  return count === 0 ? state : { ...state, inFlight: state.inFlight.slice(count), answered: null };
}

/** The state with the relay's document, and what this window had written beyond that, for the history. */
export interface GivenUpDocument {
  state: DocumentState;
  entries: AutoDeletedNote[];
}

/** Gives up what the relay refuses for good; null while there is nothing to go back to. */
export function giveUpDocument(state: DocumentState, now: number = Date.now()): GivenUpDocument | null {
  const { outbox, server } = state;
  if (!outbox || !server) return null;
  const known = new Map<string, NuvrelNote[]>();
  const documents = outbox.baseDocument ? [server, outbox.baseDocument] : [server];
  for (const note of documents.flatMap(listNotes)) known.set(note.id, [...(known.get(note.id) ?? []), note]);
  const entries = listNotes(outbox.document)
    .filter((note) => addsContent(note, known.get(note.id) ?? []))
    // Under an id of its own: the history would count the note's as deleted, and the note may live on.
    .map((note) =>
      createManualDeleteHistoryEntry(
        { ...note, id: createId("note", now) },
        outbox.document.defaultColor,
        now,
      ),
    );
  return { state: adoptDocument({ ...state, inFlight: [] }, normalizeTimerOff(server)), entries };
}
