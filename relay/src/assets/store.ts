import type { RelayOptions } from "../options.js";
import type { AssetQuotaPolicy } from "../services/assets.js";
import { resolveAssetQuotaPolicy } from "./quota.js";
import { type AssetUsage, loadAssetUsage } from "./usage.js";
import type { AssetVerificationCache } from "./verification.js";

/** The folder with a folder for each room, and what is known of the files in it. */
export interface AssetFolder {
  directory: string;
  verificationCache: AssetVerificationCache;
}

/** Everything that the relay keeps of its assets beside the files; one for all who read or write them. */
export interface AssetStore extends AssetFolder {
  quotaPolicy: AssetQuotaPolicy;
  usage: AssetUsage;
}

/** Counts what the folder holds. Throws a range error for a bad limit. */
export async function openAssetStore(folder: AssetFolder, options: RelayOptions): Promise<AssetStore> {
  const quotaPolicy = resolveAssetQuotaPolicy(options);
  return { ...folder, quotaPolicy, usage: await loadAssetUsage(folder.directory) };
}
