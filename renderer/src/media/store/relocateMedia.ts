import { isValidMediaAssetId } from "@vantorel/protocol";
import { type MediaRoomStore, sameMediaBlob } from "./MediaRoomStore.js";

export const MAX_RELOCATION_MEDIA_ASSETS = 8192;

/** Which attachments go from one room to another. */
export interface MediaRelocation {
  readonly previousCode: string;
  readonly canonicalCode: string;
  readonly assetIds: readonly string[];
}

export class MediaRoomBlobCollisionError extends Error {
  override readonly name = "MediaRoomBlobCollisionError";

  constructor(assetId: string) {
    super(`Stored media differs in the destination room for asset ${assetId}.`);
  }
}

/**
 * Copies what the previous room has, and checks each copy. Fails when the other room holds something else under one of
 * the ids, or when the previous room changes meanwhile; nothing is lost then.
 */
export async function copyMediaToCanonicalRoom(
  relocation: MediaRelocation,
  store: MediaRoomStore,
): Promise<void> {
  await copyMedia(relocation, store);
}

/** The same, and takes it out of the previous room afterwards. */
export async function moveMediaToCanonicalRoom(
  relocation: MediaRelocation,
  store: MediaRoomStore,
): Promise<void> {
  const { previousCode } = relocation;
  for (const assetId of await copyMedia(relocation, store)) {
    await store.delete(previousCode, assetId);
    if (await store.read(previousCode, assetId))
      throw new Error(`Could not finalize stored media relocation for asset ${assetId}.`);
  }
}

/** Returns the ids of those that were there. */
async function copyMedia(
  { previousCode, canonicalCode, assetIds }: MediaRelocation,
  store: MediaRoomStore,
): Promise<string[]> {
  const ids = [...new Set(assetIds)];
  if (ids.length > MAX_RELOCATION_MEDIA_ASSETS || !ids.every(isValidMediaAssetId))
    throw new Error("Media room relocation asset list is invalid or exceeds its safe bound.");
  if (previousCode === canonicalCode) return [];
  const snapshot = new Map<string, Blob | null>();
  for (const id of ids) snapshot.set(id, await store.read(previousCode, id));
  for (const [id, blob] of snapshot) if (blob) await copyBlob(canonicalCode, id, blob, store);
  for (const [id, blob] of snapshot) {
    const current = await store.read(previousCode, id);
    const isSame = blob && current ? await sameMediaBlob(blob, current) : blob === current;
    if (!isSame) throw new Error(`Stored media changed during room relocation for asset ${id}.`);
  }
  return ids.filter((id) => snapshot.get(id));
}

async function copyBlob(code: string, assetId: string, blob: Blob, store: MediaRoomStore): Promise<void> {
  const isThere = async () => {
    const existing = await store.read(code, assetId);
    return existing && sameMediaBlob(existing, blob);
  };
  const existing = await isThere();
  if (existing) return;
  if (existing === null) {
    await store.writeIfAbsent(code, assetId, blob);
    if (await isThere()) return;
  }
  throw new MediaRoomBlobCollisionError(assetId);
}
