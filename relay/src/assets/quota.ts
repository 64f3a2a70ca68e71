import { statfs } from "node:fs/promises";
import { AssetHttpError, type AssetQuotaPolicy } from "../model/assets.js";
import { type RelayOptions, readQuotaOption } from "../model/options.js";
import { type AssetReservation, type AssetUsage, countAsset } from "./usage.js";

/** Without a limit by default: the disk sets it. */
const UNLIMITED = Number.MAX_SAFE_INTEGER;
export const DEFAULT_MAX_ASSETS_PER_ROOM = 10_000;
export const DEFAULT_MAX_ASSETS_GLOBAL = 50_000;
/** What must stay free on the disk for everything else. */
export const DEFAULT_MIN_FREE_ASSET_BYTES = 256 * 1024 * 1024;

/** Where assets lie, how much that holds and how much it may hold. */
export interface AssetSpace {
  directory: string;
  quotaPolicy: AssetQuotaPolicy;
  usage: AssetUsage;
}

/** The limits of the asset store. Throws a range error that names a bad option. */
export function resolveAssetQuotaPolicy(options: RelayOptions): AssetQuotaPolicy {
  const read = (name: keyof AssetQuotaPolicy, fallback: number) =>
    readQuotaOption(name, options[name], fallback);
  return {
    maxAssetSizeBytes: read("maxAssetSizeBytes", UNLIMITED),
    maxRoomAssetBytes: read("maxRoomAssetBytes", UNLIMITED),
    maxGlobalAssetBytes: read("maxGlobalAssetBytes", UNLIMITED),
    maxAssetsPerRoom: read("maxAssetsPerRoom", DEFAULT_MAX_ASSETS_PER_ROOM),
    maxAssetsGlobal: read("maxAssetsGlobal", DEFAULT_MAX_ASSETS_GLOBAL),
    minFreeAssetBytes: read("minFreeAssetBytes", DEFAULT_MIN_FREE_ASSET_BYTES),
  };
}

/** Room for one write, kept for it until it has ended. */
export interface AssetQuotaReservation {
  /** Counts what was stored. */
  commit(storedSize: number): void;
  /** Gives back what was kept; further calls do nothing. */
  release(): void;
}

/** Keeps room for an asset of that size, or refuses it with the limit that it would break. */
export async function reserveFreeSpace(
  store: AssetSpace,
  roomCode: string,
  assetId: string,
  size: number,
): Promise<AssetQuotaReservation> {
  await assertAssetDiskCapacity(store, size);
  return reserveAssetQuota(store, roomCode, assetId, size);
}

/** Refuses a write after which, with all others, less than the least would be left on the disk. */
async function assertAssetDiskCapacity(
  { directory, quotaPolicy, usage }: AssetSpace,
  size: number,
): Promise<void> {
  const disk = await statfs(directory, { bigint: true }).catch(() => {
    throw new AssetHttpError(507, "Local disk capacity could not be verified.");
  });
  const needed =
    BigInt(size) + sum([...usage.reservations], "temporaryBytes") + BigInt(quotaPolicy.minFreeAssetBytes);
  if (disk.bavail * disk.bsize < needed)
    throw new AssetHttpError(507, "There is not enough local disk space to store this asset safely.");
}

/** Without a wait, so that two writes can't both take the last place. */
function reserveAssetQuota(
  { quotaPolicy: policy, usage }: AssetSpace,
  roomCode: string,
  assetId: string,
  size: number,
): AssetQuotaReservation {
  if (size > policy.maxAssetSizeBytes)
    throw new AssetHttpError(413, "Asset exceeds the maximum local asset size.");
  const previous = usage.assetsByRoom.get(roomCode)?.get(assetId);
  const growth = BigInt(size) - (previous ?? 0n);
  const reservation: AssetReservation = {
    roomCode,
    assetId,
    bytes: growth > 0n ? growth : 0n,
    assets: previous === undefined ? 1 : 0,
    temporaryBytes: BigInt(size),
  };

  const everywhere = [...usage.reservations, reservation];
  const inRoom = everywhere.filter((other) => other.roomCode === roomCode);
  const refuseAbove = (limit: number, used: bigint, message: string) => {
    if (used > limit) throw new AssetHttpError(507, message);
  };
  refuseAbove(
    policy.maxRoomAssetBytes,
    (usage.bytesByRoom.get(roomCode) ?? 0n) + sum(inRoom, "bytes"),
    "This Vantorel group has reached its local asset storage limit.",
  );
  refuseAbove(
    policy.maxGlobalAssetBytes,
    usage.totalBytes + sum(everywhere, "bytes"),
    "Vantorel has reached its local asset storage limit.",
  );
  refuseAbove(
    policy.maxAssetsPerRoom,
    BigInt(usage.assetsByRoom.get(roomCode)?.size ?? 0) + sum(inRoom, "assets"),
    "This Vantorel group has reached its local asset count limit.",
  );
  refuseAbove(
    policy.maxAssetsGlobal,
    BigInt(usage.totalAssets) + sum(everywhere, "assets"),
    "Vantorel has reached its local asset count limit.",
  );

  usage.reservations.add(reservation);
  return {
    commit: (storedSize) => countAsset(usage, roomCode, assetId, storedSize),
    release: () => void usage.reservations.delete(reservation),
  };
}

const sum = (reservations: AssetReservation[], field: "bytes" | "assets" | "temporaryBytes"): bigint =>
  reservations.reduce((total, reservation) => total + BigInt(reservation[field]), 0n);
