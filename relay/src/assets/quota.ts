import { type RelayOptions, readQuotaOption } from "../options.js";
import type { AssetQuotaPolicy } from "../services/assets.js";

/** Without a limit by default: the disk sets it. */
const UNLIMITED = Number.MAX_SAFE_INTEGER;
export const DEFAULT_MAX_ASSETS_PER_ROOM = 10_000;
export const DEFAULT_MAX_ASSETS_GLOBAL = 50_000;
/** What must stay free on the disk for everything else. */
export const DEFAULT_MIN_FREE_ASSET_BYTES = 256 * 1024 * 1024;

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
