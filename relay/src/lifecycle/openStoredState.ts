import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { cleanupInterruptedAssetWrites } from "../assets/folders.js";
import { type AssetStore, openAssetStore } from "../assets/store.js";
import { consolidatePersistedDesktopShadowRooms } from "../consolidation/consolidateAtStart.js";
import type { RelayOptions } from "../options.js";
import type { RelayRoom } from "../rooms/room.js";
import { loadRooms } from "../state/stateFile.js";

/** Loads the rooms and opens the asset folder, both tidied up after whatever ended the relay before. */
export async function openStoredState(
  options: RelayOptions,
): Promise<{ rooms: Map<string, RelayRoom>; assetStore: AssetStore }> {
  const { stateFile, recoverInvalidStateFile } = options;
  const rooms = await loadRooms(stateFile, recoverInvalidStateFile === true, options.now());
  const directory =
    options.assetDirectory ?? (stateFile ? join(dirname(stateFile), "assets") : ".nuvrel-assets");
  await mkdir(directory, { recursive: true });

  // Before rooms are merged: that reads their assets, and takes a half-written one for a damaged one.
  await cleanupInterruptedAssetWrites(directory);
  const folder = { directory, verificationCache: new Map() };
  if (stateFile) await consolidatePersistedDesktopShadowRooms(rooms, stateFile, folder);
  return { rooms, assetStore: await openAssetStore(folder, options) };
}
