import type { AssetFolder } from "../assets/verification.js";
import type { RelayRoom, Rooms } from "../model/room.js";
import { persistRooms, readOptionalRelayStateBytes, restoreRelayStateBytes } from "../state/stateFile.js";
import { type AssetCopy, AssetCopying, planShadowAssetCopies } from "./assetCopies.js";
import { byCode, type ShadowConsolidation } from "./findDesktopShadows.js";
import { mergeDesktopShadowState } from "./mergeShadowState.js";

/** The rooms as they are stored now, and the assets that were copied for them. */
export interface ConsolidationCommit {
  rooms: Map<string, RelayRoom>;
  copiedAssets: AssetCopy[];
}

export interface CommitOptions {
  /** Changes a merged room before it is stored. */
  prepare?(merged: RelayRoom): RelayRoom;
  /** Runs the write of the state file between other writes of it. */
  serialize?(operation: () => Promise<void>): Promise<void>;
  /** Makes the result the relay's own, once it is stored; when that throws, everything is taken back. */
  onDurable?(commit: ConsolidationCommit): void;
  preserveIndependentVisiblePins?: boolean;
}

/**
 * Folds shadow rooms into their established rooms and stores the result, all of it or nothing. The given rooms
 * don't change. Throws after everything has been taken back; the cause tells why.
 */
export async function commitDesktopShadowConsolidations(
  rooms: Rooms,
  consolidations: readonly ShadowConsolidation[],
  stateFile: string | undefined,
  assetFolder: AssetFolder,
  options: CommitOptions = {},
): Promise<ConsolidationCommit> {
  const { onDurable, serialize = (operation) => operation() } = options;
  const copying = new AssetCopying(assetFolder);
  const write = { isUndone: true };
  try {
    const { candidates, merged } = mergeAll(rooms, consolidations, options);
    const copiedAssets = [];
    for (const { room, sources } of merged)
      copiedAssets.push(...(await planShadowAssetCopies(room, sources, assetFolder)));
    await copying.copy(copiedAssets);
    const commit = { rooms: candidates, copiedAssets };
    if (stateFile) await serialize(() => store(stateFile, commit, onDurable, write));
    else onDurable?.(commit);
    return commit;
  } catch (cause) {
    await copying.undo(!write.isUndone);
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

/** `write.isUndone` tells whether the state file holds what it held before, should this throw. */
async function store(
  stateFile: string,
  commit: ConsolidationCommit,
  onDurable: CommitOptions["onDurable"],
  write: { isUndone: boolean },
): Promise<void> {
  const earlier = await readOptionalRelayStateBytes(stateFile);
  try {
    await persistRooms(stateFile, commit.rooms);
    onDurable?.(commit);
  } catch (error) {
    write.isUndone = false;
    await restoreRelayStateBytes(stateFile, earlier).then(
      () => {
        write.isUndone = true;
      },
      () => {},
    );
    throw error;
  }
}
