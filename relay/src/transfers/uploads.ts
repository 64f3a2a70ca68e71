import {
  type AssetTransferDescriptor,
  type AssetUploadChunkMessage,
  type AssetUploadStartMessage,
  deepEqualSameKeys,
  getAssetChunkLength,
  PASSING_ASSET_REFUSALS,
  SerialQueue,
  sanitizeAttachmentFilename,
} from "@vantorel/protocol";
import { reserveAssetSpace } from "../assets/abandonedAssets.js";
import type { AssetQuotaReservation } from "../assets/quota.js";
import { type AssetStore, getAssetLockKey } from "../assets/store.js";
import {
  type AssetWriter,
  type AssetWriting,
  appendAssetBytes,
  beginAssetWriting,
  commitAssetWriting,
  discardAssetWriting,
  type StoredAsset,
} from "../assets/writing.js";
import { AssetHttpError, findAssetRefusal } from "../model/assets.js";

/** After that long without a chunk, nobody goes on with a resumable upload any more. */
export const SECURE_ASSET_RESUME_TTL_MS = 10 * 60_000;
/** One that would take longer at its speed gives way where others need its space: it may only have been announced. */
const LONGEST_UPLOAD_MS = 24 * 60 * 60_000;
/** Before that its speed tells nothing. */
const SPEED_KNOWN_AFTER_MS = 60_000;
const MAX_UPLOADS_PER_CONNECTION = 2;
/** Uploads that a device's former connections have left, each with its file: those of two windows. */
const MAX_LEFT_UPLOADS = 2 * MAX_UPLOADS_PER_CONNECTION;

const WRITER: AssetWriter = {
  temporaryEnding: ".v2.tmp",
  conflictMessage: "That attachment id is already used by different content.",
};

/** The uploads of all clients. */
export interface AssetUploads {
  readonly store: AssetStore;
  /** Under their lock keys: one for each asset, whether a connection runs it or has left it to the next. */
  readonly secureAssetLocks: Map<string, SecureAssetUpload>;
}

/** The uploads that one connection runs, under their transfer ids. */
export type ConnectionUploads = Map<string, SecureAssetUpload>;

export interface SecureAssetUpload {
  descriptor: AssetTransferDescriptor;
  readonly lockKey: string;
  readonly deviceId: string;
  /** False for an upload that ends with its connection. */
  readonly isResumable: boolean;
  /** Everything that touches the file, in turn: an earlier connection may still write when the next one goes on. */
  readonly steps: SerialQueue;
  /** Set by the first step, which may have to wait for space. */
  reservation?: AssetQuotaReservation;
  writing?: AssetWriting;
  startedAt?: number;
  /**
   * Where it is listed now. A connection that has lost it to the next one can't end it any more. Null when its
   * connection has ended: whoever wants to upload the asset is free to do so.
   */
  holder: ConnectionUploads | null;
  nextIndex: number;
  /** Takes no more chunks: it is being stored or was given up. */
  closed: boolean;
  /** Resolves when nothing is left of it; set once somebody ends it. */
  ended?: Promise<void>;
  lastTouchedAt: number;
}

/** On whose behalf an upload begins. */
export interface Uploader {
  roomCode: string;
  deviceId: string;
  uploads: ConnectionUploads;
}

/** Starts an upload, or goes on with the one that a cut has left. Returns the index of the chunk that is needed next. */
export async function beginSecureAssetUpload(
  state: AssetUploads,
  uploader: Uploader,
  message: AssetTransferDescriptor & Pick<AssetUploadStartMessage, "resumable">,
): Promise<number> {
  const { roomCode, deviceId, uploads } = uploader;
  const descriptor = describeUpload(message);
  const isResumable = message.resumable === true;
  const lockKey = getAssetLockKey(roomCode, descriptor.assetId);
  const earlier = state.secureAssetLocks.get(lockKey);
  if (earlier && isResumable && isContinuedBy(earlier, uploader, descriptor)) {
    const nextIndex = await resumeUpload(state, uploads, earlier, descriptor);
    if (nextIndex !== null) return nextIndex;
  }

  if (uploads.size >= MAX_UPLOADS_PER_CONNECTION)
    throw new AssetHttpError(429, PASSING_ASSET_REFUSALS.tooMany);
  if (uploads.has(descriptor.transferId))
    throw new AssetHttpError(409, "Attachment transfer already exists.");
  if (descriptor.kind === "image" && !message.mimeType.startsWith("image/"))
    throw new AssetHttpError(415, "Image assets require an image Content-Type.");
  await abandonLeftUploads(state, deviceId, lockKey);
  if (state.secureAssetLocks.has(lockKey)) throw new AssetHttpError(409, PASSING_ASSET_REFUSALS.underWay);

  // Known to everybody before the first wait: nobody begins the same meanwhile, and whoever ends it waits for it.
  const upload: SecureAssetUpload = {
    descriptor,
    lockKey,
    deviceId,
    isResumable,
    steps: new SerialQueue(),
    holder: uploads,
    nextIndex: 0,
    closed: false,
    lastTouchedAt: state.store.now(),
  };
  state.secureAssetLocks.set(lockKey, upload);
  uploads.set(descriptor.transferId, upload);
  try {
    await upload.steps.run(() => openUpload(state, roomCode, upload));
    return 0;
  } catch (error) {
    await abandonSecureAssetUpload(state, upload);
    throw error;
  }
}

/** Of the uploads that no connection runs any more, that of the asset ends, and the oldest of a device that left many. */
async function abandonLeftUploads(state: AssetUploads, deviceId: string, lockKey: string): Promise<void> {
  const left = [...state.secureAssetLocks.values()].filter(({ holder }) => holder === null);
  const own = left.filter((upload) => upload.deviceId === deviceId);
  const abandoned = [
    ...left.filter((upload) => upload.lockKey === lockKey),
    ...own.slice(0, -MAX_LEFT_UPLOADS),
  ];
  await Promise.all(abandoned.map((upload) => abandonSecureAssetUpload(state, upload)));
}

const describeUpload = (message: AssetTransferDescriptor): AssetTransferDescriptor => ({
  transferId: message.transferId,
  assetId: message.assetId,
  kind: message.kind,
  name: sanitizeAttachmentFilename(message.name, message.assetId),
  mimeType: message.mimeType.trim().toLowerCase(),
  byteLength: message.byteLength,
  chunkBytes: message.chunkBytes,
  chunkCount: message.chunkCount,
});

async function openUpload(state: AssetUploads, roomCode: string, upload: SecureAssetUpload): Promise<void> {
  const { descriptor } = upload;
  try {
    upload.reservation = await reserveUploadSpace(state, roomCode, descriptor);
    upload.writing = await beginAssetWriting(state.store, { ...descriptor, roomCode }, WRITER);
    upload.startedAt = state.store.now();
  } catch (error) {
    upload.closed = true;
    throw error;
  }
}

async function reserveUploadSpace(
  state: AssetUploads,
  roomCode: string,
  { assetId, byteLength }: AssetTransferDescriptor,
): Promise<AssetQuotaReservation> {
  const reserve = () => reserveAssetSpace(state.store, roomCode, assetId, byteLength);
  try {
    return await reserve();
  } catch (error) {
    const stuck = [...state.secureAssetLocks.values()].filter((upload) => isStuck(upload, state.store.now()));
    if (findAssetRefusal(error)?.status !== 507 || stuck.length === 0) throw error;
    await Promise.all(stuck.map((upload) => abandonSecureAssetUpload(state, upload)));
    return reserve();
  }
}

/** Also one that only waits to be gone on with. */
function isStuck({ descriptor, holder, nextIndex, startedAt }: SecureAssetUpload, now: number): boolean {
  if (holder === null) return true;
  const elapsedMs = now - (startedAt ?? now);
  const restMs = (elapsedMs / (nextIndex + 1)) * (descriptor.chunkCount - nextIndex);
  return elapsedMs >= SPEED_KNOWN_AFTER_MS && restMs > LONGEST_UPLOAD_MS;
}

/**
 * Whether a start goes on with an earlier upload: the device sends the same again, and the connection that ran it has
 * ended, or the device names that very transfer because it knows of the end before the relay does.
 */
function isContinuedBy(
  { descriptor: earlier, isResumable, deviceId, holder }: SecureAssetUpload,
  uploader: Uploader,
  descriptor: AssetTransferDescriptor,
): boolean {
  const { transferId } = descriptor;
  return (
    isResumable &&
    deviceId === uploader.deviceId &&
    (holder === null || earlier.transferId === transferId) &&
    deepEqualSameKeys({ ...earlier, transferId }, descriptor)
  );
}

/** Takes the upload over from the connection that ran it; null when it has ended meanwhile. */
async function resumeUpload(
  state: AssetUploads,
  uploads: ConnectionUploads,
  upload: SecureAssetUpload,
  descriptor: AssetTransferDescriptor,
): Promise<number | null> {
  if (!upload.closed) {
    upload.holder?.delete(upload.descriptor.transferId);
    upload.descriptor = descriptor;
    upload.holder = uploads.set(descriptor.transferId, upload);
    upload.lastTouchedAt = state.store.now();
    await upload.steps.settled();
  }
  if (!upload.closed) return upload.nextIndex;
  await abandonSecureAssetUpload(state, upload);
  return null;
}

/** Writes one chunk. Returns the index of the next. */
export async function appendSecureAssetChunk(
  uploads: AssetUploads,
  upload: SecureAssetUpload,
  { index, dataBase64 }: Pick<AssetUploadChunkMessage, "index" | "dataBase64">,
): Promise<number> {
  const bytes = Buffer.from(dataBase64, "base64");
  if (bytes.toString("base64") !== dataBase64)
    throw new AssetHttpError(400, "Attachment chunk is not canonical base64.");
  return appendSecureAssetChunks(uploads, upload, index, bytes, 1);
}

/** Writes so many chunks, which came in one piece. Returns the index of the next. */
export const appendSecureAssetChunks = (
  { store }: AssetUploads,
  upload: SecureAssetUpload,
  index: number,
  bytes: Buffer,
  count: number,
): Promise<number> =>
  upload.steps.run(async () => {
    const { byteLength, chunkCount } = upload.descriptor;
    if (upload.closed || index !== upload.nextIndex || index >= chunkCount)
      throw new AssetHttpError(400, "Attachment chunk is out of sequence.");
    if (bytes.length !== getAssetChunkLength(byteLength, index, count))
      throw new AssetHttpError(400, "Attachment chunk size is invalid.");
    try {
      await appendAssetBytes(upload.writing!, bytes);
    } catch (error) {
      // A part of the chunk may lie in the file: nobody can go on with that.
      upload.closed = true;
      throw error;
    }
    upload.lastTouchedAt = store.now();
    upload.nextIndex += count;
    return upload.nextIndex;
  });

/** Stores the asset, if it has that digest where one is known. The upload has ended afterwards, also when this fails. */
export async function finishSecureAssetUpload(
  state: AssetUploads,
  upload: SecureAssetUpload,
  sha256?: string,
): Promise<StoredAsset> {
  try {
    return await upload.steps.run(async () => {
      if (upload.closed || upload.nextIndex !== upload.descriptor.chunkCount)
        throw new AssetHttpError(400, "Attachment transfer is incomplete.");
      upload.closed = true;
      const stored = await commitAssetWriting(state.store, upload.writing!, sha256);
      upload.reservation!.commit(stored.size);
      return stored;
    });
  } finally {
    await abandonSecureAssetUpload(state, upload);
  }
}

/** Ends an upload however far it has come. Nothing is left of it afterwards but what was stored. */
export function abandonSecureAssetUpload(state: AssetUploads, upload: SecureAssetUpload): Promise<void> {
  upload.closed = true;
  upload.holder?.delete(upload.descriptor.transferId);
  upload.ended ??= upload.steps.run(async () => {
    if (upload.writing) await discardAssetWriting(state.store, upload.writing);
    upload.reservation?.release();
    state.secureAssetLocks.delete(upload.lockKey);
  });
  return upload.ended;
}

/** To be called when its connection ends: what can be gone on with waits for the next one. */
export async function leaveSecureAssetUpload(state: AssetUploads, upload: SecureAssetUpload): Promise<void> {
  if (!upload.isResumable || upload.closed) return abandonSecureAssetUpload(state, upload);
  upload.holder?.delete(upload.descriptor.transferId);
  upload.holder = null;
}

/** Ends the resumable uploads that nobody has gone on with for too long. */
export async function abandonIdleUploads(state: AssetUploads): Promise<void> {
  const isIdle = ({ isResumable, lastTouchedAt }: SecureAssetUpload) =>
    isResumable && state.store.now() - lastTouchedAt >= SECURE_ASSET_RESUME_TTL_MS;
  const idle = [...state.secureAssetLocks.values()].filter(isIdle);
  await Promise.all(idle.map((upload) => abandonSecureAssetUpload(state, upload)));
}
