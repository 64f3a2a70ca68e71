import { isAttachmentKind, isAttachmentName } from "../note/attachment.js";
import {
  getBase64ByteLength,
  isAbsentOr,
  isBoolean,
  isBoundedIdentifier,
  isRecord,
  isSha256Hex,
  isTrue,
  isValidMediaAssetId,
  isValidMediaMimeType,
  isWholeNumber,
} from "../values/primitives.js";
import type { ClientEnvelope } from "./clientEnvelope.js";

/**
 * The messages that carry attachments. A window uploads in numbered chunks, each of which the relay acknowledges;
 * a download runs the other way, and what has arrived is never sent again after a cut.
 */

/** Bytes in one chunk of an attachment's transfer. */
export const SECURE_ASSET_CHUNK_BYTES = 32_768;
/** A full chunk takes 43,692 characters in base64. */
export const MAX_SECURE_ASSET_CHUNK_BASE64_LENGTH = 44_000;
/** 256 KiB: chunks that a desktop's own windows exchange with its relay at a time. What the user types waits for no more. */
export const CHUNKS_PER_PIECE = 8;
/** Chunks that may be on their way before the receiver acknowledges one. */
export const MAX_ASSET_WINDOW_CHUNKS = 8;
/** The same between computers, whose lines may be long: 1 MiB, as much as 5 MB/s carry in 0.2 s. */
export const MAX_ASSET_CHUNKS_AHEAD = 32;

export const countAssetChunks = (byteLength: number): number =>
  Math.ceil(byteLength / SECURE_ASSET_CHUNK_BYTES);

/** Bytes of so many chunks from that index on; only the asset's last one may be shorter than the others. */
export const getAssetChunkLength = (byteLength: number, index: number, count = 1): number =>
  Math.min(count * SECURE_ASSET_CHUNK_BYTES, byteLength - index * SECURE_ASSET_CHUNK_BYTES);

/** What a transfer carries, and in how many chunks. */
export interface AssetTransferDescriptor {
  transferId: string;
  assetId: string;
  kind: "image" | "file";
  name: string;
  mimeType: string;
  byteLength: number;
  /** Always `SECURE_ASSET_CHUNK_BYTES`. */
  chunkBytes: number;
  chunkCount: number;
}

// Client to relay

export interface AssetHeadMessage extends ClientEnvelope<"asset:head"> {
  requestId: string;
  assetId: string;
}

/** Starts an upload, or goes on with one that a cut has left: the answer names the chunk that is needed next. */
export interface AssetUploadStartMessage
  extends ClientEnvelope<"asset:upload:start">,
    AssetTransferDescriptor {
  /** Present: the upload may outlive its connection. */
  resumable?: true;
}

export interface AssetUploadChunkMessage extends ClientEnvelope<"asset:upload:chunk"> {
  transferId: string;
  index: number;
  dataBase64: string;
}

export interface AssetUploadFinishMessage extends ClientEnvelope<"asset:upload:finish"> {
  transferId: string;
}

export interface AssetDownloadStartMessage extends ClientEnvelope<"asset:download:start"> {
  requestId: string;
  assetId: string;
  /** Absent: every chunk is sent at once, and the two other fields are absent too. */
  acknowledgedChunks?: true;
  /** 1 to `MAX_ASSET_WINDOW_CHUNKS`; 1 unless given. */
  windowChunks?: number;
  /** Takes the place of the window for those who know it; earlier versions go by the window. */
  chunksAhead?: number;
  startIndex?: number;
}

export interface AssetDownloadAckMessage extends ClientEnvelope<"asset:download:ack"> {
  requestId: string;
  transferId: string;
  nextIndex: number;
}

export interface AssetTransferCancelMessage extends ClientEnvelope<"asset:transfer:cancel"> {
  transferId: string;
}

export type AssetClientMessage =
  | AssetHeadMessage
  | AssetUploadStartMessage
  | AssetUploadChunkMessage
  | AssetUploadFinishMessage
  | AssetDownloadStartMessage
  | AssetDownloadAckMessage
  | AssetTransferCancelMessage;

// Relay to client

export interface AssetHeadResult {
  type: "asset:head:result";
  requestId: string;
  assetId: string;
  exists: boolean;
}

/** Answers a start: the chunks from this index on are needed. */
export interface AssetUploadReady {
  type: "asset:upload:ready";
  transferId: string;
  nextIndex: number;
}

/** Answers a chunk with the index of the next. */
export interface AssetUploadAck {
  type: "asset:upload:ack";
  transferId: string;
  nextIndex: number;
}

export interface AssetUploadComplete {
  type: "asset:upload:complete";
  transferId: string;
  assetId: string;
  sha256: string;
  /** False when the room held the same content already. */
  created: boolean;
}

export interface AssetDownloadMeta extends AssetTransferDescriptor {
  type: "asset:download:meta";
  requestId: string;
  /** Of the whole content, lower-case hexadecimal. */
  sha256: string;
}

/** What a relay tells of an asset that it has. */
export type AssetDescriptor = Omit<AssetDownloadMeta, "type" | "requestId" | "transferId">;

/**
 * What a desktop's own windows get of an asset at a time: the bytes of some chunks, or how many the relay has so far while
 * it loads the asset from another computer.
 */
export type AssetPiece =
  | { readonly asset: AssetDescriptor; readonly bytes: Uint8Array<ArrayBuffer> }
  | { readonly arrivedBytes: number; readonly byteLength: number };

export interface AssetDownloadChunk {
  type: "asset:download:chunk";
  requestId: string;
  transferId: string;
  index: number;
  dataBase64: string;
}

export interface AssetDownloadComplete {
  type: "asset:download:complete";
  requestId: string;
  transferId: string;
}

const ASSET_TRANSFER_ERROR_CODES = [
  "not_found",
  "storage_unavailable",
  "integrity_failed",
  "invalid_transfer",
] as const;
export type AssetTransferErrorCode = (typeof ASSET_TRANSFER_ERROR_CODES)[number];

/** Refusals that only say "not now": the same transfer may succeed a moment later. All others are final. */
export const PASSING_ASSET_REFUSALS = {
  tooMany: "Too many attachment transfers are active.",
  underWay: "That attachment is already being transferred.",
  notAuthenticated: "Attachment session is not authenticated.",
  failed: "Attachment transfer failed.",
} as const;

export const isPassingAssetRefusal = (message: string): boolean =>
  Object.values<string>(PASSING_ASSET_REFUSALS).includes(message);

/** Ends the transfer that it names; the message is a sentence for the user. */
export interface AssetTransferError {
  type: "asset:transfer:error";
  requestId?: string;
  transferId?: string;
  code: AssetTransferErrorCode;
  message: string;
}

/** No answer but news for everybody in the room: the relay holds this attachment now. */
export interface AssetAvailable {
  type: "asset:available";
  assetId: string;
  size: number;
  mimeType: string;
  kind: "image" | "file";
}

export type AssetRelayMessage =
  | AssetHeadResult
  | AssetUploadReady
  | AssetUploadAck
  | AssetUploadComplete
  | AssetDownloadMeta
  | AssetDownloadChunk
  | AssetDownloadComplete
  | AssetTransferError
  | AssetAvailable;

/** Both directions, told apart by `type`. */
export type AssetTransferMessage = AssetClientMessage | AssetRelayMessage;

type Rule = (message: Record<string, unknown>) => boolean;

const isIndex = (value: unknown): boolean => isWholeNumber(value);
const isWindowSize = (value: unknown): boolean => isWholeNumber(value, MAX_ASSET_WINDOW_CHUNKS) && value > 0;
const isSizeAhead = (value: unknown): boolean => isWholeNumber(value, MAX_ASSET_CHUNKS_AHEAD) && value > 0;

const namesTransfer: Rule = ({ transferId }) => isBoundedIdentifier(transferId);
const namesDownload: Rule = ({ requestId, transferId }) =>
  isBoundedIdentifier(requestId) && isBoundedIdentifier(transferId);
const asksForAsset: Rule = ({ requestId, assetId }) =>
  isBoundedIdentifier(requestId) && isValidMediaAssetId(assetId);
const reportsProgress: Rule = (message) => namesTransfer(message) && isIndex(message.nextIndex);
const carriesChunk: Rule = ({ index, dataBase64 }) =>
  isIndex(index) &&
  typeof dataBase64 === "string" &&
  dataBase64.length <= MAX_SECURE_ASSET_CHUNK_BASE64_LENGTH &&
  getBase64ByteLength(dataBase64) !== null;
const describesTransfer: Rule = (message) =>
  namesTransfer(message) &&
  isValidMediaAssetId(message.assetId) &&
  isAttachmentKind(message.kind) &&
  isAttachmentName(message.name) &&
  isValidMediaMimeType(message.mimeType) &&
  isWholeNumber(message.byteLength) &&
  message.chunkBytes === SECURE_ASSET_CHUNK_BYTES &&
  message.chunkCount === countAssetChunks(message.byteLength);

/** What each type of a client's message requires beyond the envelope. */
export const ASSET_CLIENT_RULES: { readonly [Type in AssetClientMessage["type"]]: Rule } = {
  "asset:head": asksForAsset,
  "asset:upload:start": (message) => describesTransfer(message) && isAbsentOr(message.resumable, isTrue),
  "asset:upload:chunk": (message) => namesTransfer(message) && carriesChunk(message),
  "asset:upload:finish": namesTransfer,
  "asset:download:start": (message) =>
    asksForAsset(message) &&
    isAbsentOr(message.acknowledgedChunks, isTrue) &&
    isAbsentOr(message.chunksAhead, isSizeAhead) &&
    // Without acknowledgements there is neither a window nor a place to go on from.
    (message.acknowledgedChunks
      ? isAbsentOr(message.windowChunks, isWindowSize) && isAbsentOr(message.startIndex, isIndex)
      : message.windowChunks === undefined && message.startIndex === undefined),
  "asset:download:ack": (message) => namesDownload(message) && isIndex(message.nextIndex),
  "asset:transfer:cancel": namesTransfer,
};

const RELAY_RULES: { readonly [Type in AssetRelayMessage["type"]]: Rule } = {
  "asset:head:result": (message) => asksForAsset(message) && isBoolean(message.exists),
  "asset:upload:ready": reportsProgress,
  "asset:upload:ack": reportsProgress,
  "asset:upload:complete": (message) =>
    namesTransfer(message) &&
    isValidMediaAssetId(message.assetId) &&
    isSha256Hex(message.sha256) &&
    isBoolean(message.created),
  "asset:download:meta": (message) =>
    isBoundedIdentifier(message.requestId) && describesTransfer(message) && isSha256Hex(message.sha256),
  "asset:download:chunk": (message) => namesDownload(message) && carriesChunk(message),
  "asset:download:complete": namesDownload,
  "asset:transfer:error": ({ requestId, transferId, code, message }) =>
    isAbsentOr(requestId, isBoundedIdentifier) &&
    isAbsentOr(transferId, isBoundedIdentifier) &&
    ASSET_TRANSFER_ERROR_CODES.includes(code as AssetTransferErrorCode) &&
    typeof message === "string",
  "asset:available": ({ assetId, size, mimeType, kind }) =>
    isValidMediaAssetId(assetId) &&
    isWholeNumber(size) &&
    isValidMediaMimeType(mimeType) &&
    isAttachmentKind(kind),
};

/** Whether a parsed value is what a relay says of attachments. Says nothing of whether anybody has asked for it. */
export const isAssetRelayMessage = (value: unknown): value is AssetRelayMessage =>
  isRecord(value) &&
  typeof value.type === "string" &&
  Object.hasOwn(RELAY_RULES, value.type) &&
  RELAY_RULES[value.type as AssetRelayMessage["type"]](value);
