import { createHash, type Hash, randomBytes } from "node:crypto";
import type { FileHandle } from "node:fs/promises";
import { PRIVATE_FILE_MODE, replaceFile, syncFolderOf } from "@vantorel/files";
import { inspectAttachmentBytes, isReservedFileName, MAX_SNIFF_BYTES } from "@vantorel/protocol";
import { AssetHttpError } from "../model/assets.js";
import { noteNewAsset, noteWantedAsset } from "./abandonedAssets.js";
import { type AssetStore, getAssetLockKey, withAssetWriteLock } from "./store.js";
import {
  type AssetPaths,
  ensureAssetRoomDirectory,
  getAssetPaths,
  readMetadataFile,
  type StoredAssetContent,
  type StoredAssetMetadata,
  sameStoredAssetContent,
} from "./storedAsset.js";
import { rememberVerifiedAsset, verifyStoredAsset } from "./verification.js";

/** An asset as its sender describes it; the name already as it is kept. */
export interface AssetDescription {
  roomCode: string;
  assetId: string;
  kind: "image" | "file";
  name: string;
  mimeType: string;
  byteLength: number;
}

/** In what the two ways into the store differ. */
export interface AssetWriter {
  temporaryEnding: string;
  conflictMessage: string;
}

/** An asset on its way to the disk. It lies beside its place until it is whole and has been looked at. */
export interface AssetWriting {
  readonly description: AssetDescription;
  readonly writer: AssetWriter;
  readonly paths: AssetPaths;
  readonly temporary: AssetPaths;
  readonly file: FileHandle;
  readonly hash: Hash;
  /** The beginning of the content, as much as its inspection wants to see. */
  readonly prefix: Buffer[];
  received: number;
}

/** What a write has come to; `created` is false when the store held the same content before. */
export type StoredAsset = StoredAssetMetadata & { created: boolean };

/** Opens the temporary file of a new asset. */
export async function beginAssetWriting(
  store: AssetStore,
  description: AssetDescription,
  writer: AssetWriter,
): Promise<AssetWriting> {
  const { roomCode, assetId } = description;
  // Windows would hand the content to a device.
  if (isReservedFileName(assetId)) throw new AssetHttpError(400, "Asset id is invalid.");
  const paths = getAssetPaths(await ensureAssetRoomDirectory(store.directory, roomCode), assetId);
  const ending = `.${process.pid}-${randomBytes(8).toString("hex")}${writer.temporaryEnding}`;
  const temporary = { asset: paths.asset + ending, metadata: paths.metadata + ending };
  const file = await store.fileSystem.open(temporary.asset, "wx", PRIVATE_FILE_MODE);
  return {
    description,
    writer,
    paths,
    temporary,
    file,
    hash: createHash("sha256"),
    prefix: [],
    received: 0,
  };
}

export async function appendAssetBytes(writing: AssetWriting, bytes: Buffer): Promise<void> {
  await writing.file.writeFile(bytes);
  writing.hash.update(bytes);
  // A copy: the piece may be a small part of something larger that would be kept with it.
  if (writing.received < MAX_SNIFF_BYTES)
    writing.prefix.push(Buffer.from(bytes.subarray(0, MAX_SNIFF_BYTES - writing.received)));
  writing.received += bytes.length;
}

/**
 * Puts a whole asset in its place. When this resolves, it outlives a power cut; when it fails, the store is as it was.
 * The first content under an id stays: the same once more changes nothing, any other is refused.
 */
export async function commitAssetWriting(
  store: AssetStore,
  writing: AssetWriting,
  sha256?: string,
): Promise<StoredAsset> {
  const content = describeContent(writing);
  if (content.sha256 !== (sha256 ?? content.sha256))
    throw new AssetHttpError(409, "Attachment has arrived damaged.");
  await writing.file.sync();
  await writing.file.close();
  const { roomCode, assetId } = writing.description;
  return withAssetWriteLock(store.assetCommitLocks, getAssetLockKey(roomCode, assetId), async () => {
    const existing = await readMetadataFile(writing.paths.metadata);
    if (!existing) return { ...(await storeNewAsset(store, writing, content)), created: true };
    if (!sameStoredAssetContent(existing, content))
      throw new AssetHttpError(409, writing.writer.conflictMessage);
    if (!(await verifyStoredAsset(writing.paths.asset, existing, store.verificationCache))) {
      await installContent(store, writing, existing);
      await syncFolderOf(writing.paths.asset, store.fileSystem);
    }
    await noteWantedAsset(store, writing.description);
    return { ...existing, created: false };
  });
}

function describeContent({ description, hash, prefix, received }: AssetWriting): StoredAssetContent {
  const { assetId, kind, mimeType } = description;
  try {
    const detected = inspectAttachmentBytes(Buffer.concat(prefix), mimeType, kind, received);
    return { assetId, kind, mimeType: detected.mimeType, size: received, sha256: hash.digest("hex") };
  } catch (error) {
    throw new AssetHttpError(415, (error as Error).message);
  }
}

/** Content first: metadata without it would promise what isn't there. */
async function storeNewAsset(
  store: AssetStore,
  writing: AssetWriting,
  { assetId, kind, mimeType, size, sha256 }: StoredAssetContent,
): Promise<StoredAssetMetadata> {
  const { paths, temporary, description } = writing;
  const { name } = description;
  const createdAt = store.now();
  const metadata = { version: 1 as const, assetId, kind, name, mimeType, size, sha256, createdAt };
  try {
    await installContent(store, writing, metadata);
    await replaceFile(paths.metadata, JSON.stringify(metadata), {
      fileSystem: store.fileSystem,
      temporary: temporary.metadata,
    });
    await noteNewAsset(paths.metadata, createdAt);
    return metadata;
  } catch (error) {
    for (const path of [paths.metadata, paths.asset])
      await store.fileSystem.rm(path, { force: true }).catch(() => {});
    throw error;
  }
}

async function installContent(
  { fileSystem, verificationCache }: AssetStore,
  { paths, temporary }: AssetWriting,
  metadata: StoredAssetMetadata,
): Promise<void> {
  await fileSystem.rename(temporary.asset, paths.asset);
  await rememberVerifiedAsset(paths.asset, metadata, verificationCache);
}

/** Ends a write that was given up or has failed; after one that was stored it does nothing. */
export async function discardAssetWriting(
  { fileSystem }: AssetStore,
  { file, temporary }: AssetWriting,
): Promise<void> {
  await file.close().catch(() => {});
  await fileSystem.rm(temporary.asset, { force: true }).catch(() => {});
}
