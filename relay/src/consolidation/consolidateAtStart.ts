import type { AssetFolder } from "../assets/verification.js";
import type { RelayRoom } from "../model/room.js";
import { commitDesktopShadowConsolidations } from "./commit.js";
import { findDesktopShadowConsolidations } from "./findDesktopShadows.js";

/**
 * Folds the rooms in which a desktop worked alone into the one that it shares.
 * A failure leaves all rooms as they are, and the relay works with them: the next start tries again.
 */
export async function consolidatePersistedDesktopShadowRooms(
  rooms: Map<string, RelayRoom>,
  assetFolder: AssetFolder,
): Promise<void> {
  const consolidations = findDesktopShadowConsolidations(rooms);
  if (consolidations.length === 0) return;
  try {
    const commit = await commitDesktopShadowConsolidations(rooms, consolidations, assetFolder);
    rooms.clear();
    for (const [code, room] of commit.rooms) rooms.set(code, room);
  } catch (error) {
    console.warn("Vantorel kept the separate rooms of a desktop:", error);
  }
}
