/*
 * Turns a window's journal into the text under one storage key and back again. On writing, pins,
 * notes and deleted pin ids are packed by helpers that may put them under keys of their own, and
 * the journal's text is stored after that; parts it no longer uses are cleared last. Reading goes
 * the other way: it parses the text, unpacks each document and checks it before use. What a
 * journal can't do without makes the whole result null, while optional fields that don't hold up
 * are just left out.
 */
import { isRecord, isValidChangedDocument, isWholeNumber, type LiveDocument } from "@vantorel/protocol";
import { isGroupDocumentImportMapping } from "@vantorel/protocol/group";
import {
  type DocumentJournal,
  journalDocument,
  type PendingJournal,
  type PendingOutbox,
} from "./documentJournal.js";
import { removeUnusedParts } from "./journalParts.js";
import { recoverLiveNoteIdCollision } from "./recoverLiveNoteIdCollision.js";
import { createNotePacker } from "./storedNotes.js";
import { packDocument, storePins, unpackDocument } from "./storedPins.js";
import { readTombstones, storeTombstones } from "./storedTombstones.js";
import { packWaypoints, unpackWaypoints } from "./storedWaypoints.js";
import {
  parseJson,
  readStorageKey,
  removeStorageKey,
  type WindowStorage,
  writeStorageKey,
} from "./windowStorage.js";
import { writeWithNotes } from "./writeWithNotes.js";

/** The journal under the key; null when there is none that can be read. */
export const readDocumentJournal = (storage: WindowStorage, key: string): DocumentJournal | null =>
  parseDocumentJournal(storage, readStorageKey(storage, key));

/**
 * Whether the journal was stored. A waiting document that doesn't fit together with what it was made from is stored
 * alone: the relay can join it without that, if less well.
 */
export function writeDocumentJournal(storage: WindowStorage, key: string, journal: DocumentJournal): boolean {
  // The list comes from the newest document, sent or not. The base and the accepted document are
  // packed against this same list.
  const list = storePins(storage, key, journalDocument(journal).pins);
  const notes = createNotePacker(storage, key);
  const pack = (document: LiveDocument) => packDocument(list, document, notes.pack);
  const { acceptedDocument, ...fields } = journal;
  const deletedPinIds = storeTombstones(storage, key, journal.deletedPinIds);
  // The order of the spreads matters: `fields` still carries the unpacked document or outbox, and
  // `content` must come after it to replace that with the packed one.
  const write = (content: object) =>
    writeStorageKey(
      storage,
      key,
      writeWithNotes({
        ...fields,
        deletedPinIds,
        ...content,
        ...(acceptedDocument && { acceptedDocument: pack(acceptedDocument) }),
      }),
    );
  const writeOutbox = ({ baseDocument, document, waypoints = [], ...outbox }: PendingOutbox) => {
    // Waypoints are packed relative to the base, so without one they are dropped.
    const way = baseDocument ? packWaypoints(waypoints, baseDocument) : [];
    return write({
      outbox: {
        baseDocument: baseDocument && pack(baseDocument),
        document: pack(document),
        ...(way.length > 0 && { waypoints: way }),
        ...outbox,
      },
    });
  };

  // The second attempt leaves out the base, the waypoints and `hasDeletedLive`. It is made only if
  // there was a base to leave out.
  const isStored =
    journal.state === "acknowledged"
      ? write({ document: pack(journal.document) })
      : writeOutbox(journal.outbox) ||
        (journal.outbox.baseDocument !== null &&
          writeOutbox({ baseDocument: null, document: journal.outbox.document, unknownBase: true }));
  const listKeys = [list?.key, deletedPinIds].filter((part) => typeof part === "string");
  // After a failed write nothing may be removed, as the text stored earlier can still name the old
  // parts.
  if (isStored) removeUnusedParts(storage, key, [...listKeys, ...notes.keepUsed()]);
  return isStored;
}

/** What it took in memory stays: the pin board's journal comes and goes with each change. */
export const removeDocumentJournal = (storage: WindowStorage, key: string): void =>
  removeStorageKey(storage, key);

/** The journal in a stored text; null when that isn't one. */
export function parseDocumentJournal(storage: WindowStorage, text: string | null): DocumentJournal | null {
  const value = parseJson(text);
  if (!isRecord(value) || value.schemaVersion !== 1) return null;
  const deletedPinIds = readTombstones(storage, value.deletedPinIds);
  // Unreadable tombstones void the whole journal, unlike an unreadable accepted document, which is
  // merely omitted.
  if (!deletedPinIds) return null;
  const acceptedDocument = readDocument(storage, value.acceptedDocument);
  const fields = {
    schemaVersion: 1,
    deletedPinIds,
    ...(isWholeNumber(value.acceptedRevision) && { acceptedRevision: value.acceptedRevision }),
    ...(acceptedDocument && { acceptedDocument }),
    ...(isGroupDocumentImportMapping(value.sandboxDocumentImport) && {
      sandboxDocumentImport: value.sandboxDocumentImport,
    }),
  } as const;
  if (value.state === "acknowledged") {
    const document = readDocument(storage, value.document);
    return document && { ...fields, state: "acknowledged", document };
  }
  if (value.state !== "pending") return null;
  const outbox = readPendingOutbox(storage, value.outbox);
  return outbox && { ...fields, state: "pending", outbox, ...readRevisions(value) };
}

/**
 * A document that fails the check gets one more chance, with colliding live note ids repaired, and
 * must then pass the same check.
 */
function readDocument(storage: WindowStorage, value: unknown): LiveDocument | null {
  const { document, validPins } = unpackDocument(storage, value);
  const isValid = (candidate: unknown) => isValidChangedDocument(candidate, validPins);
  if (isValid(document)) return document as LiveDocument;
  const recovered = recoverLiveNoteIdCollision(document);
  return isValid(recovered) ? (recovered as LiveDocument) : null;
}

/**
 * A malformed field is dropped without voiding the journal: revision 7 beside a `firstRevision` of
 * "5" yields only the 7. Without a revision, `isAcceptedByPrimary` can go by `acceptedByPrimary`
 * alone.
 */
const readRevisions = (
  value: Record<string, unknown>,
): Pick<PendingJournal, "revision" | "firstRevision" | "awaitsPrimary" | "acceptedByPrimary"> => ({
  ...(isWholeNumber(value.revision) && { revision: value.revision }),
  ...(isWholeNumber(value.firstRevision) && { firstRevision: value.firstRevision }),
  ...(value.awaitsPrimary === true && { awaitsPrimary: true }),
  ...(value.acceptedByPrimary === true && { acceptedByPrimary: true }),
});

/** A waiting document as it was stored; null when it can't be used. */
export function readPendingOutbox(storage: WindowStorage, value: unknown): PendingOutbox | null {
  if (!isRecord(value) || !(value.unknownBase === undefined || value.unknownBase === true)) return null;
  const document = readDocument(storage, value.document);
  if (!document) return null;
  // A stored null base always yields `unknownBase`, even if the text lacks it, which keeps the
  // rule of `PendingOutbox`.
  if (value.baseDocument === null) return { baseDocument: null, document, unknownBase: true };
  const baseDocument = readDocument(storage, value.baseDocument);
  // A base that is there but unreadable, or absent altogether, isn't taken for an unknown one: the
  // outbox is given up.
  if (!baseDocument) return null;
  const waypoints = unpackWaypoints(value.waypoints, baseDocument);
  return {
    baseDocument,
    document,
    ...(waypoints.length > 0 && { waypoints }),
    ...(value.unknownBase && { unknownBase: true }),
    ...(value.hasDeletedLive === true && { hasDeletedLive: true }),
  };
}
