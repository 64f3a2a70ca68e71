import { listRoomFolders, listStoredAssets } from "./folders.js";

/** What the store holds. Sums of bytes are exact, whatever their size. */
export interface AssetUsage {
  /** Room code to asset id to bytes. */
  assetsByRoom: Map<string, Map<string, bigint>>;
  bytesByRoom: Map<string, bigint>;
  totalBytes: bigint;
  totalAssets: number;
}

/** Counts an asset that its room didn't hold before; one that it did changes nothing. */
export function countAsset(usage: AssetUsage, roomCode: string, assetId: string, size: number): void {
  const assets = usage.assetsByRoom.get(roomCode) ?? new Map<string, bigint>();
  if (assets.has(assetId)) return;
  const bytes = BigInt(size);
  usage.assetsByRoom.set(roomCode, assets.set(assetId, bytes));
  usage.bytesByRoom.set(roomCode, (usage.bytesByRoom.get(roomCode) ?? 0n) + bytes);
  usage.totalBytes += bytes;
  usage.totalAssets++;
}

/** What lies in the asset folder now. */
export async function loadAssetUsage(assetDirectory: string): Promise<AssetUsage> {
  const usage: AssetUsage = {
    assetsByRoom: new Map(),
    bytesByRoom: new Map(),
    totalBytes: 0n,
    totalAssets: 0,
  };
  for (const { code, path } of await listRoomFolders(assetDirectory))
    for (const { assetId, metadata } of await listStoredAssets(path))
      if (metadata) countAsset(usage, code, assetId, metadata.size);
  return usage;
}
