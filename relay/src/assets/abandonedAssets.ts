import { utimes } from "node:fs/promises";
import { join } from "node:path";
import { MAX_SYNC_ATTACHMENTS_PER_NOTE } from "@vantorel/protocol";
import { AssetHttpError } from "../model/assets.js";
import { collectDurableAssetIds } from "./durableAssetIds.js";
import { type AssetQuotaReservation, reserveFreeSpace } from "./quota.js";
import { type AssetStore, getAssetLockKey, withAssetWriteLock } from "./store.js";
import { getAssetPaths, readFileStatus } from "./storedAsset.js";
import { uncountAsset } from "./usage.js";

// The time of an asset's metadata file tells when a note last held it or was about to.

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
/** A computer that was away for so long may still bring a deleted note back. */
const KEPT_MS = 30 * DAY_MS;
/** A new asset may be in the store before its note is. What never gets one needn't stay any longer. */
const NOTE_LATENCY_MS = MINUTE_MS;
/** As many as one note may have. Of a flood without notes, the newest stay so long, and nobody else has to wait. */
const MAX_WITHOUT_NOTE = MAX_SYNC_ATTACHMENTS_PER_NOTE;
/** Deleted at a time: to look for the oldest takes a second where there are thousands. */
const BATCH_SIZE = 100;

const setHeldAt = (metadataPath: string, time: number): Promise<void> =>
  utimes(metadataPath, time / 1000, time / 1000).catch(() => {});

/** To be called for each asset that has just been stored. */
export const noteNewAsset = (metadataPath: string, now: number): Promise<void> =>
  setHeldAt(metadataPath, now - KEPT_MS + NOTE_LATENCY_MS);

/** The ids of all assets in notes, with those of their previews. */
function collectHeldAssetIds({ rooms }: AssetStore): Set<string> {
  const ids = [...rooms.values()].flatMap((room) => [...collectDurableAssetIds(room)]);
  return new Set(ids.flatMap((id) => [id, `${id}-preview`]));
}

/** All that the store has, with whether a note holds it. */
function* listAssets(store: AssetStore) {
  const held = collectHeldAssetIds(store);
  for (const [roomCode, assets] of [...store.usage.assetsByRoom])
    for (const assetId of [...assets.keys()]) yield { roomCode, assetId, isHeld: held.has(assetId) };
}

type Asset = { roomCode: string; assetId: string };

const findPaths = ({ directory }: AssetStore, { roomCode, assetId }: Asset) =>
  getAssetPaths(join(directory, roomCode), assetId);

/** How long an asset is still kept, in milliseconds, if no note gets it. */
async function findRest(store: AssetStore, metadataPath: string): Promise<number> {
  const status = await readFileStatus(metadataPath).catch(() => null);
  return Number(status?.mtimeMs ?? Number.POSITIVE_INFINITY) + KEPT_MS - store.now();
}

/**
 * To be called for each asset that somebody asks for or sends again: the note that is to hold it may only come now. It has
 * as long for that as the note of a new one.
 */
export async function noteWantedAsset(store: AssetStore, asset: Asset): Promise<void> {
  const { metadata } = findPaths(store, asset);
  if ((await findRest(store, metadata)) < NOTE_LATENCY_MS) await noteNewAsset(metadata, store.now());
}

/** Notes on the disk which assets are in use, once a day for each. */
export async function noteHeldAssets(store: AssetStore): Promise<void> {
  const now = store.now();
  for (const { isHeld, ...asset } of listAssets(store)) {
    const key = getAssetLockKey(asset.roomCode, asset.assetId);
    if (!isHeld || now - (store.heldAt.get(key) ?? 0) < DAY_MS) continue;
    store.heldAt.set(key, now);
    await setHeldAt(findPaths(store, asset).metadata, now);
  }
}

/** Keeps room for an asset of that size, if need be that of abandoned ones; else refuses it with the limit it would break. */
export async function reserveAssetSpace(
  store: AssetStore,
  ...asset: [roomCode: string, assetId: string, size: number]
): Promise<AssetQuotaReservation> {
  for (;;)
    try {
      return await reserveFreeSpace(store, ...asset);
    } catch (error) {
      const isFull = error instanceof AssetHttpError && error.status === 507;
      if (!isFull || !(await deleteAbandonedAssets(store))) throw error;
    }
}

/** Deletes assets that no note has held for long, the oldest first. False when there are none. */
async function deleteAbandonedAssets(store: AssetStore): Promise<boolean> {
  const candidates = [];
  for (const { isHeld, ...asset } of listAssets(store)) {
    if (isHeld) continue;
    const paths = findPaths(store, asset);
    const rest = await findRest(store, paths.metadata);
    if (rest <= NOTE_LATENCY_MS) candidates.push({ ...asset, paths, rest });
  }
  candidates.sort((left, right) => left.rest - right.rest);
  const abandoned = candidates.filter(
    ({ rest }, index) => rest <= 0 || index < candidates.length - MAX_WITHOUT_NOTE,
  );
  let isAnyDeleted = false;
  for (const { roomCode, assetId, paths } of abandoned.slice(0, BATCH_SIZE))
    await withAssetWriteLock(store.assetCommitLocks, getAssetLockKey(roomCode, assetId), async () => {
      // Somebody is sending it again just now, or a note has got it back since it was listed.
      const isBeingSent = [...store.usage.reservations].some((upload) => upload.assetId === assetId);
      if (isBeingSent || collectHeldAssetIds(store).has(assetId)) return;
      // Metadata first: without them, the next start deletes the rest.
      for (const path of [paths.metadata, paths.asset]) await store.fileSystem.rm(path, { force: true });
      store.verificationCache.delete(paths.asset);
      uncountAsset(store.usage, roomCode, assetId);
      isAnyDeleted = true;
    }).catch(() => {}); // somebody holds it open
  return isAnyDeleted;
}
