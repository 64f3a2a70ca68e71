import {
  isBoundedIdentifier,
  isRecord,
  isSha256Hex,
  isSixDigits,
  isValidMediaAssetId,
  sha256HexOfText,
} from "@vantorel/protocol";
import { type GroupDocumentImportMapping, isGroupDocumentImportMapping } from "@vantorel/protocol/group";
import {
  documentJournalKey,
  historyArchiveOutboxKey,
  historyDeleteOutboxKey,
  legacyDocumentCacheKey,
  legacyDocumentOutboxKey,
  PIN_BOARD_CLIENT_ID_KEY,
} from "../storage/storageKeys.js";
import { parseJson } from "../storage/windowStorage.js";
import { type LayoutReader, pinBoardLayoutKeys } from "./boardLayoutRecords.js";

/** What is left to do after a move. It is there from the move until the old room is tidied up. */
export interface RoomRelocationCleanup {
  schemaVersion: 1;
  previousCode: string;
  canonicalCode: string;
  /** The windows' clients whose journals were carried, the main window's first. */
  clientIds: readonly string[];
  /** Pictures and files that go along. */
  assetIds: readonly string[];
  /** Digests of the old room's records as they were carried; null for those that weren't there. */
  sourceGeneration?: Readonly<Record<string, string | null>>;
  sourceLayoutValues?: Readonly<Record<string, string | null>>;
  /** The old room's journals as they were carried, by key: what is written there later was made from these. */
  sourceJournals?: Readonly<Record<string, string>>;
  /** Of the main window's journal as the move writes it into the new room: tells how far a move came that was cut off. */
  journalDigest?: string;
  /** The old room's records are gone; one more look whether something has come since. */
  cleanupPrepared?: true;
  /** How ids of the old room change on the way. */
  sourceImport?: GroupDocumentImportMapping;
}

const MAX_CLIENTS = 8;
const MAX_ASSETS = 8192;
const MAX_GENERATION_KEYS = 64;
const MAX_KEY_UNITS = 512;

/** Null for what is no marker. */
export function parseRoomRelocationCleanup(text: string | null): RoomRelocationCleanup | null {
  const value = parseJson(text);
  if (!isRecord(value) || value.schemaVersion !== 1) return null;
  const { previousCode, canonicalCode, clientIds, assetIds, cleanupPrepared, sourceImport } = value;
  const { sourceGeneration, sourceLayoutValues, sourceJournals, journalDigest } = value;
  const isValid =
    isSixDigits(previousCode) &&
    isSixDigits(canonicalCode) &&
    previousCode !== canonicalCode &&
    isList(clientIds, MAX_CLIENTS, isBoundedIdentifier) &&
    clientIds.length > 0 &&
    isList(assetIds, MAX_ASSETS, isValidMediaAssetId) &&
    (cleanupPrepared === undefined || cleanupPrepared === true) &&
    (sourceImport === undefined || isGroupDocumentImportMapping(sourceImport)) &&
    (journalDigest === undefined || isSha256Hex(journalDigest)) &&
    (sourceJournals === undefined || isJournals(sourceJournals)) &&
    (sourceGeneration === undefined || isGeneration(sourceGeneration)) &&
    (sourceLayoutValues === undefined || isLayout(sourceLayoutValues, previousCode));
  if (!isValid) return null;
  const marker = value as unknown as RoomRelocationCleanup;
  return { ...marker, clientIds: [...new Set(clientIds)], assetIds: [...new Set(assetIds)] };
}

const isList = (value: unknown, maximum: number, isItem: (item: unknown) => boolean): value is string[] =>
  Array.isArray(value) && value.length <= maximum && value.every(isItem);

function isGeneration(value: unknown): boolean {
  if (!isRecord(value)) return false;
  const entries = Object.entries(value);
  const isEntry = ([key, digest]: [string, unknown]) =>
    key !== "" && key.length <= MAX_KEY_UNITS && (digest === null || isSha256Hex(digest));
  return entries.length <= MAX_GENERATION_KEYS && entries.every(isEntry);
}

const isJournals = (value: unknown): boolean =>
  isRecord(value) && isList(Object.values(value), MAX_CLIENTS, (text) => typeof text === "string");

function isLayout(value: unknown, code: string): boolean {
  if (!isRecord(value)) return false;
  const keys = pinBoardLayoutKeys(code);
  return Object.entries(value).every(
    ([key, text]) => keys.includes(key) && (text === null || typeof text === "string"),
  );
}

/** Every form in which a client may have a document in a room. */
export const clientJournalKeys = (code: string, clientId: string): readonly string[] => [
  legacyDocumentCacheKey(code, clientId),
  legacyDocumentOutboxKey(code, clientId),
  documentJournalKey(code, clientId),
];

/** What a move takes out of a room. */
export const carriedKeys = (code: string, clientIds: readonly string[]): readonly string[] => [
  ...clientIds.flatMap((clientId) => clientJournalKeys(code, clientId)),
  historyArchiveOutboxKey(code, "main"),
  historyArchiveOutboxKey(code, "board"),
  ...pinBoardLayoutKeys(code),
];

/** The old room's records as they are now, for the marker. */
export const recordSource = (storage: LayoutReader, code: string, clientIds: readonly string[]) => {
  const keys = [
    ...carriedKeys(code, clientIds),
    historyDeleteOutboxKey(code, "main"),
    historyDeleteOutboxKey(code, "board"),
    PIN_BOARD_CLIENT_ID_KEY,
  ];
  const journals = clientIds.flatMap((clientId) => {
    const key = documentJournalKey(code, clientId);
    const text = storage.getItem(key);
    return text === null ? [] : [[key, text] as const];
  });
  const digest = (text: string | null) => (text === null ? null : sha256HexOfText(text));
  return {
    sourceGeneration: Object.fromEntries(keys.map((key) => [key, digest(storage.getItem(key))])),
    sourceJournals: Object.fromEntries(journals),
    sourceLayoutValues: Object.fromEntries(
      pinBoardLayoutKeys(code).map((key) => [key, storage.getItem(key)]),
    ),
  };
};
