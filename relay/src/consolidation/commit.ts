import type { AssetFolder } from "../assets/verification.js";
import type { RelayRoom, Rooms } from "../model/room.js";
import { type AssetCopy, AssetCopying, planShadowAssetCopies } from "./assetCopies.js";
import { byCode, type ShadowConsolidation } from "./findDesktopShadows.js";
import { mergeDesktopShadowState } from "./mergeShadowState.js";

/** The rooms as they are to be from now on, and the assets that were copied for them. */
export interface ConsolidationCommit {
  rooms: Map<string, RelayRoom>;
  copiedAssets: AssetCopy[];
}

export interface CommitOptions {
  /** Changes a merged room. */
  prepare?(merged: RelayRoom): RelayRoom;
  preserveIndependentVisiblePins?: boolean;
}

/**
 * Folds shadow rooms into their established rooms, with copies of their assets in place. The given rooms don't change: whoever
 * takes over the result, at once, has both or neither in the next line of the change log. Throws after all copies have been taken
 * back; the cause tells why.
 */
export async function commitDesktopShadowConsolidations(
  rooms: Rooms,
  consolidations: readonly ShadowConsolidation[],
  assetFolder: AssetFolder,
  options: CommitOptions = {},
): Promise<ConsolidationCommit> {
  const copying = new AssetCopying(assetFolder);
  try {
    const { candidates, merged } = mergeAll(rooms, consolidations, options);
    const copiedAssets = [];
    for (const { room, sources } of merged)
      copiedAssets.push(...(await planShadowAssetCopies(room, sources, assetFolder)));
    await copying.copy(copiedAssets);
    return { rooms: candidates, copiedAssets };
  } catch (cause) {
    await copying.undo();
    throw new Error("Vantorel could not preserve a previous desktop room before reconnecting.", { cause });
  }
}

interface MergedRoom {
  room: RelayRoom;
  /** The established room first. */
  sources: RelayRoom[];
}

function mergeAll(
  rooms: Rooms,
  consolidations: readonly ShadowConsolidation[],
  { prepare = (room) => room, preserveIndependentVisiblePins }: CommitOptions,
): { candidates: Map<string, RelayRoom>; merged: MergedRoom[] } {
  const candidates = new Map(rooms);
  const merged: MergedRoom[] = [];
  for (const consolidation of consolidations) {
    const canonical = candidates.get(consolidation.canonical.code);
    if (!canonical) throw new Error("Desktop shadow consolidation lost its canonical room.");
    // Another consolidation may have taken one of them in already.
    const shadows = consolidation.shadows.flatMap(({ code }) => candidates.get(code) ?? []).sort(byCode);
    if (shadows.length === 0) continue;
    const room = prepare(mergeDesktopShadowState(canonical, shadows, preserveIndependentVisiblePins));
    candidates.set(canonical.code, room);
    for (const { code } of shadows) candidates.delete(code);
    merged.push({ room, sources: [canonical, ...shadows] });
  }
  return { candidates, merged: merged.sort((left, right) => byCode(left.room, right.room)) };
}
