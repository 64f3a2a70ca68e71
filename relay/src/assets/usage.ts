import { listRoomFolders, listStoredAssets } from "./folders.js";

/** What the store holds, and what is being written into it. Sums of bytes are exact, whatever their size. */
export interface AssetUsage {
  /** Room code to asset id to bytes. */
  assetsByRoom: Map<string, Map<string, bigint>>;
  bytesByRoom: Map<string, bigint>;
  totalBytes: bigint;
  totalAssets: number;
  /** One for each write in flight. */
  reservations: Set<AssetReservation>;
}

/** By how much a write will grow the store at most. */
export interface AssetReservation {
  roomCode: string;
  assetId: string;
  bytes: bigint;
  assets: 0 | 1;
  /** What its temporary file may take until then. */
  temporaryBytes: bigint;
}

/** Counts an asset that lies in the folder now; one that was counted before only with what has changed. */
export function countAsset(usage: AssetUsage, roomCode: string, assetId: string, size: number): void {
  const assets = usage.assetsByRoom.get(roomCode) ?? new Map<string, bigint>();
  const previous = assets.get(assetId);
  const growth = BigInt(size) - (previous ?? 0n);
  usage.assetsByRoom.set(roomCode, assets.set(assetId, BigInt(size)));
  usage.bytesByRoom.set(roomCode, (usage.bytesByRoom.get(roomCode) ?? 0n) + growth);
  usage.totalBytes += growth;
  if (previous === undefined) usage.totalAssets++;
}

/** Gives up an asset that was counted and is gone. */
export function uncountAsset(usage: AssetUsage, roomCode: string, assetId: string): void {
  const assets = usage.assetsByRoom.get(roomCode);
  const size = assets?.get(assetId);
  if (!assets || size === undefined) return;
  assets.delete(assetId);
  usage.bytesByRoom.set(roomCode, usage.bytesByRoom.get(roomCode)! - size);
  usage.totalBytes -= size;
  usage.totalAssets--;
}

/** What lies in the asset folder now. */
export async function loadAssetUsage(assetDirectory: string): Promise<AssetUsage> {
  const usage: AssetUsage = {
    assetsByRoom: new Map(),
    bytesByRoom: new Map(),
    totalBytes: 0n,
    totalAssets: 0,
    reservations: new Set(),
  };
  for (const { code, path } of await listRoomFolders(assetDirectory))
    for (const { assetId, metadata } of await listStoredAssets(path))
      if (metadata) countAsset(usage, code, assetId, metadata.size);
  return usage;
}
